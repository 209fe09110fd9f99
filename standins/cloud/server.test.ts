/*
 * Drives the cloud over real HTTP and compares the replies with what its state then holds.
 * `openCloud` gives a test its own instance on a free port, with a key for the demo account, and
 * stops it when the test finishes. Tests of forwarding go through `openForwardingCloud`, which
 * puts a local server in the provider's place.
 */
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, request, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json, text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { type CloudOptions, startCloud } from './server.ts';
import { newDataFile } from './testing/areaClient.ts';

const device = 'a'.repeat(64);

interface Asked {
  headers?: Record<string, string>;
  body?: string;
}

/**
 * The state seeds the `demo` account, so it exists at once. `tokensOf` lists the newest first, so
 * index 0 is the token created just before, even when a data file brings older ones of the same
 * name.
 */
async function openCloud(options: CloudOptions = {}) {
  const cloud = await startCloud(options);
  onTestFinished(() => cloud.stop());
  const { state, origin } = cloud;
  const account = state.findAccount('demo')!;
  state.createToken(account, 'Test');
  const key = state.keyOfToken(state.tokensOf(account, 'Test')[0]!);
  // Unlike `fetch` this sends any `Host`.
  const ask = (path: string, { headers = {}, body }: Asked = {}) =>
    new Promise<IncomingMessage>((resolve, reject) => {
      // An empty string still makes a POST, which the cookie test needs; only a missing body makes
      // a GET.
      const method = body === undefined ? 'GET' : 'POST';
      request(origin + path, { method, headers }, resolve)
        .on('error', reject)
        .end(body);
    });
  // `more` is spread last, so it can replace the model or the messages as well as add fields such
  // as `stream`.
  const chat = (content: string, more: object = {}) =>
    ask('/v1/chat/completions', {
      headers: { Authorization: `Bearer ${key}` },
      body: JSON.stringify({
        model: 'nemotron-demo',
        messages: [{ role: 'user', content }],
        ...more,
      }),
    });
  return { ...cloud, account, key, ask, chat };
}

/**
 * Blank lines separate the events. The closing mark is no JSON, so it is checked and taken off
 * before the rest is parsed.
 */
async function eventsOf(reply: IncomingMessage) {
  const lines = (await text(reply)).trim().split('\n\n');
  expect(lines.pop()).toBe('data: [DONE]');
  return lines.map((line) => JSON.parse(line.replace('data: ', '')));
}

// None of these paths starts with `/v1/`, so the failure has `success` and `message` instead of
// `error`. The last body is 2 ** 25 bytes, twice the limit of 16 MiB; the service reads it to the
// end, so that the caller gets the 413 and not a broken connection.
test.each<[string, string, Asked, number]>([
  ['an unknown path', '/nothing', {}, 404],
  ['an unknown token', '/api/user/self', { headers: { Authorization: 'Bearer x' } }, 401],
  ['another host', '/api/status', { headers: { Host: 'evil.example' } }, 403],
  ['a web page', '/api/status', { headers: { Origin: 'https://evil.example' } }, 403],
  ['a control route without the key', '/__control/captcha', {}, 403],
  ['a body that is no JSON', '/orvane/account/login', { body: '{' }, 400],
  ['a body of 32 MiB', '/orvane/account/login', { body: ' '.repeat(2 ** 25) }, 413],
])('%s is refused in JSON', async (_case, path, asked, status) => {
  const reply = await (await openCloud()).ask(path, asked);
  expect([reply.statusCode, await json(reply)]).toEqual([
    status,
    { success: false, message: expect.any(String) },
  ]);
});

test('a cookie renews on its own device, and for a minute after it was replaced', async () => {
  // The service reads this variable through the closure, so adding to it moves the clock without
  // waiting.
  let now = Date.now();
  const { state, account, origin, ask } = await openCloud({ now: () => now });
  const { refreshCookie } = state.login(account, device);
  // Sends the first cookie every time, never the one a renewal has just given. `changed` comes
  // last in the headers and so can replace the device.
  const renew = async (changed: Record<string, string> = {}) => {
    const own = { Cookie: `new_api_refresh=${refreshCookie}`, Origin: origin };
    const headers = { ...own, 'X-Orvane-Device': device, ...changed };
    return (await ask('/api/user/auth/refresh', { headers, body: '' })).statusCode;
  };
  // The elements are awaited in order: the foreign device is refused first, and that must leave
  // the cookie usable for its own device.
  const statuses = [await renew({ 'X-Orvane-Device': 'b'.repeat(64) }), await renew()];
  // The replaced cookie is good for 60 seconds, so at 59 it still renews.
  now += 59_000;
  statuses.push(await renew());
  now += 2_000;
  expect([...statuses, await renew()]).toEqual([401, 200, 200, 401]);
});

