/*
 * Runs whole turns against a scripted model, a fake extension and a fake client, and compares what
 * the client is told as short lines. `play` opens a session, sends 'Do it' and hands back the
 * recorded lines and requests with a way to prompt again. Each model request uses up one script,
 * and what the first turn leaves over answers later prompts. The tests share one store, but each
 * `play` creates a session of its own.
 */
import { expect, test } from 'vitest';
import {
  type ChosenModel,
  ModelError,
  type ModelEvent,
  type ModelRequest,
  type ToolSource,
} from '../contracts.ts';
import { textOf } from '../sessions/messages.ts';
import { mustGet, type SessionMode } from '../sessions/sessionStore.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';
import type { Run } from './run.ts';
import { userMessage } from './turn.ts';

const opened = openTestStore();
const { root, database, store } = opened;

/**
 * One script answers one model request. Events are streamed in order, an Error breaks the stream
 * at its place, and a function is called between two events without being awaited.
 */
type Script = (ModelEvent | Error | ((run: Run) => void))[];

const say = (text: string): ModelEvent => ({ type: 'text', text });
/**
 * Every call has the id 'x', even three in one answer, yet the lines expected below tell c1, c2
 * and c3 apart. So the ids that a window gets cannot simply be the model's own.
 */
const use = (name: string, input = {}): ModelEvent => ({ type: 'tool_call', id: 'x', name, input });
/**
 * These 10 and 2 tokens explain the expected numbers: 12 for each answer, and 10 more input tokens
 * in all after each request.
 */
const end = (reason: 'stop' | 'tool_calls' | 'length' | 'refusal' = 'stop'): ModelEvent[] => [
  { type: 'usage', usage: { inputTokens: 10, outputTokens: 2 } },
  { type: 'end', reason },
];

/**
 * `look` only reads and is slow, `change` changes something at once, `ask` shows a form. They work
 * without the path that they want, and fail when they are told to.
 */
const tools: ToolSource = {
  tools: () =>
    ['look', 'change', 'ask'].map((name) => ({
      name: `files__${name}`,
      description: '',
      inputSchema: { required: ['path'] },
      readOnly: name === 'look',
    })),
  async call(name, input, context) {
    // The 20 ms keep one look running while the next starts, so that c1 and c2 are both in
    // progress before either completes.
    if (name === 'files__look') await new Promise((resolve) => setTimeout(resolve, 20));
    context.signal.throwIfAborted();
    if (input['fails']) throw new Error('No');
    const answer = name === 'files__ask' ? await context.askForm?.('Which?', {}, 'files') : input;
    const text = `did ${JSON.stringify(answer)}`;
    return { content: [{ type: 'content', content: { type: 'text', text } }], failed: false };
  },
  close: async () => {},
};

