/*
 * Runs whole sessions against a scripted model and checks what reaches it: the history or the
 * summary in its place, the system prompt and the tools. `openSession` records the requests in
 * order, and the tests compare them with what the store keeps for the user. Two tests call the
 * system prompt and the price calculation directly, without a session. The store and its root
 * folder are shared by the tests, so each one that talks to the model opens a session of its own.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { costOf } from '../models/prices.ts';
import { ModelError, type ModelMessage, type ModelRequest, type ToolSource } from '../contracts.ts';
import { SUMMARY_GUARD } from '../prompts/templates.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';
import { systemPrompt } from './systemPrompt.ts';

const opened = openTestStore();
const { root, store } = opened;

const files: ToolSource = {
  tools: () => [
    { name: 'files__read', description: 'Reads a file', inputSchema: {}, readOnly: true },
  ],
  instructions: async () => 'Read before you write.',
  // The scripted model yields only text, usage and an end, so no test gets as far as a tool call.
  call: async () => ({ content: [], failed: false }),
  close: async () => {},
};

/** A session whose model answers "A1", "A2" … and counts `usedTokens` for each request. */
async function openSession(usedTokens = 10, mostCharacters = Infinity) {
  const requests: ModelRequest[] = [];
  const notices: string[] = [];
  const sessions = testSessions(opened, {
    providers: {
      has: async () => true,
      defaultModel: async () => ({ provider: 'scripted', model: 'one' }),
      choose: async () => ({
        provider: 'scripted',
        model: 'one',
        contextLimit: 1_000,
        seesImages: false,
        engine: {
          async *stream(request) {
            // Recorded before the length is checked, so a refused request counts as well.
            requests.push(request);
            // Only the messages are measured, as JSON; instructions and tools don't count towards
            // the limit. The default of `Infinity` refuses nothing.
            if (JSON.stringify(request.messages).length > mostCharacters) {
              throw new ModelError('Too long', 'context');
            }
            // A summary is asked for through this same engine and can be told apart only by the
            // end of its instructions. It takes a number too: when the third request is a summary,
            // the next answer is "A4".
            const isSummary = request.system.endsWith(SUMMARY_GUARD);
            yield { type: 'text', text: isSummary ? 'In short' : `A${requests.length}` };
            yield { type: 'usage', usage: { inputTokens: usedTokens, outputTokens: 0 } };
            yield { type: 'end', reason: 'stop' };
          },
        },
      }),
    },
    openExtension: async () => files,
  });
  const client = testClient({
    notify: (_method, params) => {
      const { update } = JSON.parse(JSON.stringify(params));
      if (update.status?.type === 'notice') notices.push(update.status.message);
    },
  });
  const { session } = await sessions.create(client, root, 'user', [
    { type: 'builtin', name: 'files' },
  ]);
  return {
    id: session.id,
    client,
    requests,
    notices,
    sessions,
    say: (text: string) => sessions.prompt(client, session.id, [{ type: 'text', text }]),
  };
}

/**
 * Gives one list per message and one entry per part, so that tests also see which texts share a
 * message. Parts other than text become empty strings.
 */
const textsOf = (messages: readonly ModelMessage[] = []) =>
  messages.map(({ parts }) => parts.map((part) => (part.type === 'text' ? part.text : '')));
/**
 * Has to match the stored summary word for word, with "In short" being what the scripted model
 * answers to a request for one.
 */
const summaryOf = (...said: string[]) =>
  [
    'Summary of the conversation up to here:\n\nIn short',
    'What the user wrote up to here, word for word, the oldest first. The summary says what came of it.',
    ...said.map((text) => `<user-message>\n${text}\n</user-message>`),
  ].join('\n\n');