test('tokens and keys outlast a restart, and none stands in the file', async () => {
  const dataFile = newDataFile();
  const { state, account, key } = await openCloud({ dataFile });
  const { accessToken, refreshCookie } = state.login(account, device);
  // The second cloud reads the file when it opens, while the first still runs. The key fits there
  // because the secret it is derived from is stored too.
  const later = (await openCloud({ dataFile })).state;
  // The two states hold separate account objects, so they are compared by content.
  expect([later.accountOfAccessToken(accessToken), later.tokenOfKey(key)?.account]).toEqual([
    account,
    account,
  ]);
  const stored = readFileSync(dataFile, 'utf8');
  // Tokens and cookies are stored as hashes, the password as a salted hash, and the key is worked
  // out anew from its token's id.
  const secrets = [accessToken, refreshCookie, key, 'orvane-demo'];
  expect(secrets.filter((secret) => stored.includes(secret))).toEqual([]);
});

test('an answer is charged under the id that each of its events bears', async () => {
  const { chat, state, account } = await openCloud();
  const input = JSON.stringify({ text: '😀'.repeat(100) });
  const reply = await chat(`演示指令：工具 note ${input}`, { stream: true });
  const events = await eventsOf(reply);
  // Not every event needs to have a choice or a tool call, hence the fallbacks. The pieces of the
  // arguments, joined in order, must give the input back exactly.
  const calls = events.flatMap(({ choices }) => choices[0]?.delta.tool_calls ?? []);
  const id = reply.headers['x-orvane-request-id'];
  expect(calls.map((call) => call.function.arguments).join('')).toBe(input);
  expect(new Set(events.map((event) => event.id))).toEqual(new Set([id]));
  // Two tokens cost one unit of quota, rounded up: 101 tokens cost 51.
  const quota = Math.ceil(events.at(-1).usage.total_tokens / 2);
  expect(state.usageOf(account)).toMatchObject([{ request_id: id, quota }]);
});

test.each([
  ['an unknown model', '你好', { model: 'gpt-none' }, 400, 'model_not_found'],
  ['an error with no real status', '演示指令：错误 42', {}, 500, 'request_failed'],
  ['an empty ledger', '你好', { points: 0 }, 403, 'insufficient_user_quota'],
])('%s is refused as model clients expect it', async (_case, said, more, status, code) => {
  const { chat, account } = await openCloud();
  // `points` marks the row whose purse is emptied. The account is the service's own object, so the
  // change holds for the next call.
  if ('points' in more) account.quota = 0;
  const reply = await chat(said, more);
  expect([reply.statusCode, await json(reply)]).toMatchObject([status, { error: { code } }]);
});

test('only what the user asks to be remembered is offered as a memory', async () => {
  // Of the three lines of conversation only the first user line states a lasting wish. The
  // assistant's line and the thanks must bring no candidate.
  const messages = [
    { role: 'system', content: '你只负责从会话文字提炼长期有用的用户偏好。' },
    { role: 'user', content: '以下是会话文字：\n用户：以后用表格\n助手：记住了\n用户：谢谢' },
  ];
  const reply = await (await openCloud()).chat('', { messages });
  const candidates = [{ scope: 'personal', category: '演示', content: '以后用表格' }];
  expect(await json(reply)).toMatchObject({
    choices: [{ message: { content: JSON.stringify({ candidates }) } }],
  });
});

/**
 * Starts a provider on a free local port and a cloud that forwards `nemotron-demo` to it as
 * `real-model`, with 1,000 tokens for the day.
 */
