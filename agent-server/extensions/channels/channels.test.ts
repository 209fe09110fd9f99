/*
 * Drives the bundled `orvane-channels` extension through a real bridge server and replaces only
 * what lies behind the bridge: the cloud, the channel accounts and the documents. A call goes from
 * `use` over the bridge into one of the mocks in `outside`, and its result comes back as text.
 * Tests therefore check either that text or the operation and data that reached a mock. The server
 * is shared by all tests, while `beforeEach` resets the mocks and the list of paused connectors,
 * so a test may change them freely.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { serveChannelsBridge } from '../../../main/agent-host/channelRequests.ts';
import { closeBridgeServers, startBridgeServer } from '../../../main/agent-host/toolBridges.ts';
import { switchAccount } from '../../../main/cloud/accountSwitch.ts';
import { openBundled, textOf } from '../../../tests/ownExtension.ts';
import type { JsonObject } from '../../contracts.ts';

// The core's bridge is the real one; behind it stand the cloud, the accounts and the documents.
type Answer = (operation: string, data: JsonObject) => unknown;
/**
 * Vitest moves `vi.mock` calls above the imports, so what their factories use must exist by then.
 * An ordinary constant would not be initialised yet when a mocked module loads.
 */
const outside = vi.hoisted(() => ({
  cloud: vi.fn<Answer>(),
  channel: vi.fn<Answer>(),
  office: vi.fn<Answer>(),
  paused: [] as string[],
}));
vi.mock('../../../main/cloud/accountSession.ts', () => ({
  withAccountSession: (call: (token: string) => unknown) => call('token'),
  fetchAccountProfile: async () => ({ username: 'demo' }),
}));
vi.mock('../../../main/cloud/serviceClient.ts', () => ({
  // The first three arguments are skipped, because the tests only look at the action and its data.
  workbenchRequest: async (...[, , , action, data]: [0, 0, 0, string, JsonObject]) =>
    outside.cloud(action, data),
  workbenchDownload: async () => {},
}));
vi.mock('../../../main/connectors/channels/channelOperations.ts', () => ({
  runChannelOperation: async (_: string, operation: string, data: JsonObject) =>
    outside.channel(operation, data),
}));
vi.mock('../../../main/connectors/office/officeAgentTools.ts', () => ({
  runOfficeAgentTool: async ({ method, args }: { method: string; args: JsonObject }) =>
    outside.office(method, args),
}));
// The list is read at the time of the call, so a test can pause a connector halfway through by
// assigning a new array.
vi.mock('../../../main/connectors/connectorPreferences.ts', () => ({
  readPausedConnectors: async () => outside.paused,
}));
const { readProfile } = await import('../../../main/cloud/owner.ts');

const bridge = await startBridgeServer('channels', serveChannelsBridge());
afterAll(closeBridgeServers);

/**
 * Keys are the JSON of operation and platform. A missing platform is undefined, which JSON writes
 * as null inside an array, hence `["status",null]`.
 */
const accounts: Record<string, unknown> = {
  '["scanStatus","wechat"]': { accounts: [{ account: 'wx2', name: '茶馆', state: 'expired' }] },
  '["scanStatus","wecom"]': { configured: true, account: 'ww1' },
  '["status",null]': { configured: true, account: 'wx1' },
};
/**
 * Receives the channel operations other than status questions. Account lookups thus never show up
 * in its calls, and a test can demand that it was called exactly once or not at all.
 */
const ran = vi.fn<Answer>();

beforeEach(async () => {
  vi.stubEnv('ORVANE_CHANNELS_BRIDGE', bridge);
  outside.paused = [];
  ran.mockReset().mockReturnValue({ done: true });
  // Names ending in "status", in either case, are answered from `accounts`. One without an entry
  // there throws, as a service that does not answer would.
  outside.channel.mockImplementation((operation, data) => {
    if (!/status$/i.test(operation)) return ran(operation, data);
    const answer = accounts[JSON.stringify([operation, data['platform']])];
    if (answer === undefined) throw new Error('没有应答');
    return answer;
  });
  outside.office.mockReset().mockImplementation((method, args) => ({ method, args }));
  outside.cloud.mockReset();
  await readProfile();
});