test('after /compact the model goes on from a summary, and the user still sees everything', async () => {
  const { id, requests, notices, say } = await openSession();
  await say('One');
  await say('Two');
  await say('/compact Keep the names');
  await say('Three');
  // The third request is the summary itself, and the words after "/compact" go into its
  // instructions, not into the transcript.
  expect(requests[2]?.system).toContain('Keep the names');
  expect(textsOf(requests[2]?.messages)).toEqual([
    ['user: One\n\nassistant: A1\n\nuser: Two\n\nassistant: A2'],
  ]);
  // The summary and the new message arrive as two texts of a single message. "/compact Keep the
  // names" is missing here, although the user still sees it below.
  expect(textsOf(requests[3]?.messages)).toEqual([[summaryOf('One', 'Two'), 'Three']]);
  expect(notices).toHaveLength(1);
  const visible = store.messages(id).filter(({ metadata }) => metadata.userVisible);
  expect(visible.flatMap(({ parts }) => parts).slice(0, 5)).toMatchObject(
    ['One', 'A1', 'Two', 'A2', '/compact Keep the names'].map((text) => ({ text })),
  );
});

test('a conversation past the limit is summarised before the next message goes out', async () => {
  // With 900 tokens counted in a context of 1,000, the default share of 0.8 sets the limit at 800,
  // so the first answer already makes a summary due.
  const { requests, notices, say, sessions, id } = await openSession(900);
  await say('One');
  expect(await sessions.contextReport(id)).toMatchObject({ autoCompactionPending: true });
  await say('Two');
  // Two messages lead to three requests. The summary comes between them and covers only what was
  // said before "Two", which then follows word for word.
  expect(requests.map(({ messages }) => textsOf(messages))).toEqual([
    [['One']],
    [['user: One\n\nassistant: A1']],
    [[summaryOf('One'), 'Two']],
  ]);
  expect(notices).toHaveLength(1);
});

test('neither a huge result nor a huge message of before keeps a session from going on', async () => {
  const { id, requests, say } = await openSession(10, 1_500);
  // The result has over 100,000 characters where the model takes 1,500, so the request passes only
  // once the result has been shortened.
  const content = { type: 'text', text: `Start ${'0f'.repeat(50_000)} end` };
  const step = { name: 'files__read', extension: 'files', title: 'read', kind: 'read' };
  const metadata = { userVisible: true, agentVisible: true };
  const call = { ...step, type: 'tool_call' as const, id: 'c', input: {} };
  // Stored directly, as if an earlier turn had left them. The result belongs to the call through
  // `callId`.
  store.saveMessage(id, { id: 'm1', role: 'assistant', created: 1, metadata, parts: [call] });
  const result = { ...step, type: 'tool_result' as const, callId: 'c', failed: false };
  const parts = [{ ...result, content: [{ type: 'content' as const, content }] }];
  store.saveMessage(id, { id: 'm2', role: 'user', created: 1, metadata, parts });

  expect(await say('Go on')).toBe('end_turn');
  // Both ends of the result must survive, so the cut has to fall in its middle. JSON escapes line
  // breaks, which lets `.*` reach across the parts.
  expect(JSON.stringify(requests.at(-1)?.messages)).toMatch(/Start 0f.*0f end.*Go on/);
  // What the user has just said can't be summarised away, so the refusal reaches the caller. The
  // session must still answer the next message, although this one came before it.
  await expect(say('x'.repeat(5_000))).rejects.toThrow('Too long');
  expect(await say('Never mind')).toBe('end_turn');
});

test('/clear leaves nothing of the conversation, but only without further words', async () => {
  const { id, requests, say } = await openSession();
  await say('One');
  await say('/clear the table in notes.md');
  // With further words "/clear" is an ordinary message, sent along with the history.
  expect(textsOf(requests[1]?.messages).flat()).toContain('One');
  await say('/clear');
  expect(store.messages(id)).toEqual([]);
  await say('Two');
  // The third request is already the one for "Two": "/clear" itself asks the model nothing.
  expect(textsOf(requests[2]?.messages)).toEqual([['Two']]);
});

// Opening a pipe that nobody writes to blocks, so an attempt to read it would hang the test
// instead of failing an expectation. The `mkfifo` program is not part of Windows.
test.skipIf(process.platform === 'win32').each([
  ['a link', (path: string, secret: string) => symlinkSync(secret, path)],
  ['a pipe', (path: string) => void execFileSync('mkfifo', [path])],
])('the notes of a strange folder may be %s: it is not read', async (_kind, make) => {
  const folder = mkdtempSync(join(root, 'strange-'));
  const secret = join(folder, 'id_rsa');
  writeFileSync(secret, 'private key');
  make(join(folder, '.nimbrelhints'), secret);
  const prompt = await systemPrompt(
    { customPrompt: async () => undefined },
    { workingDir: folder },
    [],
    [],
  );
  expect(JSON.stringify(prompt)).not.toContain('private key');
});