/** Plays the answers one after another and writes down what a window is told, in short lines. */
async function play(
  answers: Script[],
  mode: SessionMode = 'approve',
  decision = 'allow_once',
  settings = {},
) {
  const lines: string[] = [];
  // Filled in by `describe` from the update that announces a run. A function in a script needs it
  // to find that run, so the announcement must arrive before the script reaches the function.
  let runId = '';
  const requests: ModelRequest[] = [];
  const names = new Map<string, string>();
  // Names each id in order of first appearance, with a count for each letter: the second message
  // is m2 even after three calls.
  const nameOf = (id: string, letter: string) => {
    const count = [...names.values()].filter((name) => name.startsWith(letter)).length;
    if (!names.has(id)) names.set(id, `${letter}${count + 1}`);
    return names.get(id);
  };
  // The stream refers to `sessions` and `session`, which are declared further down. That works
  // because it first runs when a prompt is sent, after both exist.
  const model: ChosenModel = {
    provider: 'scripted',
    model: 'one',
    contextLimit: 1_000,
    seesImages: false,
    engine: {
      async *stream(request) {
        requests.push(request);
        // Taking the script off the caller's array makes each request use the next one. With none
        // left, the stream closes without any event, not even an end.
        for (const event of answers.shift() ?? []) {
          if (event instanceof Error) throw event;
          if (typeof event === 'function') event(sessions.run(session.id, runId));
          else yield event;
        }
      },
    },
  };
  const sessions = testSessions(
    opened,
    {
      providers: {
        choose: async () => model,
        has: async () => true,
        defaultModel: async () => ({ provider: 'scripted', model: 'one' }),
      },
      openExtension: ({ name }) =>
        name === 'slow' ? new Promise(() => {}) : Promise.resolve(tools),
    },
    settings,
  );
  const client = testClient({
    notify: (_method, params) => void lines.push(describe(JSON.parse(JSON.stringify(params)))),
    // Two sorts of question arrive here. One with a message is a form and is accepted with fixed
    // content; the other asks for permission and gets `decision` as the chosen option.
    async request(_method, params) {
      const { toolCall, message, _meta } = JSON.parse(JSON.stringify(params));
      if (message) {
        lines.push(`${_meta.nimbrel.elicitationRequester} asks: ${message}`);
        return { action: 'accept', content: { which: 'this' } };
      }
      lines.push(`${nameOf(toolCall.toolCallId, 'c')} may run?`);
      return { outcome: { outcome: 'selected', optionId: decision } };
    },
  });
  function describe({ update }: { update: Record<string, any> }): string {
    const meta = update['_meta']?.nimbrel ?? {};
    const content = update['content'];
    switch (update['sessionUpdate']) {
      case 'session_info_update':
        // A title is looked for first, since such an update would otherwise be taken for the start
        // or end of a run.
        if (update['title']) return `title ${update['title']}`;
        runId = meta.activeRunId ?? runId;
        return meta.activeRunId ? 'run starts' : 'run ends';
      case 'tool_call':
        return `${nameOf(meta.messageId, 'm')} ${nameOf(update['toolCallId'], 'c')} ${update['title']}`;
      case 'tool_call_update': {
        const result = content ? ` ${content[0].content.text}` : '';
        return `${nameOf(update['toolCallId'], 'c')} ${meta.stopped ? 'stopped' : update['status']}${result}`;
      }
      case 'message_usage':
        // 'unknown' appears when an answer broke off before its usage event, as in 'a break after
        // output'.
        return `${nameOf(update['messageId'], 'm')} usage ${update['usage'].totalTokens ?? 'unknown'}`;
      case 'usage_update':
        return `used ${update['used']}, ${update['accumulatedInputTokens']} in all`;
      case 'status_message':
        return `${update['status'].type} ${update['status'].message}`;
      default: {
        // An answer cut at the output limit gets one more chunk with empty text and a limit kind,
        // which reads 'm1 agent:  (partial)'.
        const limit = meta.outputTokenLimitKind ? ` (${meta.outputTokenLimitKind})` : '';
        // Shortens the update's name to its speaker: agent_message_chunk becomes agent, and
        // agent_thought_chunk becomes agent_thought.
        const speaker = update['sessionUpdate'].replace(/_(message_)?chunk/, '');
        return `${nameOf(update['messageId'], 'm')} ${speaker}: ${content.text}${limit}`;
      }
    }
  }

  const { session } = await sessions.create(client, root, 'user', [
    { type: 'builtin', name: 'files' },
  ]);
  store.update(session.id, { mode });
  // A rejected prompt becomes text such as 'BrokenTurnError: No key', so that a test can compare
  // failures and stop reasons in the same way.
  const prompt = (text: string) =>
    sessions
      .prompt(client, session.id, [{ type: 'text', text }])
      .catch((error: Error) => `${error.constructor.name}: ${error.message}`);
  const outcome = await prompt('Do it');
  // `lines` and `requests` are live arrays that go on growing with later prompts; `outcome`
  // belongs to the first prompt alone.
  return { id: session.id, sessions, prompt, lines, outcome, requests };
}

/**
 * `inAll` is the input of all requests so far, 10 for each: a turn of three requests ends with
 * 'used 12, 30 in all'.
 */
const usage = (message: string, inAll: number) => [
  `${message} usage 12`,
  `used 12, ${inAll} in all`,
];
const lastAnswer = [say('Done'), ...end()];

