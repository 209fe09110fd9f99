import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { serveChannelsBridge } from '../../../main/agent-host/channelRequests.ts';
import { closeBridgeServers, startBridgeServer } from '../../../main/agent-host/toolBridges.ts';
import { switchAccount } from '../../../main/cloud/accountSwitch.ts';
import { publicSearch } from '../../../standins/cloud/publicSearch.ts';
import { bundledRecord, openBundled, textOf } from '../../../tests/ownExtension.ts';
import { isInstalled } from '../installed.ts';
import type { JsonObject } from '../../contracts.ts';

// The core's bridge is the real one; behind it the service's pages answer without a sign-in.
const service = vi.hoisted(() => ({ ask: vi.fn<(data: JsonObject) => unknown>() }));
vi.mock('../../../main/cloud/accountSession.ts', () => ({
  withAccountSession: (call: (token: string) => unknown) => call('token'),
  fetchAccountProfile: async () => ({ username: 'demo' }),
}));
vi.mock('../../../main/cloud/serviceClient.ts', () => ({
  workbenchRequest: async (...args: JsonObject[]) => service.ask(args[4] ?? {}),
  workbenchDownload: async () => {},
}));

const serve = serveChannelsBridge();
let registered = 0;
const bridge = await startBridgeServer('channels', (request) => {
  if ((request as JsonObject)['method'] === 'register') registered += 1;
  return serve(request);
});
afterAll(closeBridgeServers);
beforeEach(() => {
  vi.stubEnv('ORVANE_CHANNELS_BRIDGE', bridge);
  service.ask.mockReset().mockImplementation(publicSearch);
});

const openChat = () => openBundled('orvane-search');
const query = { query: '咖啡' };

test('a found page is read in pieces unasked; any other address is a question', async () => {
  const { call, inspect } = await openChat();
  const url = 'https://example.com/orvane-demo/sales';
  expect(await inspect('web_fetch', { url })).toEqual({ isSensitive: true, address: url });
  const { results } = JSON.parse(textOf(await call('search_web', query)));
  expect(results).toContainEqual(expect.objectContaining({ url, title: expect.any(String) }));
  expect(await inspect('web_fetch', { url })).toEqual({});
  const { next_offset: offset } = JSON.parse(textOf(await call('web_fetch', { url })));
  expect(textOf(await call('web_fetch', { url, offset }))).toContain('第 120 个月');
});

test('no way of writing this computer or its network reaches the service', async () => {
  const { call } = await openChat();
  const hosts = `localhost LOCALHOST. app.localhost router nas.local 127.1 0x7f000001 2130706433 0
    10.0.0.1 172.31.0.1 192.168.1.1 169.254.169.254 [::1] [::] [::ffff:127.0.0.1] [fd00::1]
    [fe80::1] example.com@127.0.0.1 ①②⑦.0.0.1`;
  const urls = [...hosts.split(/\s+/).map((host) => `http://${host}/`), 'file:///etc/passwd'];
  for (const url of urls) expect((await call('web_fetch', { url })).failed).toBe(true);
  expect(service.ask).not.toHaveBeenCalled();
  for (const host of ['172.32.0.1', '[2606:4700::1111]']) {
    await call('web_fetch', { url: `https://${host}/` });
  }
  expect(service.ask).toHaveBeenCalledTimes(2);
});

test('a chat belongs to the account that was signed in when it opened', async () => {
  const before = registered;
  const earlier = await openChat();
  await expect.poll(() => registered).toBeGreaterThan(before);
  switchAccount('other');
  expect(textOf(await earlier.call('search_web', query))).toContain('请重新开启渠道工具会话');
  const later = await openChat();
  expect((await later.call('search_web', query)).failed).toBe(false);
  service.ask.mockImplementation(() => switchAccount('third'));
  expect(textOf(await later.call('search_web', query))).toBe('账号已变化，请重新打开工作台。');
});

test('24 searches at once all get through, and many closed chats push no open one out', async () => {
  const chat = await openChat();
  await chat.call('search_web', query);
  for (let round = 0; round < 6; round += 1) {
    const tasks = await Promise.all(Array.from({ length: 24 }, openChat));
    const outcomes = await Promise.all(tasks.map(({ call }) => call('search_web', query)));
    expect(outcomes.filter(({ failed }) => failed)).toEqual([]);
    for (const { source } of tasks) await source.close();
  }
  expect((await chat.call('search_web', query)).failed).toBe(false);
  expect(service.ask).toHaveBeenCalledTimes(6 * 24 + 2);
});

test('a stop ends a search that the service never answers', async () => {
  const { call, endTurn } = await openChat();
  service.ask.mockImplementation(() => new Promise(endTurn));
  expect(textOf(await call('search_web', query))).toContain('已停止');
});

test.each([
  ['/no/bridge.sock|secret', '无法连接 Orvane'],
  [bridge.replace(/\|.*/, '|wrong'), '没有收到 Orvane 的应答'],
])('a bridge that is of no use fails the call, not the chat: %#', async (value, words) => {
  vi.stubEnv('ORVANE_CHANNELS_BRIDGE', value);
  expect(textOf(await (await openChat()).call('search_web', query))).toContain(words);
});

test('without a bridge there are no tools and no error', async () => {
  vi.stubEnv('ORVANE_CHANNELS_BRIDGE', '');
  expect((await openChat()).source.tools()).toEqual([]);
  expect(await isInstalled(bundledRecord('orvane-search'))).toBe(false);
});

test.each([
  [{ policy: true, query: 'a' }, { policy: true }],
  [{ policy: 1, query: 'a', url: 'b' }, { query: 'a' }],
  [
    { url: 'b', offset: 4, cookie: 'c' },
    { url: 'b', offset: 4 },
  ],
])('of %j the core sends on %j', async (args, sent) => {
  const client = 'a'.repeat(48);
  service.ask.mockImplementation((data) => data);
  await expect(serve({ client: 'b'.repeat(48), method: 'public_search' })).rejects.toThrow(
    '已变化',
  );
  await serve({ client, method: 'register' });
  expect(await serve({ client, method: 'public_search', args })).toEqual({ result: sent });
});