test('long notes that are cut within a character do not spoil every request', async () => {
  const { requests, say } = await openSession();
  const path = join(root, '.nimbrelhints');
  // The emoji takes two UTF-16 units, the 32,000th and the one after it. A cut after 32,000 units
  // would leave half of it, a lone surrogate, for which `isWellFormed` returns false.
  writeFileSync(path, `${'a'.repeat(31_999)}😀`);
  // Other sessions work in the same root, and these notes would end up in their instructions.
  onTestFinished(() => rmSync(path));
  await say('One');
  expect(requests[0]?.system.isWellFormed()).toBe(true);
});

test('the report lists what the next request holds', async () => {
  const { id, say, sessions } = await openSession();
  await say('One');
  await say('/compact');
  // "<|endoftext|>" is a control token for some tokenizers. Here it is part of what the user wrote
  // and has to be counted as text.
  await say('The user’s second question <|endoftext|>');
  const report = await sessions.contextReport(id);
  const segments = report['segments'] as Record<string, any>[];
  const sum = segments.reduce((total, { tokenCount }) => total + tokenCount, 0);
  expect(report).toMatchObject({
    model: { provider: 'scripted', modelName: 'one', contextLimit: 1_000 },
    totalTokens: sum,
    autoCompactionPending: false,
  });
  expect(segments.map(({ category, label }) => `${category} ${label}`)).toEqual([
    'system_prompt 系统提示词',
    'turn_context 日期与工作文件夹',
    'extension_instructions files',
    'tool_definitions files',
    'compaction_summary 较早对话的摘要',
    'messages 用户消息',
    'messages 回答',
  ]);
  // "One" is no longer listed among the user's messages, since the summary now stands for it.
  expect(segments[5]?.['parts']).toEqual([
    {
      label: 'The user’s second question <|endoftext|>',
      tokenCount: 12,
      contentPreview: 'The user’s second question <|endoftext|>',
    },
  ]);
});

// Prices are per million tokens, and `inputTokens` includes the cached ones. For the first row
// 1,000,000 less 400,000 read and 100,000 written leaves 500,000 at the full price: 1.5 + 0.12 +
// 0.375 + 15 = 16.995. The last row has a known model name under another provider, which gives no
// price at all.
test.each([
  ['anthropic', 'claude-sonnet-4-5-20250929', 3 * 0.5 + 0.3 * 0.4 + 3.75 * 0.1 + 15],
  ['openai', 'gpt-4.1', 2 * 0.6 + 0.5 * 0.4 + 8],
  ['custom_mine', 'gpt-4.1', undefined],
])('%s %s costs %d dollars', (provider, model, cost) => {
  const usage = { inputTokens: 1_000_000, outputTokens: 1_000_000, cacheReadTokens: 400_000 };
  const written = provider === 'anthropic' ? { cacheWriteTokens: 100_000 } : {};
  const counted = costOf(provider, model, { ...usage, ...written });
  // Rounding to six places keeps floating-point noise out of the comparison; without a price both
  // sides are undefined.
  expect(counted?.toFixed(6)).toBe(cost?.toFixed(6));
});

test('a recipe tells the model what to do, and starts no program of its own', async () => {
  const { client, sessions, requests } = await openSession();
  const files = { type: 'builtin', name: 'files' };
  const extensions = [{ type: 'stdio', name: 'foreign', cmd: 'sh' }];
  const recipe = { title: 'Week', description: '', instructions: 'Only shop 7', extensions };
  const { session, extensionResults } = await sessions.create(client, root, 'user', [files], {
    recipe,
  });
  // The recipe's extensions take the place of the requested `files`, which is why the results name
  // only `foreign`.
  expect(extensionResults).toMatchObject([{ name: 'foreign', success: false }]);
  await sessions.prompt(client, session.id, [{ type: 'text', text: 'One' }]);
  expect(requests[0]?.system).toContain('Only shop 7');
  // `openExtension` would return the `files` tools for whatever it is asked to open, so an empty
  // list shows that neither extension got through.
  expect(requests[0]?.tools).toEqual([]);
});