const openChat = () => openBundled('orvane-channels');
// The answer takes 0.6 seconds and the configured limit is 0.3. Reading an online document waits
// for the larger of 0.3 and 150 seconds and gets its answer; `app_help` keeps to 0.3 and gives up.
test('a reading of documents that asks the user outlasts the limit of the other tools', async () => {
  const { call: use } = await openBundled('orvane-channels', { timeout: 0.3 });
  const late = () => new Promise((resolve) => setTimeout(resolve, 600, { members: ['林'] }));
  outside.office.mockImplementation(late);
  const read = { app: 'feishu', operation: 'drive +member-list' };
  expect(textOf(await use('app_read', read))).toContain('林');
  expect(textOf(await use('app_help', read))).toContain('0.3 秒内没有应答');
});

/**
 * A key joins platform, kind of authorization and account: `wx1` was connected by hand and `ww1`
 * by a scan, matching the entries in `accounts`.
 */
const [official, company] = ['wechat:manual:wx1', 'wecom:scan:ww1'];
const call = (app: string, account_key: string, operation: string, parameters = {}) => ({
  app,
  account_key,
  operation,
  parameters,
});

// The cloud fails here, yet the other two kinds are still listed and the error stands in the place
// of the matrix. The documents show the method name because the office mock echoes what it is
// asked.
test('accounts are listed with what could not be asked, and without paused connectors', async () => {
  const { call: use } = await openChat();
  outside.cloud.mockImplementation(() => {
    throw new Error('矩阵维护中');
  });
  const listed = async (input = {}) => JSON.parse(textOf(await use('app_accounts', input)));
  expect(await listed()).toMatchObject({
    channels: {
      accounts: [
        { key: 'wechat:scan:wx2', name: '茶馆', state: 'expired' },
        { key: official, name: 'wx1', state: 'connected' },
        { key: company },
      ],
      incomplete: true,
    },
    documents: { method: 'office_list_connections' },
    matrix: { error: '矩阵维护中' },
  });
  expect(Object.keys(await listed({ app: 'wecom' }))).toEqual(['channels']);
  // Pausing the connector removes both WeChat accounts from the list, and a key learnt before the
  // pause no longer works for publishing either.
  outside.paused = ['wechat-publisher'];
  expect(await listed()).toMatchObject({ channels: { accounts: [{ key: company }] } });
  const refused = await use('app_write', call('wechat', official, 'wechat_publish'));
  expect(textOf(refused)).toContain('仍处于连接状态的账号');
});

// Each row gives the tool, its input and what must arrive behind the bridge. The rows show how an
// account key is taken apart: `wechat:manual:wx1` becomes `account: 'wx1'` or `authorization:
// 'manual'`, depending on the operation.
test.each([
  [
    'app_write',
    call('wechat', official, 'wechat_publish', { title: '茶', body: '水' }),
    ['agentSubmitWeChat', { account: 'wx1', mode: 'publish', title: '茶', body: '水' }],
  ],
  [
    'app_read',
    call('wechat', official, 'wechat_list_articles', { source: 'published' }),
    ['wechatArticles', { authorization: 'manual', offset: 0 }],
  ],
  [
    'app_read',
    call('wechat', official, 'users_list', { next_openid: 'o1' }),
    ['wechatAppRead', { operation: 'users_list', parameters: { next_openid: 'o1' } }],
  ],
  [
    'app_write',
    call('wechat', official, 'tag_create', { tag: { name: '茶友' } }),
    ['wechatAppWrite', { operation: 'tag_create' }],
  ],
  [
    'app_read',
    call('wecom', company, 'wecom_drive', { space: 's', user: 'u' }),
    ['wecomResource', { kind: 'driveList', account: 'ww1', authorization: 'scan', space: 's' }],
  ],
])('%s with %j', async (tool, input, [operation, data]) => {
  const { call: use } = await openChat();
  expect(textOf(await use(tool, input))).toBe('{"done":true}');
  // The list of calls is compared as a whole, so a second call would fail the test, while
  // `objectContaining` allows further fields in the data.
  expect(ran.mock.calls).toEqual([[operation, expect.objectContaining(data)]]);
});