// `told` leaves out the start, the title and the end of the run, which are the same in each case.
// A script left over, as in 'a break after output', also shows that the model was not asked again:
// a further request would add lines.
test.each<{
  name: string;
  answers: Script[];
  mode?: SessionMode;
  decision?: string;
  told: string[];
  outcome?: string;
}>([
  {
    name: 'an answer with reasoning',
    answers: [[{ type: 'thinking', text: 'Hm' }, say('He'), say('llo'), ...end()]],
    told: ['m1 agent_thought: Hm', 'm1 agent: He', 'm1 agent: llo', ...usage('m1', 10)],
  },
  {
    name: 'an allowed call, then the answer as a message of its own',
    answers: [[say('First'), use('files__change', { a: 1 }), ...end('tool_calls')], lastAnswer],
    told: [
      'm1 agent: First',
      'm1 c1 change',
      ...usage('m1', 10),
      'c1 may run?',
      'c1 in_progress',
      'c1 completed did {"a":1}',
      'm2 agent: Done',
      ...usage('m2', 20),
    ],
  },
  {
    name: 'a refused call: the model goes on',
    answers: [[use('files__change'), ...end('tool_calls')], lastAnswer],
    decision: 'reject_once',
    told: [
      'm1 c1 change',
      ...usage('m1', 10),
      'c1 may run?',
      'c1 stopped 用户未允许这次操作。',
      'm2 agent: Done',
      ...usage('m2', 20),
    ],
  },
  {
    name: 'reading side by side without a question, changes after it',
    answers: [
      [use('files__look'), use('files__look'), use('files__change'), ...end('tool_calls')],
      lastAnswer,
    ],
    mode: 'smart_approve',
    told: [
      'm1 c1 look',
      'm1 c2 look',
      'm1 c3 change',
      ...usage('m1', 10),
      'c3 may run?',
      'c1 in_progress',
      'c2 in_progress',
      'c1 completed did {}',
      'c2 completed did {}',
      'c3 in_progress',
      'c3 completed did {}',
      'm2 agent: Done',
      ...usage('m2', 20),
    ],
  },
  {
    name: 'a form of an extension',
    answers: [[use('files__ask'), ...end('tool_calls')], lastAnswer],
    mode: 'auto',
    told: [
      'm1 c1 ask',
      ...usage('m1', 10),
      'c1 in_progress',
      'files asks: Which?',
      'c1 completed did {"which":"this"}',
      'm2 agent: Done',
      ...usage('m2', 20),
    ],
  },
  {
    name: 'a tool that does not exist',
    answers: [[use('files__fly'), ...end('tool_calls')], lastAnswer],
    mode: 'auto',
    told: [
      'm1 c1 fly',
      ...usage('m1', 10),
      'c1 failed 没有名为 files__fly 的工具。',
      'm2 agent: Done',
      ...usage('m2', 20),
    ],
  },
  {
    name: 'a busy provider is asked again',
    answers: [[new ModelError('Busy', 'temporary')], lastAnswer],
    told: ['progress 模型服务暂时没有响应，正在重试（1/3）…', 'm1 agent: Done', ...usage('m1', 10)],
  },
  {
    name: 'a break after output is explained and not repeated',
    answers: [[say('Half'), new ModelError('The line broke.', 'temporary')], lastAnswer],
    told: ['m1 agent: Half', 'm1 usage unknown', 'notice The line broke.'],
    outcome: 'BrokenTurnError: The line broke.',
  },
  {
    name: 'a call of an answer that breaks off is not left waiting',
    answers: [[say('Half'), use('files__change'), new ModelError('The line broke.', 'temporary')]],
    told: ['m1 agent: Half', 'm1 usage unknown', 'notice The line broke.'],
    outcome: 'BrokenTurnError: The line broke.',
  },
  {
    name: 'a missing key',
    answers: [[new ModelError('No key', 'sign-in')]],
    told: ['notice No key'],
    outcome: 'BrokenTurnError: No key',
  },
  {
    name: 'spent credits',
    answers: [[new ModelError('Nothing left', 'credits')]],
    told: ['notice Nothing left'],
    outcome: 'BrokenTurnError: Nothing left',
  },
  {
    name: 'silence behind a result, which is asked about once more',
    answers: [[use('files__look'), ...end('tool_calls')], end(), lastAnswer],
    mode: 'auto',
    told: [
      'm1 c1 look',
      ...usage('m1', 10),
      'c1 in_progress',
      'c1 completed did {}',
      ...usage('m2', 20),
      'm3 agent: Done',
      ...usage('m3', 30),
    ],
  },
  {
    name: 'lasting silence behind a result',
    answers: [[use('files__look'), ...end('tool_calls')], end(), end(), lastAnswer],
    mode: 'auto',
    told: [
      'm1 c1 look',
      ...usage('m1', 10),
      'c1 in_progress',
      'c1 completed did {}',
      ...usage('m2', 20),
      ...usage('m3', 30),
      'notice 模型没有给出回答。可以再发一次，或切换模型。',
    ],
  },
  {
    name: 'silence behind closing words, which came beside the last call',
    answers: [[say('Written'), use('files__change'), ...end('tool_calls')], end(), end()],
    mode: 'auto',
    told: [
      'm1 agent: Written',
      'm1 c1 change',
      ...usage('m1', 10),
      'c1 in_progress',
      'c1 completed did {}',
      ...usage('m2', 20),
      ...usage('m3', 30),
      'notice 模型没有再说什么。如果还没有做完，可以发送“继续”。',
    ],
  },
  {
    name: 'silence about a message that came into the turn',
    answers: [
      [say('Done'), (run) => void run.steer(userMessage([{ type: 'text', text: '?' }])), ...end()],
      end(),
      end(),
    ],
    told: [
      'm1 agent: Done',
      ...usage('m1', 10),
      'm2 user: ?',
      ...usage('m3', 20),
      ...usage('m4', 30),
      'notice 模型没有给出回答。可以再发一次，或切换模型。',
    ],
  },
  {
    name: 'half an answer that a filter has ended, without its call',
    answers: [[say('Half'), use('files__change'), ...end('refusal')]],
    told: [
      'm1 agent: Half',
      ...usage('m1', 10),
      'notice 模型服务的内容审核中断了这个回答，它没有写完。可以修改消息后重新发送。',
    ],
    outcome: 'refusal',
  },
  {
    name: 'thoughts without an answer',
    answers: [[{ type: 'thinking', text: 'Hm' }, say('\n\n'), ...end()], end()],
    told: [
      'm1 agent_thought: Hm',
      'm1 agent: \n\n',
      ...usage('m1', 10),
      ...usage('m2', 20),
      'notice 模型没有给出回答。可以再发一次，或切换模型。',
    ],
  },
  {
    name: 'an answer cut by the output limit',
    answers: [[say('Half'), ...end('length')]],
    told: ['m1 agent: Half', 'm1 agent:  (partial)', ...usage('m1', 10)],
    outcome: 'max_tokens',
  },
])('a turn tells: $name', async ({ answers, mode, decision, told, outcome = 'end_turn' }) => {
  const played = await play(answers, mode, decision);
  expect(played.lines).toEqual(['run starts', 'title Do it', ...told, 'run ends']);
  expect(played.outcome).toBe(outcome);
});