async function openForwardingCloud(answer: RequestListener) {
  const provider = createServer(answer);
  await new Promise<void>((resolve) => provider.listen(0, '127.0.0.1', resolve));
  // An answer may still be open when a test ends, and `close` alone would wait for it.
  onTestFinished(() => provider.close().closeAllConnections());
  const url = `http://127.0.0.1:${(provider.address() as AddressInfo).port}/v1`;
  const models = { 'nemotron-demo': 'real-model' };
  return openCloud({ upstream: { url, key: 'real-key', models, dailyTokens: 1_000 } });
}

/**
 * Events end in CRLF here while the closing mark below ends in LF, so forwarding has to cope with
 * both.
 */
const event = (fields: object) =>
  `data: ${JSON.stringify({ id: 'real-id', model: 'real-model', ...fields })}\r\n\r\n`;
const hello = { choices: [{ delta: { content: '你好' } }] };

test("a provider answers under the service's names until the day's tokens are spent", async () => {
  const asked: unknown[] = [];
  const { chat, state, account } = await openForwardingCloud((call, response) => {
    void json(call).then((body) => {
      asked.push([call.headers.authorization, body]);
      response.end(`${event(hello)}${event({ usage: { total_tokens: 1_000 } })}data: [DONE]\n\n`);
    });
  });
  const reply = await chat('你好', { stream: true });
  const names = { id: reply.headers['x-orvane-request-id'], model: 'nemotron-demo' };
  // The provider's id and model must be replaced in both events, the one with text and the one
  // with usage.
  expect(await eventsOf(reply)).toMatchObject([{ ...names, ...hello }, names]);
  expect(state.usageOf(account)).toMatchObject([{ request_id: names.id, quota: 500 }]);
  // The first call used up all 1,000 tokens. `asked` having a single entry below shows that this
  // one never reached the provider.
  expect((await chat('你好')).statusCode).toBe(429);
  expect(asked).toMatchObject([['Bearer real-key', { model: 'real-model' }]]);
});

test('a provider that refuses its key does not look like a lost account', async () => {
  const { chat } = await openForwardingCloud((_, response) => {
    response.writeHead(401).end('Wrong key real-key');
  });
  // A 401 passed on would read as the caller's own key being invalid, so 502 is expected. The
  // exact comparison also shows that the provider's text, which quotes the key, stays out of the
  // reply.
  const reply = await chat('你好');
  expect([reply.statusCode, await json(reply)]).toEqual([
    502,
    { error: { message: '上游模型服务拒绝了请求。', code: 'request_failed' } },
  ]);
});

test('a caller that leaves ends the work of the provider, and pays for it', async () => {
  const ended = Promise.withResolvers<void>();
  const { chat, state, account } = await openForwardingCloud((_, response) => {
    // `on` returns the response, so `write` can follow. The answer is never ended here: it closes
    // only when the other side drops it.
    response.on('close', ended.resolve).write(event(hello));
  });
  // `chat` resolves once the headers are in, so the caller leaves in the middle of the stream.
  (await chat('你好', { stream: true })).destroy();
  await ended.promise;
  // The charge may be booked a little after the provider sees the close, hence the polling.
  await expect.poll(() => state.usageOf(account)).toHaveLength(1);
});

test('a model gets the text of a skill or an app in place of its name', async () => {
  // The third mark names version 2 of a skill whose version 3 stands first; it must turn into the
  // notice that the skill was updated. The bars keep the three results apart in the pattern below.
  const system =
    '【云端技能·weekly-report@3】|【云端应用·fact-check@1】|【云端技能·weekly-report@2】';
  const messages = [
    { role: 'system', content: [{ type: 'text', text: system }] },
    { role: 'user', content: '演示指令：提示词' },
  ];
  const reply = await (await openCloud()).chat('', { messages });
  expect(await text(reply)).toMatch(/本周完成.*\|你是调研助手.*\|（该技能已更新，请重新选择）/);
});

test("the account's saved effort and context window hold for its calls", async () => {
  const { account, chat } = await openCloud();
  // The calls below name neither effort nor context, so both values must come from the account.
  account.modelOptions['nemotron-demo'] = { effort: 'high', context: 32_000 };
  expect(await text(await chat('演示指令：思考'))).toContain('思考强度：high');
  // Even at four letters to a token this makes 32,500 tokens, above the saved 32,000.
  const refused = await json(await chat('a'.repeat(130_000)));
  expect(refused).toMatchObject({ error: { code: 'context_length_exceeded' } });
});
