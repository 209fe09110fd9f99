/*
 * Checks in a real browser page what a tool step shows once everything in it is open, and how
 * steps are grouped. The first table puts one secret into each place where a call can carry text
 * and expects it masked. The second reads the words for each state of a call, and the last test
 * reads the headings of the groups.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { assistant, call, result } from '../../../tests/messages.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { appSettingsDefaults } from '../../../shared/settings.ts';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import type { JsonObject, ToolResultContent } from '../../agent/message.ts';
import { GroupedToolSteps } from './GroupedToolSteps.tsx';
import { ToolCallView, type ToolCallViewProps } from './ToolCallView.tsx';

// Settings are answered with their defaults, so the steps are drawn as for a user who has changed
// nothing.
bridge.getSetting = async (key) => appSettingsDefaults[key];

/**
 * Builds a notification of the call 'c', the id that the results in these tests also use.
 */
const told = (method: ToolNotification['message']['method'], params: JsonObject) =>
  ({ type: 'Notification', request_id: 'c', message: { method, params } }) as const;

/** Draws a step with everything in it folded out. */
async function showOpen(props: Partial<ToolCallViewProps>) {
  // The tool call is only a fallback, since props are spread after it.
  const { container } = await renderScreen(<ToolCallView toolCall={{ name: 'tool' }} {...props} />);
  const closed = () => container.querySelector('[aria-expanded=false]');
  // The page is searched again after each click, because opening a line can bring up further
  // closed ones. The loop ends when none is left, so each click has to open its line.
  for (let line = closed(); line; line = closed()) await page.elementLocator(line).click();
  return container;
}

/**
 * Written in lower case, because the markup is lowered before the search.
 */
const SECRET = 'hunter2';
/**
 * Here the text itself marks the secret. Rows that use the bare word rely on the name of the key
 * instead, such as api_key or password.
 */
const secret = `token=${SECRET}`;
const running = (...notifications: ToolNotification[]) => ({
  isStreamingMessage: true,
  notifications,
});

// The row with pieces splits 'token=hunter2' into 'tok' and 'en=hunter2'. Neither piece is the
// full pattern, so the output has to be joined before it is masked.
test.each<[string, Partial<ToolCallViewProps>]>([
  ['the name', { toolCall: { name: secret } }],
  ['a command', { toolCall: { name: 'shell', arguments: { command: secret } } }],
  [
    'arguments',
    { toolCall: { name: 'tool', arguments: { api_key: SECRET, deep: [{ a: secret }] } } },
  ],
  [
    'a program',
    {
      toolCall: {
        name: 'execute_javascript',
        arguments: { code: secret, tool_graph: [{ tool: 'a', description: secret }] },
      },
    },
  ],
  [
    'a changed file',
    {
      toolCall: { name: 'edit', arguments: { path: secret, before: 'a', after: secret } },
      toolResponse: result('c'),
    },
  ],
  ['a search', { toolCall: { name: 'web_search', arguments: { query: secret } } }],
  ['a log', running(told('notifications/message', { data: `[subagent:1] ${secret}` }))],
  ['progress', running(told('notifications/progress', { progress: 1, message: secret }))],
  [
    'output that comes in pieces',
    running(
      ...['tok', `en=${SECRET}`].map((output) =>
        told('nimbrel/live_output', { chunks: [{ output }] }),
      ),
    ),
  ],
  ['a result', { toolResponse: result('c', secret) }],
  [
    'a structured result',
    { toolResponse: result('c', '', { content: [], structuredContent: { password: SECRET } }) },
  ],
])('a secret in %s is masked, also in tooltips', async (_name, props) => {
  // The markup is read, not the text, so that attributes such as title are covered too.
  const { innerHTML } = await showOpen(props);
  // Without this a step that left the value out entirely would pass as masked.
  expect(innerHTML).toContain('•••');
  // Lowering the case also catches a label that was capitalized on its way to the screen.
  expect(innerHTML.toLowerCase()).not.toContain(SECRET);
});

/**
 * Meant for the model only, so a result made of this alone has nothing to show, and the step must
 * say so.
 */
const forModel: ToolResultContent = {
  type: 'text',
  text: 'unseen',
  annotations: { audience: ['assistant'] },
};

// Most patterns end in $, which pins the state's words to the end of the step. In the last row two
// requests of subagent a1 are both counted in the log, but its line names only the later tool,
// without the 'developer__' prefix.
test.each<[Partial<ToolCallViewProps>, RegExp]>([
  [{}, /未收到结果$/],
  [{ isPendingApproval: true }, /等待审批$/],
  [{ isStreamingMessage: true }, /等待工具返回…$/],
  [{ toolResponse: result('c', 'No way', { isError: true }) }, /错误信息No way$/],
  [{ toolResponse: result('c', '', { content: [forModel] }) }, /工具已返回，无可显示的输出$/],
  [{ toolCall: { name: 'shell', arguments: { command: 'ls', cwd: '/a' } } }, /命令ls\ncwd = \/a/],
  [
    { toolCall: { name: 'execute_typescript', arguments: { code: '```\n# no title' } } },
    /JavaScript```\n# no title/,
  ],
  [
    running(
      ...['developer__read_file', 'developer__shell'].map((name) =>
        told('notifications/message', {
          data: { type: 'subagent_tool_request', subagent_id: 'a1', tool_call: { name } },
        }),
      ),
    ),
    /Activity \(2\).*子代理 a1 · shell$/,
  ],
])('an open step tells how it stands (%#)', async (props, text) => {
  // The text is read with all lines open, so label, input and output run together without breaks.
  expect((await showOpen(props)).textContent).toMatch(text);
});

test('steps are listed by their kind of work, without the one that waits for the user', async () => {
  // Seven calls, of which five are listed: the waiting one and final_output must not appear. The
  // first argument is the id, which also decides the state below.
  const calls = [
    call('failed', 'developer__shell'),
    call('done', 'text_editor', { command: 'view' }),
    call('running', 'execute_javascript'),
    call('waiting', 'write'),
    call('done', 'browser_click'),
    call('done', 'weather__forecast'),
    call('done', 'final_output'),
  ];
  // Only 'failed' and 'done' get a response. 'running' has none and isn't pending, so it counts as
  // being carried out.
  const tools = calls.map(({ id }) => ({
    requestId: id,
    isPending: id === 'waiting',
    response: /failed|done/.test(id) ? result(id, '', { isError: id === 'failed' }) : undefined,
  }));
  const entries = [{ message: assistant(...calls), tools }];
  await renderScreen(
    <GroupedToolSteps entries={entries} sessionId="s" notifications={new Map()} running />,
  );
  // The lists start closed, so the only buttons are their headings.
  const lines = page.getByRole('button').elements();
  // The shell call that failed and the program still running share the first list, hence two steps
  // with one running and one failed.
  expect(lines.map((line) => line.textContent)).toEqual([
    '运行命令和代码2 项1 项执行中1 项失败',
    '读取文件1 项',
    '网页与搜索1 项',
    '其他工具1 项',
  ]);
});