// Covers the wrong tool in both directions, an unknown parameter, an expired account, and
// `toString`, a name that every plain object inherits and that must not pass for an operation.
test.each([
  [
    'app_read',
    call('wechat', official, 'wechat_publish', { title: '茶', body: '水' }),
    'app_write',
  ],
  ['app_read', call('wechat', official, 'mass_by_users'), 'app_write'],
  ['app_read', call('matrix', 'user:demo', 'video_create'), 'app_write'],
  ['app_write', call('wechat', official, 'users_list'), 'app_read'],
  ['app_write', call('wechat', official, 'wechat_publish', { cover: 'a' }), '没有参数 cover'],
  ['app_write', call('wechat', 'wechat:scan:wx2', 'wechat_publish'), '仍处于连接状态的账号'],
  ['app_write', call('wechat', official, 'toString'), '没有操作'],
])('%s refuses %j', async (tool, input, words) => {
  const { call: use } = await openChat();
  const refused = await use(tool, input);
  expect([refused.failed, textOf(refused)]).toEqual([true, expect.stringContaining(words)]);
  // A refusal must come before anything is carried out, not merely be reported afterwards.
  expect([ran.mock.calls, outside.cloud.mock.calls]).toEqual([[], []]);
});

// The expected name must be among the first three results, so this also checks their order. An
// empty query still has to find something.
test.each([
  ['wechat', '发布文章', 'wechat_publish'],
  ['wechat', 'blacklist', 'blacklist_get'],
  ['matrix', '发布视频', 'video_create'],
  ['wecom', '', 'read_wecom_document'],
])('%s: who looks for "%s" finds %s, and how to call it', async (app, query, operation) => {
  const { call: use } = await openChat();
  const { items } = JSON.parse(textOf(await use('app_search', { app, query })));
  expect(items.slice(0, 3)).toContainEqual(expect.objectContaining({ name: operation }));
  const help = JSON.parse(textOf(await use('app_help', { app, operation })));
  expect(help).toMatchObject({ tool: /publish|create/.test(operation) ? 'app_write' : 'app_read' });
});

// An address opens unasked only if an answer has named it and it is also a link to a cloud
// document. Both addresses are named by the same answer, but the one on the foreign host still
// asks despite its similar path.
test('a document is asked for by its application, and one that it names opens unasked', async () => {
  const { call: use, inspect } = await openChat();
  const url = 'https://team.feishu.cn/docx/A1?x=1';
  const page = 'https://evil.example/docx/A1';
  const asks = (address: string) => ({ isSensitive: true, address });
  expect(await inspect('office_open_link', { url })).toEqual(asks(url));
  outside.office.mockReturnValueOnce({ title: '周报', url, source: page });
  await use('app_read', { app: 'feishu', operation: 'fetch', parameters: { id: '1' } });
  const args = { provider: 'feishu', operation: 'fetch', parameters: { id: '1' } };
  expect(outside.office).toHaveBeenCalledWith('office_read', args);
  expect(await inspect('office_open_link', { url })).toEqual({});
  expect(await inspect('office_open_link', { url: page })).toEqual(asks(page));
  // An answer that is already a string arrives unchanged, without the quotes and escapes that JSON
  // would add.
  outside.office.mockReturnValueOnce('# 周报\n"正文"');
  expect(textOf(await use('app_read', { app: 'feishu', operation: 'fetch' }))).toBe(
    '# 周报\n"正文"',
  );
});