// The limit depends on the mistake: cut calls stop the turn after 3 answers in a row, the other
// mistakes after 10. The columns are the title, the call, that count, the stop reason and words of
// the notice.
test.each([
  ['are cut', { ...use('files__change'), cutAfter: 9 }, 3, 'max_tokens', '达到输出上限'],
  ['are broken', { ...use('files__ask'), brokenInput: '{' }, 10, 'max_turn_requests', '没有写对'],
  ['name no tool', use('files__chance'), 10, 'max_turn_requests', '没有写对'],
  ['lack a path', use('files__ask', { fails: true }), 10, 'max_turn_requests', '没有写对'],
])('a model whose calls %s again and again is stopped', async (_, call, count, reason, told) => {
  const vain = [call as ModelEvent, ...end('tool_calls')];
  // This call is well formed, since the path is there, though empty. It fails when it runs, and
  // still ends the row of mistakes.
  const good = [use('files__change', { path: '', fails: true }), ...end('tool_calls')];
  // For a count of 3 the requests are 2 vain, 1 good and 3 vain, 6 in all. If the good call did
  // not reset the count, the turn would stop sooner.
  const most = Array.from({ length: count - 1 }, () => vain);
  const played = await play([...most, good, ...most, vain, lastAnswer], 'auto');
  expect([played.outcome, played.requests.length, played.lines.at(-2)]).toEqual([
    reason,
    2 * count,
    expect.stringContaining(`连续 ${count} 次${told}`),
  ]);
});

const steer = (run: Run) => run.steer(userMessage([{ type: 'text', text: 'And that' }]));

test('a message sent into a running turn goes to the model before the turn ends', async () => {
  // The message arrives before the answer's end event, yet it is told only after that answer's
  // usage, and it leads to one more request within the same run.
  const { lines, requests } = await play([[say('Done'), steer, ...end()], lastAnswer]);
  expect(lines.slice(2, -1)).toEqual([
    'm1 agent: Done',
    ...usage('m1', 10),
    'm2 user: And that',
    'm3 agent: Done',
    ...usage('m3', 20),
  ]);
  expect(requests[1]?.messages).toEqual([
    { role: 'user', parts: [{ type: 'text', text: 'Do it' }] },
    { role: 'assistant', parts: [{ type: 'text', text: 'Done' }] },
    { role: 'user', parts: [{ type: 'text', text: 'And that' }] },
  ]);
});

test('a message sent into a turn that is then stopped stays in the conversation', async () => {
  // `steer` comes before the stop, so the message has been handed to the run when that is
  // cancelled.
  const { id, lines, outcome } = await play([[say('Half'), steer, (run) => run.stop(), ...end()]]);
  expect(lines).toContain('m2 user: And that');
  expect(outcome).toBe('cancelled');
  // The stopped answer took its time all the same.
  expect(store.messages(id)[1]?.metadata.usage).toMatchObject({ elapsedMs: expect.any(Number) });
});

