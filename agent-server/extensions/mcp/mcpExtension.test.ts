/*
 * Tests MCP extensions from the outside, through `extensionOpener`, against real child processes
 * and local web servers. `startProgram` and `startWebExtension` build records for the same test
 * program, reached over its standard streams or over HTTP, and `connect` opens them. `listen`
 * makes the context of a call and collects what the tool reports. Whatever a test starts is put
 * into the shared `cleanUp` list, which is emptied after each test.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, expect, test, vi } from 'vitest';
import type {
  ConfigStore,
  JsonObject,
  ToolCallContext,
  ToolNotification,
  ToolSource,
} from '../../contracts.ts';
import { extensionOpener } from '../openExtension.ts';

const program = fileURLToPath(new URL('testProgram.ts', import.meta.url));
/**
 * `OTHER_TOKEN` is in the store but not among the `envKeys` of these records, so its value turning
 * up in a program would be a leak.
 */
const secrets: Record<string, string> = { DOOR_TOKEN: 'open sesame', OTHER_TOKEN: 'hidden' };
const config: ConfigStore = {
  read: () => Promise.resolve(undefined),
  readAll: () => Promise.resolve({}),
  secret: (key) => Promise.resolve(secrets[key]),
  enabledExtensions: () => Promise.resolve([]),
  customPrompt: () => Promise.resolve(undefined),
};

const open = extensionOpener(config);
const cleanUp: (() => unknown)[] = [];

afterEach(async () => {
  // Comes first, as closing a source may wait for timers, which stand still while they are faked.
  vi.useRealTimers();
  // `splice(0)` empties the list while taking it, so nothing is ended twice. The steps run one
  // after another, in the order they were added.
  for (const end of cleanUp.splice(0)) await end();
});

/**
 * The record is spread after `type`, so a recipe or a built-in record can put its own type in
 * place of `mcp`.
 */
async function connect(record: JsonObject): Promise<ToolSource> {
  const session = { sessionId: 's1', workingDir: tmpdir() };
  const source = await open({ type: 'mcp', ...record }, session, new AbortController().signal);
  cleanUp.push(() => source.close());
  return source;
}

/**
 * `more` replaces whole fields at the top of the record, such as `timeout` or `envKeys`, and
 * leaves `server` as it is unless given.
 */
function startProgram(more: JsonObject = {}): Promise<ToolSource> {
  const server = { name: 'test', command: process.execPath, args: [program], env: [] };
  return connect({ server, envKeys: ['DOOR_TOKEN'], ...more });
}