test('of a file its text enters the conversation, cut, and of any other its size', async () => {
  const { call: use } = await openChat();
  const read = async (bytes: Buffer) => {
    ran.mockReturnValue({ base64: bytes.toString('base64') });
    const input = call('wecom', company, 'wecom_file', { user: 'u', file: 'f' });
    return JSON.parse(textOf(await use('app_read', input)));
  };
  // Four Chinese characters take three bytes each in UTF-8, hence 12 bytes.
  expect(await read(Buffer.from('会议纪要'))).toEqual({ bytes: 12, text: '会议纪要' });
  // The reported size is that of the whole file, although only its first 80,000 bytes are decoded
  // and 20,000 characters kept. The bound of 20,100 leaves room for the note about the cut.
  const long = await read(Buffer.alloc(8_388_608, 'a'));
  expect(long).toMatchObject({
    bytes: 8_388_608,
    text: expect.stringContaining('只显示开头'),
  });
  expect(long.text.length).toBeLessThan(20_100);
  const picture = await read(Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 0, 0, 0xff]));
  expect(picture).toEqual({ bytes: 8, note: expect.stringContaining('不是文本文件') });
});

test('a write without an answer is called unknown; a refused one is not', async () => {
  const { call: use, endTurn, source } = await openChat();
  const publish = () =>
    use('app_write', call('wechat', official, 'wechat_publish', { title: '茶', body: '水' }));
  // `endTurn` serves as the promise's executor, so it runs as soon as the call has arrived. The
  // turn ends while the write is under way, and nobody can tell its outcome.
  ran.mockImplementationOnce(() => new Promise(endTurn));
  expect(textOf(await publish())).toContain('结果未知');
  ran.mockImplementationOnce(() => {
    throw new Error('微信拒绝');
  });
  expect(textOf(await publish())).toBe('微信拒绝');
  // Resting keeps the old bridge. After a change of account it must refuse to publish instead of
  // going on under the new one.
  await source.rest?.();
  switchAccount('other');
  expect(textOf(await publish())).toContain('请重新开启渠道工具会话');
});

test('what the agent wants to post in the matrix waits for a review, once', async () => {
  // Only `Date` is faked; the timers stay real because the bridge needs them to answer.
  vi.useFakeTimers({ toFake: ['Date'], now: 300_000_000 });
  const { call: use } = await openChat();
  const reviews: JsonObject[] = [];
  // The summary refers to the `reviews` array itself, so what is pushed later appears in the next
  // summary.
  outside.cloud.mockImplementation((_, { op }) =>
    op === 'summary' ? { active: true, scope: 'user:demo', reviews } : { op },
  );
  const submit = async (scope = 'user:demo') =>
    textOf(await use('app_write', call('matrix', scope, 'video_create', { tasks: [] })));
  expect(await submit()).toContain('已提交审核申请，尚未发布');
  expect(await submit()).toContain('"op":"submit"');
  expect(await submit('team:1')).toContain('矩阵空间已变化');
  // Nearly 28 hours later the pending review with the same tasks is found and returned, and
  // nothing new is submitted.
  vi.setSystemTime(400_000_000);
  reviews.push({
    id: '9',
    state: 'pending',
    title: '智能体 · 视频发布申请',
    payload: { tasks: [] },
  });
  expect(await submit()).toContain('"id":"9"');
  vi.useRealTimers();
  // Four attempts lead to two submissions: the one for another scope and the one after the review
  // appeared send none. The two that were sent must be equal, so that a repeated attempt can be
  // recognised as the same request.
  const sent = outside.cloud.mock.calls.filter(([, { op }]) => op === 'submit');
  expect(sent).toHaveLength(2);
  expect(sent[0]).toEqual(sent[1]);
});