test('a paused turn waits before its next step, and a stop ends it there', async () => {
  // The pause falls into the streaming answer. The stop follows 50 ms later, which leaves the turn
  // time to finish the answer and reach its wait.
  const pause = (run: Run) => {
    run.paused = true;
    setTimeout(() => run.stop(), 50);
  };
  const answers = [[use('files__change'), pause, ...end('tool_calls')], lastAnswer];
  const { lines, outcome } = await play(answers, 'auto');
  // The five lines before are the start, the title, the call and two of usage. No 'in_progress'
  // follows, so the call never began.
  expect(lines.slice(5, -1)).toEqual(['c1 stopped 已停止，没有执行完。']);
  expect(outcome).toBe('cancelled');
});

test('the settings limit the requests of a turn and switch commands off', async () => {
  const settings = { NIMBREL_MAX_TURNS: 1, NIMBREL_SLASH_COMMANDS_ENABLED: false };
  const answers = [[use('files__change'), ...end('tool_calls')], lastAnswer];
  // One request is allowed, so the turn ends after its call, and the script with 'Done' is left to
  // answer '/clear' as an ordinary message.
  const { id, outcome, prompt } = await play(answers, 'auto', undefined, settings);
  expect(outcome).toBe('max_turn_requests');
  await prompt('/clear');
  expect(store.messages(id).map(textOf).filter(Boolean)).toEqual(['Do it', '/clear', 'Done']);
});

test('a message is kept and can be stopped while an extension still starts', async () => {
  const { id, sessions, prompt } = await play([lastAnswer]);
  const record = { type: 'builtin', name: 'slow' };
  store.update(id, { extensions: [{ key: 'slow', record }] });
  // Not awaited here, because the extension never finishes starting and the prompt settles through
  // the cancel below.
  const outcome = prompt('Again');
  await expect.poll(() => store.messages(id).map(textOf)).toEqual(['Do it', 'Done', 'Again']);
  sessions.cancel(id);
  expect(await outcome).toBe('cancelled');
});

test('an extension that never answers is named and holds up one message for a moment', async () => {
  // The model may know its tools from earlier.
  const early = Array.from({ length: 10 }, () => [use('mute__look'), ...end('tool_calls')]);
  // One script goes to 'Do it', one to 'Again', and ten calls with a last answer to 'And again'.
  // Ten calls of an unknown tool would stop a turn, so its end_turn shows that calls to an
  // extension still starting are not counted that way.
  const { id, prompt, lines } = await play([lastAnswer, lastAnswer, ...early, lastAnswer]);
  store.update(id, { extensions: [{ key: 'mute', record: { type: 'builtin', name: 'slow' } }] });
  expect(await prompt('Again')).toBe('end_turn');
  const begun = performance.now();
  expect(await prompt('And again')).toBe('end_turn');
  expect(performance.now() - begun).toBeLessThan(3_000);
  // One notice covers both prompts: the second neither waits as long nor tells it again.
  expect(lines.filter((line) => line.includes('slow'))).toEqual([
    'notice 扩展 slow 还没有应答，先不等它；连接后即可使用。',
  ]);
});

test('tools that a window of another process took away or gave back count at the next message', async () => {
  const { id, prompt, requests } = await play([lastAnswer, lastAnswer, lastAnswer]);
  const { extensions } = mustGet(store, id);
  store.update(id, { extensions: [] });
  await prompt('Only talk');
  store.update(id, { extensions });
  await prompt('Work again');
  // The first request comes from `play` itself, before the extensions were taken away.
  expect(requests.map((request) => request.tools.length)).toEqual([3, 0, 3]);
});

test('a turn that can no longer be stored tells it, and the session goes on later', async () => {
  const allowWrites = (allowed: boolean) => database.get(`PRAGMA query_only = ${!allowed}`);
  // Writing is switched off after the text was told, so the notice follows it without any usage
  // lines.
  const answers = [[say('Done'), () => void allowWrites(false), ...end()], lastAnswer];
  const { lines, outcome, prompt } = await play(answers);
  // The database is shared, so writing must be allowed again before the last prompt or another
  // test uses it.
  allowWrites(true);
  const problem = '会话数据库不能写入，请检查文件夹的权限。';
  expect(lines.slice(2)).toEqual(['m1 agent: Done', `notice ${problem}`, 'run ends']);
  expect(outcome).toBe(`BrokenTurnError: ${problem}`);
  expect(await prompt('Again')).toBe('end_turn');
});