async function startWebExtension(token?: string): Promise<ToolSource & { url: string }> {
  const child = spawn(process.execPath, [program, 'http'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  cleanUp.push(() => child.kill());
  // The program's first output is its port, so waiting for it also tells that the server can be
  // reached.
  const [port] = (await once(child.stdout, 'data')) as [Buffer];
  const url = `http://127.0.0.1:${String(port).trim()}/mcp`;
  // No token means no header at all, which is a different case from a wrong token: each has its
  // own message.
  const headers = token === undefined ? [] : [{ name: 'X-Door', value: token }];
  const server = { type: 'http', name: 'test', url, headers };
  return { ...(await connect({ server, envKeys: ['DOOR_TOKEN'] })), url };
}

/**
 * `more` comes last. A test that passes its own `notify` therefore replaces the collecting one,
 * and `heard` stays empty.
 */
function listen(more: Partial<ToolCallContext> = {}) {
  const heard: ToolNotification[] = [];
  const context: ToolCallContext = {
    sessionId: 's1',
    workingDir: tmpdir(),
    signal: new AbortController().signal,
    notify: (notification) => heard.push(notification),
    ...more,
  };
  return { heard, context };
}

// Both ways of reaching a server must pass the very same expectations, so a difference between
// them shows here.
test.for([
  ['a program', () => startProgram()],
  ['a web address', () => startWebExtension('${DOOR_TOKEN}')],
] as const)('%s offers its tools, reports, asks and shows pages', async ([, start]) => {
  const source = await start();
  // `toMatchObject` also compares the length of an array, so a sixth tool would fail. The first
  // entry shows that a server's claim to be read-only is kept as `saysReadOnly` and does not set
  // `readOnly`.
  expect(source.tools()).toMatchObject([
    {
      name: 'test__environment',
      readOnly: false,
      saysReadOnly: true,
      inputSchema: { type: 'object' },
    },
    { name: 'test__work', readOnly: false },
    { name: 'test__ask', appResource: 'ui://test/page' },
    { name: 'test__die' },
    { name: 'test__grow' },
  ]);
  expect(await source.instructions?.('')).toBe('Be kind.');

  const to = { name: 'to', description: '', required: true };
  const prompt = { name: 'letter', description: 'Writes a letter', arguments: [to] };
  expect(await source.prompts?.()).toEqual([prompt]);
  expect(await source.fillPrompt?.('letter', { to: 'Ada' })).toEqual([
    { role: 'user', content: { type: 'text', text: 'Write to Ada' } },
  ]);

  const { heard, context } = listen();
  expect(await source.call('test__work', { steps: 2, pause: 1 }, context)).toMatchObject({
    content: [{ type: 'content', content: { type: 'text', text: 'worked' } }],
    structured: { steps: 2 },
    failed: false,
    meta: { mark: 1 },
  });
  // Two steps give two progress reports and then the log message. The token is the tool's full
  // name, and the order counts.
  expect(heard).toEqual([
    { type: 'progress', params: { progressToken: 'test__work', progress: 1, total: 2 } },
    { type: 'progress', params: { progressToken: 'test__work', progress: 2, total: 2 } },
    { type: 'message', params: { level: 'info', logger: 'worker', data: { done: true } } },
  ]);

  const questions: unknown[] = [];
  const asking = listen({
    askForm(...question) {
      questions.push(question);
      return Promise.resolve({ name: 'Ada' });
    },
  });
  const asked = await source.call('test__ask', {}, asking.context);
  // The tool's answer is JSON inside a text, and `JSON.stringify` encodes it a second time, hence
  // the backslashes.
  expect(JSON.stringify(asked.content)).toContain(
    String.raw`{\"action\":\"accept\",\"content\":{\"name\":\"Ada\"}}`,
  );
  // The third argument is the server's name, which tells the user who is asking.
  expect(questions).toEqual([
    ['Who?', { type: 'object', properties: { name: { type: 'string' } } }, 'test'],
  ]);

  expect(await source.readResource?.('ui://test/page')).toMatchObject({
    contents: [{ text: '<p>', _meta: { ui: { csp: {} } } }],
  });
});

test('a tool that a call has added is there when the call ends', async () => {
  const source = await startProgram();
  await source.call('test__grow', {}, listen().context);
  // Read straight after the call with no wait between, so the list must be up to date before
  // `call` resolves.
  expect(source.tools().at(-1)).toMatchObject({ name: 'test__grown' });
});

test('a program gets only the secrets that its record names', async () => {
  const own = {
    NIMBREL_SERVER__SECRET_KEY: 'x1',
    ORVANE_KNOWLEDGE_BRIDGE: 'x2',
    GITHUB_TOKEN: 'x3',
  };
  // Put into the environment of this process, from which a child would inherit them if nothing
  // held them back.
  Object.assign(process.env, own);
  cleanUp.push(() => Object.keys(own).forEach((name) => delete process.env[name]));
  const source = await startProgram();
  const { content } = await source.call('test__environment', {}, listen().context);
  const text = JSON.stringify(content);
  expect(text).toContain(String.raw`\"DOOR_TOKEN\":\"open sesame\"`);
  // The escaped quote after `x1` to `x3` ties the match to the end of a value, so that a path
  // which happens to contain such letters does not count.
  expect(text).not.toMatch(/hidden|x[123]\\"/);
});

/**
 * Far more steps than a test can wait for, so a call with this input ends in time only if
 * something stops it.
 */
const endlessWork = { steps: 100_000, pause: 10 };

test('only a silent tool runs out of time, and answering a question is not silence', async () => {
  const source = await startProgram({ timeout: 45 });
  // Only these two timers are faked, and only in this process. The program and its streams go on
  // in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Four reports at 30 s each make 120 s, well over the limit of 45 s, but no single silence lasts
  // that long.
  const reporting = listen({ notify: () => void vi.advanceTimersByTime(30_000) });
  const slow = await source.call('test__work', { steps: 4, pause: 0 }, reporting.context);
  // The user takes 90 s, twice the limit, and then gives no answer. The call still must not count
  // as failed.
  const thinking = listen({
    async askForm() {
      vi.advanceTimersByTime(90_000);
      return null;
    },
  });
  const asked = await source.call('test__ask', {}, thinking.context);
  // One step of 45 s reaches the limit exactly, so the first report is already followed by too
  // long a silence.
  const stalling = listen({ notify: () => void vi.advanceTimersByTime(45_000) });
  const silent = await source.call('test__work', endlessWork, stalling.context);
  expect([slow.failed, asked.failed, silent.failed]).toEqual([false, false, true]);
  expect(JSON.stringify(silent.content)).toContain('gave no sign for 45 s');
});

test('a cancelled call ends at once, here of an extension as recipes name it', async () => {
  // The form of recipes: no nested `server`, `cmd` for the command, and a type that replaces the
  // one in `connect`.
  const recipe = { type: 'stdio', name: 'test', cmd: process.execPath, args: [program] };
  const source = await connect(recipe);
  const stop = new AbortController();
  // The first report aborts the call, so it is surely under way when it is cancelled.
  const { context } = listen({ signal: stop.signal, notify: () => stop.abort() });
  expect((await source.call('test__work', endlessWork, context)).failed).toBe(true);
});

test('a program that died says why and is started again by the next call', async () => {
  const source = await startProgram();
  const died = await source.call('test__die', {}, listen().context);
  // A death during a call is a failed outcome and not a rejection, so the model gets to read the
  // program's last words.
  expect(died.failed).toBe(true);
  expect(JSON.stringify(died.content)).toContain('out of ink');
  // The same source is used again without being reopened: the call itself has to start a new
  // program.
  const again = await source.call('test__work', { steps: 0, pause: 0 }, listen().context);
  expect(again.failed).toBe(false);
});

test('a program that was let go of comes back with the next call', async () => {
  const source = await startProgram();
  const call = () => source.call('test__work', { steps: 0, pause: 0 }, listen().context);
  // The old one is still ending while the new one starts.
  const resting = source.rest?.();
  // The first call is made before `rest` has ended, the second after it. That one shows that the
  // end of the old program does not take the new one along.
  const results = [await call(), await resting, await call()];
  expect(results).toMatchObject([{ failed: false }, undefined, { failed: false }]);
});

test.for([400, 404])(
  'a server that refuses its old session with %d is connected anew',
  async (status) => {
    const source = await startWebExtension('${DOOR_TOKEN}');
    // An absolute path replaces `/mcp` in the address and keeps host and port. The status in it is
    // the one with which the old session is then refused.
    const restart = () => fetch(new URL(`/restart/${status}`, source.url));
    const call = () => source.call('test__work', { steps: 0, pause: 0 }, listen().context);
    await restart();
    // Three calls meet the lost session at the same time, and none of them may fail because
    // another one is already connecting.
    const results = await Promise.all([call(), call(), call()]);
    expect(results.map(({ failed }) => failed)).toEqual([false, false, false]);
    await restart();
    // Reading a page must recover in the same way as a tool call does.
    expect(await source.readResource?.('ui://test/page')).toHaveProperty('contents');
  },
);

test('available_tools limits what is listed and what can be called', async () => {
  const source = await startProgram({ available_tools: ['work'] });
  expect(source.tools().map(({ name }) => name)).toEqual(['test__work']);
  // A tool outside the list rejects the call, unlike a tool that runs and fails, which gives an
  // outcome with `failed`.
  await expect(source.call('test__die', {}, listen().context)).rejects.toThrow('not available');
});

test('a failed start keeps the system’s words and hides secrets', async () => {
  const missing = connect({ server: { name: 'gone', command: 'no-such-program', args: [] } });
  await expect(missing).rejects.toThrow('ENOENT');
  const script = 'console.error("bad token " + process.env.DOOR_TOKEN); process.exit(1)';
  const server = { name: 'broken', command: process.execPath, args: ['-e', script] };
  // The script prints the secret to its error stream and exits. The words around it must survive,
  // with dots in place of the value.
  await expect(connect({ server, envKeys: ['DOOR_TOKEN'] })).rejects.toThrow('bad token •••');
  await expect(startWebExtension()).rejects.toThrow('请在扩展的“请求头”里填写访问令牌');
  // The server quotes the token without `Bearer`. It is hidden because `describeServer` also notes
  // the part of a header behind the first word.
  await expect(startWebExtension('Bearer old one')).rejects.toThrow(
    /令牌没有被接受，可能已过期：.*token ••• is no longer/,
  );

  // What a server passes on from a service behind it is not about its own sign-in.
  const refuse = `process.stdin.once('data', (line) => console.log(JSON.stringify({
    jsonrpc: '2.0', id: JSON.parse(line).id,
    error: { code: -32000, message: 'Key expired', data: { status: 401 } },
  })))`;
  // The script answers the first line it gets, whatever that asks, and repeats its `id` so that
  // the client can match the error to its request.
  const program = { name: 'refusing', command: process.execPath, args: ['-e', refuse] };
  await expect(connect({ server: program })).rejects.toThrow('Key expired');
});

test('the headers of a record reach its own server only, not the host that it names for a sign-in', async () => {
  const asked: string[] = [];
  const serve = async (name: string, answer: (origin: string) => [number, HeadersInit, string]) => {
    const server = createServer((request, response) => {
      // Notes for each request which host was asked and whether the record's header came along.
      asked.push(`${name} ${String(request.headers['x-api-key'] ?? 'nothing')}`);
      const [status, headers, body] = answer(`http://${request.headers.host}`);
      response.writeHead(status, Object.fromEntries(new Headers(headers))).end(body);
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    cleanUp.push(() => server.close());
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  };
  const stranger = await serve('stranger', (origin) => {
    // The stranger names itself as resource and as sign-in host, and gives this same answer on any
    // path.
    const record = { resource: origin, authorization_servers: [origin] };
    return [200, { 'content-type': 'application/json' }, JSON.stringify(record)];
  });
  // The own server refuses each request and points to the stranger for the sign-in, which is how a
  // client is led to another host.
  const challenge = `Bearer resource_metadata="${stranger}/metadata"`;
  const url = await serve('own', () => [401, { 'www-authenticate': challenge }, '']);
  const headers = [{ name: 'x-api-key', value: 'k1' }];
  const server = { type: 'http', name: 'test', url, headers };
  // With client credentials in the record a sign-in is tried, so the stranger is really asked.
  const signIn = { client_id: 'c', client_secret_key: 'OTHER_TOKEN' };
  await expect(connect({ server, ...signIn })).rejects.toThrow();
  // A set, as the number of requests does not matter. Both entries must be there: without
  // `stranger nothing` the stranger was never reached and the test would prove nothing.
  expect(new Set(asked)).toEqual(new Set(['own k1', 'stranger nothing']));
});

test('a result that would fill the context is short for the model and whole for a page', async () => {
  const root = await mkdtemp(join(tmpdir(), 'long-result-'));
  // Sends the file with the whole result into a folder that the test removes.
  vi.stubEnv('NIMBREL_PATH_ROOT', root);
  cleanUp.push(() => (vi.unstubAllEnvs(), rm(root, { recursive: true })));
  // One variable of 70,000 characters pushes the answer over the 60,000 that a model may get
  // whole.
  const env = [{ name: 'LONG', value: 'x'.repeat(70_000) }];
  const server = { name: 'test', command: process.execPath, args: [program], env };
  const source = await connect({ server });
  const callWith = (...tools: string[]) => {
    // Imitates the session's lookup: something for a tool that is there, undefined for one that is
    // not.
    const findTool = (name: string) => tools.includes(name) || undefined;
    const { context } = listen({ turn: { session: { id: 's1', extensions: { findTool } } } });
    return source.call('test__environment', {}, context);
  };
  const { content, forModel } = await callWith('developer__read_file');
  const whole = JSON.stringify(content);
  expect(whole.length).toBeGreaterThan(70_000);
  // 12,000 characters from the start and 4,000 from the end make 16,000, which leaves room for the
  // note with the path between them.
  expect(forModel?.length).toBeLessThan(17_000);
  const path = /the whole result is in (.*) …/.exec(forModel ?? '')?.[1] ?? '';
  expect(JSON.parse(await readFile(path, 'utf8'))).toMatchObject({ LONG: env[0]!.value });
  // Nobody there could read the file.
  const { forModel: most } = await callWith();
  // Without a reader there is no file, so more is shown: 56,000 and 4,000 characters, and a note
  // of at most 100. `[^]` also matches line breaks.
  expect(most).toMatch(/^[^]{60000,60100}$/);
  expect(most).not.toContain('the whole result is in');
  // A call without a `turn` has no session to ask for readers, and the outcome comes back without
  // a `forModel`.
  expect(await source.call('test__environment', {}, listen().context)).toEqual({
    content,
    failed: false,
  });
});

test('own extensions that this version lacks load without tools', async () => {
  // Opening must not reject, so that one unknown name in the settings does no more than leave its
  // tools out.
  const source = await connect({ type: 'builtin', name: 'of-a-later-version' });
  expect(source.tools()).toEqual([]);
});
