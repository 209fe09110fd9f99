import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { settingsOf, startDouble } from '../../../standins/services/services.ts';
import { createWeChat } from '../../../standins/services/weChat.ts';
import { createWeCom, createWeComFiles } from '../../../standins/services/weCom.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';

const weChat = await startDouble(createWeChat());
const weCom = await startDouble(createWeCom());
const weComFiles = await startDouble(createWeComFiles());
const doubles = [weChat, weCom, weComFiles];
afterAll(() => Promise.all(doubles.map(({ stop }) => stop())));
for (const [name, value] of Object.entries(settingsOf(doubles))) vi.stubEnv(name, value);

const box = { isAgreed: true, asked: [] as { message: string; detail: string }[] };
vi.doMock('../../bridge/messageBoxes.ts', () => ({
  withMessageBoxWindow: (_window: unknown, work: () => unknown) => work(),
  showRendererMessageBox: async (asked: (typeof box.asked)[number]) => {
    box.asked.push(asked);
    return { response: box.isAgreed ? 1 : 0 };
  },
}));
const { chatCaller, cloud, folder, signInAs } =
  await import('../../bridge/testing/coreWithCloud.ts');
/** Plays the administrator who presses the button of the official page. */
const openChannelScanWindow = vi.fn(async (_parent: unknown, address: string) => {
  const page = await (await fetch(address, { headers: { Referer: cloud.origin } })).text();
  const [, button = ''] = /class="button" href="([^"]+)"/.exec(page) ?? [];
  await fetch(button.replaceAll('&amp;', '&'));
});
vi.doMock('../channelScanWindow.ts', () => ({ openChannelScanWindow }));
const { workbenchHandlers } = await import('../../bridge/workbenchHandlers.ts');
const { readProfile } = await import('../../cloud/owner.ts');
const { runChannelOperation } = await import('./channelOperations.ts');

const { appId, secret } = weChat.double;
const company = {
  corpId: weCom.double.corpId,
  agentId: weCom.double.agentId,
  secret: weCom.double.secret,
};

async function signIn(username: string) {
  await signInAs(username);
  await readProfile();
}
beforeEach(async () => {
  box.isAgreed = true;
  box.asked = [];
  await signIn('demo');
});

const ask = (operation: string, data: JsonObject = {}, username = 'demo') =>
  workbenchHandlers.orvaneWorkbenchRequest(chatCaller(), 'publishing', operation, data, username);

/** The agent asks like this; it may do more than the page. */
async function askAsAgent(operation: string, data: JsonObject): Promise<any> {
  const { workbenchRequest } = await import('../../cloud/serviceClient.ts');
  const account = cloud.state.findAccount('demo')!;
  const { accessToken } = cloud.state.login(account, 'a'.repeat(64));
  const relay = (action: string, more: JsonObject) =>
    workbenchRequest(accessToken, 'demo', 'channel-auth', action, more);
  return runChannelOperation(account.storageId, operation, data, undefined, relay);
}
const read = (operation: string, parameters: JsonObject = {}, account: JsonObject = {}) =>
  askAsAgent('wechatAppRead', { operation, parameters, ...account });
const write = (operation: string, parameters: JsonObject = {}, account: JsonObject = {}) =>
  askAsAgent('wechatAppWrite', { operation, parameters, ...account });

async function connectWeChat() {
  expect(await ask('connect', { appId, secret })).toEqual({
    result: { configured: true, verified: true },
  });
}

async function scan(platform: string): Promise<JsonObject> {
  expect(await ask('scanBegin', { platform })).toEqual({ result: { expires: expect.any(Number) } });
  const { result } = await ask('scanStatus', { platform });
  return { account: (result as JsonObject)['account'], authorization: 'scan' };
}

const refuse = (path: string, errcode: unknown, errmsg = '') =>
  weChat.disturbNext(path, { answer: { body: { errcode, errmsg } } });

test('an official account is connected once WeChat lets this address in, for one user', async () => {
  refuse(
    '/cgi-bin/stable_token',
    40164,
    'invalid ip 203.0.113.7 ipv6 ::ffff:203.0.113.7, not in whitelist',
  );
  expect(await ask('connect', { appId, secret })).toEqual({
    error: '请将本机出口 IP 203.0.113.7 添加到公众号的 API IP 白名单，再重新验证。',
  });
  expect(await ask('status')).toEqual({ result: { configured: false } });
  await connectWeChat();
  expect(await ask('status')).toEqual({
    result: { configured: true, account: appId, state: 'connected', verified: expect.any(Number) },
  });

  await signIn('demo-editor');
  expect(await ask('status', {}, 'demo-editor')).toEqual({ result: { configured: false } });
  await signIn('demo');
  expect(await ask('disconnect', { account: 'wx0' })).toHaveProperty('error');
  expect(await ask('disconnect', { account: appId })).toEqual({ result: { configured: false } });
  expect(await ask('status')).toEqual({ result: { configured: false } });
});

test('a picture or a sound of the library comes as a file, which is no fault of the network', async () => {
  await connectWeChat();
  const body = Buffer.from('\xff\xd8\xff\xe0 picture', 'latin1');
  weChat.disturbNext('/cgi-bin/material/get_material', { answer: { body } });
  await expect(read('material_get', { media_id: 'm1' })).rejects.toThrow('微信返回的是文件本身');
});

test.each([
  [45009, 'connected', '微信接口返回错误码 45009。请检查公众号权限和 IP 白名单。'],
  ['40125', 'expired', '公众号授权已失效，请更新 AppSecret。'],
])(
  'a verification that ends with the code %j leaves the account %s',
  async (code, state, error) => {
    await connectWeChat();
    refuse('/cgi-bin/stable_token', code);
    expect(await ask('wechatVerify', { account: appId })).toEqual({ error });
    expect(await ask('status')).toMatchObject({ result: { state } });
    expect(await ask('wechatVerify', { account: appId })).toEqual({ result: { verified: true } });
    expect(await ask('status')).toMatchObject({ result: { state: 'connected' } });
  },
);

test('reads run beside each other, writes alone, and what needs no slot at any time', async () => {
  const held = Promise.withResolvers<never>();
  const start = (owner: string, operation: string) =>
    runChannelOperation(owner, operation, { authorization: 'scan' }, undefined, () => held.promise);
  const BUSY = '当前账号已有一个渠道操作进行中。';
  const six = Array.from({ length: 6 }, () => start('lin', 'wechatAppRead'));
  await expect(start('lin', 'wechatAppRead')).rejects.toThrow(BUSY);
  await expect(start('lin', 'wechatAppWrite')).rejects.toThrow(BUSY);
  await expect(start('lin', 'toString')).rejects.toThrow(BUSY);
  expect(await runChannelOperation('lin', 'status', {})).toEqual({ configured: false });
  const other = start('wang', 'wechatAppWrite');
  await expect(start('wang', 'wechatAppRead')).rejects.toThrow(BUSY);
  held.reject(new Error('断开'));
  expect(await Promise.allSettled([...six, other])).toHaveLength(7);
  await expect(start('lin', 'toString')).rejects.toThrow('未知的渠道操作。');
  await expect(runChannelOperation('lin', 'connect', {})).rejects.toThrow('请输入公众号 AppID。');
});

test('the official page closes once the scan has connected an account, or has expired; the status tells that the user closed it', async () => {
  let status: JsonObject = { configured: true, account: 'wx1', updated: 1 };
  let expires = Date.now() / 1_000 + 600;
  const relay = async (operation: string) =>
    operation === 'scanBegin'
      ? { url: `${cloud.origin}/cgi-bin/componentloginpage`, expires }
      : status;
  let isOpen = true;
  const close = vi.fn(() => (isOpen = false));
  const run = (operation: string, data: JsonObject = {}) =>
    runChannelOperation(
      'lin',
      operation,
      { platform: 'wechat', ...data },
      undefined,
      relay,
      async () => {
        isOpen = true;
        return { destroy: close, isDestroyed: () => !isOpen };
      },
    );
  await run('scanBegin');
  isOpen = false;
  expect(await run('scanStatus')).toEqual({ ...status, isGivenUp: true });
  await run('scanBegin');
  expect(await run('scanStatus')).toEqual(status);
  status = { configured: true, account: 'wx2', updated: 2 };
  await run('scanStatus', { account: 'wx2' });
  expect(close).not.toHaveBeenCalled();
  await run('scanStatus');
  await run('scanStatus');
  expect(close).toHaveBeenCalledOnce();
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  expires = Date.now() / 1_000 - 3_600;
  await run('scanBegin');
  vi.advanceTimersByTime(60_000);
  expect(close, 'with a fast clock').toHaveBeenCalledOnce();
  expires = Date.now() / 1_000 + 60;
  await run('scanBegin');
  vi.advanceTimersByTime(59_000);
  expect(close).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(1_000);
  expect(close).toHaveBeenCalledTimes(2);
});

test.each<[string, JsonObject, string]>([
  ['scanBegin', { platform: 'wechat' }, '扫码渠道无效。'],
  ['archiveStatus', {}, '企业微信存档服务暂不可用。'],
  ['wecomResource', { authorization: 'scan' }, '企业微信扫码授权暂不可用。'],
  ['wechatAppRead', { authorization: 'scan', operation: 'tags_list' }, '扫码授权暂不可用。'],
  ['openPortal', { channel: 'toString' }, '渠道无效。'],
])('without the cloud, %s with %j is refused', async (operation, data, text) => {
  await expect(runChannelOperation('lin', operation, data)).rejects.toThrow(text);
});

test.each([
  undefined,
  'https://example.com/cgi-bin/componentloginpage',
  `${cloud.origin}/cgi-bin/other`,
  `${cloud.origin.replace('//', '//user@')}/cgi-bin/componentloginpage`,
  `${cloud.origin}/3rdapp/install`,
])('a scan that would open %s opens nothing', async (url) => {
  const open = vi.fn();
  const scanned = runChannelOperation(
    'lin',
    'scanBegin',
    { platform: 'wechat' },
    undefined,
    async () => ({ url }),
    open,
  );
  await expect(scanned).rejects.toThrow('扫码授权页面地址无效。');
  expect(open).not.toHaveBeenCalled();
});

const pngStart = Buffer.from('89504e470d0a1a0a', 'hex');
const picture = Buffer.concat([pngStart, Buffer.alloc(1024 * 1024)]);

test('the agent works with an account that was authorised by scan', async () => {
  const account = await scan('wechat');
  const path = join(folder, 'cover.png');
  writeFileSync(path, picture);
  expect(await write('material_image', { local_file: path }, account)).toMatchObject({
    media_id: expect.stringContaining('picture'),
  });
  const sent = await write(
    'mass_by_users',
    { touser: ['a', 'b'], msgtype: 'text', text: { content: '你好' } },
    account,
  );
  expect(BigInt(sent.msg_id)).toBeGreaterThan(BigInt(Number.MAX_SAFE_INTEGER));
  expect(await read('mass_status', { msg_id: sent.msg_id }, account)).toMatchObject({
    msg_status: 'SEND_SUCCESS',
  });
  const name = `公众号“示例科技服务号”（${String(account['account'])}）`;
  expect(box.asked.map(({ detail }) => detail.split('\n').slice(0, 2))).toEqual([
    [name, '{'],
    [name, '群发人数 2'],
  ]);
  await expect(read('draft_count', {}, { ...account, account: appId })).rejects.toThrow(
    '公众号扫码账号已变化，请重新选择。',
  );
  await expect(write('draft_delete', { media_id: 'gone' }, account)).rejects.toMatchObject({
    name: 'WeChatApiError',
    code: 40007,
  });
});

test.each(['authorised by scan', 'connected by hand'])(
  'an account that was %s publishes whether its ids come as text or as numbers',
  async (kind) => {
    const isScanned = kind === 'authorised by scan';
    const account = isScanned ? await scan('wechat') : { account: appId, authorization: 'manual' };
    if (!isScanned) await connectWeChat();
    for (const title of ['甲', '乙']) {
      const article = { ...account, mode: 'publish', title, body: '正文' };
      const { id } = await askAsAgent('agentSubmitWeChat', article);
      expect(id).toMatch(/^\d+$/);
      for (const publish_id of [id, Number(id)]) {
        const status = await read('publication_status', { publish_id }, account);
        expect(status).toMatchObject({ publish_status: 0 });
      }
    }
  },
);

test('each kind of operation reaches WeChat in its own form, a long id with all its digits', async () => {
  await connectWeChat();
  weChat.requests.length = 0;
  const path = join(folder, 'photo.jpg');
  writeFileSync(path, Buffer.from('ffd8ff00', 'hex'));
  await read('user_get', { openid: 'o1' });
  await read('menu_match', { user_id: 'o1' });
  await write('service_delete', { kf_account: 'a@b' });
  await write('service_avatar', { kf_account: 'a@b', local_file: path });
  const group = {
    filter: { is_to_all: false, tag_id: 2 },
    msgtype: 'text',
    text: { content: '好' },
  };
  const sent = await write('mass_by_tag', group);
  expect(sent.msg_id).toMatch(/^900719925474\d{4}$/);
  expect(box.asked.at(-1)!.detail).toContain('标签“老客户”，45 位粉丝');
  const seen = weChat.requests
    .filter((request) => request.path !== '/cgi-bin/stable_token')
    .map(({ method, path: asked, query }) => {
      query.delete('access_token');
      return `${method} ${asked}?${query}`;
    });
  expect(seen).toEqual([
    'GET /cgi-bin/user/info?openid=o1',
    'POST /cgi-bin/menu/trymatch?',
    'GET /customservice/kfaccount/del?kf_account=a%40b',
    'POST /customservice/kfaccount/uploadheadimg?kf_account=a%40b',
    'GET /cgi-bin/tags/get?',
    'POST /cgi-bin/message/mass/sendall?',
  ]);
});

test('followers come by the hundred, and other long answers in parts', async () => {
  await connectWeChat();
  const pages = [];
  for (const offset of [0, 100, 200])
    pages.push(await read('users_list', { result_offset: offset }));
  expect(
    pages.map(({ data, nextResultOffset, next_openid: next }) => [
      data.openid.length,
      nextResultOffset,
      Boolean(next),
    ]),
  ).toEqual([
    [100, 100, false],
    [100, 200, false],
    [50, null, true],
  ]);
  let text = '';
  for (let offset: number | null = 0; offset !== null;) {
    const page: any = await read('autoreply', { result_offset: offset });
    text += page.part;
    offset = page.nextResultOffset;
  }
  expect(JSON.parse(text).keyword_autoreply_info.list).toHaveLength(60);
  expect(await read('draft_count', { result_offset: 1 })).toHaveProperty('part');
});

const ids = (count: number) => ({
  openid_list: Array.from({ length: count }, (_, index) => `o${index}`),
});
const LIMIT = '超过微信单次操作数量限制。';
const tagged = { filter: { is_to_all: false, tag_id: 2 } };
test.each<[typeof read, string, JsonObject, string]>([
  [write, 'tags_list', {}, '公众号操作读写类型不符。'],
  [read, 'menu_delete', {}, '公众号操作读写类型不符。'],
  [read, 'toString', {}, '未知公众号操作。'],
  [read, 'tags_list', { result_offset: -1 }, '无效结果偏移量。'],
  [read, 'tags_list', { access_token: 'a' }, '包含未声明的公众号参数。'],
  [read, 'user_get', { openid: ' ' }, '请核对参数 openid'],
  [read, 'tag_users', { tagid: 1.5 }, '请核对参数 tagid'],
  [write, 'tag_create', { tag: [] }, '请核对参数 tag'],
  [write, 'draft_add', { articles: [] }, '请核对参数 articles'],
  [
    read,
    'user_growth',
    { begin_date: '2026-02-30', end_date: '2026-03-01' },
    '请提供正确的日期范围',
  ],
  [
    read,
    'user_growth',
    { begin_date: '2026-03-02', end_date: '2026-03-01' },
    '请提供正确的日期范围',
  ],
  [write, 'service_send', { touser: 'o', msgtype: 'text' }, '请提供与 msgtype 同名的消息对象。'],
  [write, 'mass_by_tag', { ...tagged, msgtype: 'filter' }, '请提供与 msgtype 同名的消息对象。'],
  [
    write,
    'mass_by_tag',
    { filter: { is_to_all: true, tag_id: 2 }, msgtype: 'text', text: {} },
    '按标签群发须指定',
  ],
  [write, 'blacklist_add', ids(21), LIMIT],
  [write, 'tag_assign', { tagid: 1, ...ids(51) }, LIMIT],
  [read, 'material_list', { type: 'image', offset: 0, count: 21 }, LIMIT],
  [
    write,
    'service_avatar',
    { kf_account: 'a', local_file: join(folder, 'cover.png') },
    '客服头像仅支持 JPG',
  ],
  [write, 'material_image', { local_file: 'cover.png' }, '请提供本机图片绝对路径。'],
])('%o %s is refused before anything is sent, case %#', async (run, name, parameters, text) => {
  await connectWeChat();
  writeFileSync(join(folder, 'cover.png'), picture);
  weChat.requests.length = 0;
  await expect(run(name, parameters)).rejects.toThrow(text);
  expect(weChat.requests).toEqual([]);
});

test('a mass send that is declined is not sent, and one without an answer may not be repeated', async () => {
  await connectWeChat();
  weChat.requests.length = 0;
  const message = { touser: ['a'], msgtype: 'text', text: { content: '你好' } };
  box.isAgreed = false;
  await expect(write('mass_by_users', message)).rejects.toThrow('操作已取消或确认已过期。');
  expect(weChat.requests).toEqual([]);
  box.isAgreed = true;
  weChat.disturbNext('/cgi-bin/message/mass/send', { connection: 'unanswered' });
  await expect(write('mass_by_users', message)).rejects.toThrow('微信提交结果待核实');
});

test('a company reads its drive, a document and a sheet', async () => {
  expect(await ask('wecomConnect', { ...company, agentId: '0123' })).toHaveProperty('error');
  expect(await ask('wecomConnect', company)).toMatchObject({ result: { configured: true } });
  const account = company.corpId;
  const resource = async (data: JsonObject) =>
    (await ask('wecomResource', { account, user: 'lin', space: 'demo-space', ...data })) as any;

  const { result: drive } = await resource({ kind: 'driveList' });
  expect(drive.file_list.item.map((file: JsonObject) => file['file_name'])).toContain('门店周报');
  const folderPage = { kind: 'driveList', folder: 'demo-reports', start: 50 };
  expect((await resource(folderPage)).result).toMatchObject({ has_more: false });
  expect((await resource({ kind: 'docRead', doc: 'demo-doc' })).result.title).toBe('售后处理流程');
  const sheet = await resource({ kind: 'sheetRead', doc: 'demo-sheet', sheet: 'orders' });
  expect(sheet.result.records).toHaveLength(50);
  for (const file of ['demo-visit', 'demo-stores']) {
    const { result } = await resource({ kind: 'driveDownload', file });
    expect(Buffer.from(result.base64, 'base64').toString()).toMatch(/客户拜访要点|门店/);
  }

  expect(await resource({ kind: 'driveDownload', file: 'demo-film' })).toEqual({
    error: '只支持预览和导入 8 MiB 以内的微盘文件。',
  });
  expect(await resource({ kind: 'driveList', start: 10_000_001 })).toHaveProperty('error');
  expect(await resource({ kind: 'docRead', doc: '../etc' })).toHaveProperty('error');

  await signIn('demo-editor');
  expect(await ask('wecomStatus', {}, 'demo-editor')).toEqual({ result: { configured: false } });
});

test('a company that was authorised by scan is read through the cloud, until it is removed', async () => {
  const { result: before } = await ask('scanStatus', { platform: 'wecom' });
  expect(before).toMatchObject({ available: true, configured: false, accounts: [] });
  const account = await scan('wecom');
  const resource = (data: JsonObject) => ask('wecomResource', { ...account, user: 'lin', ...data });
  expect(await resource({ kind: 'docRead', doc: 'demo-doc' })).toMatchObject({
    result: { title: '售后处理流程' },
  });
  expect(await resource({ kind: 'driveDownload', file: 'demo-film' })).toHaveProperty('error');
  const named = { platform: 'wecom', account: account['account'] };
  const updated = async () =>
    ((await ask('scanStatus', { platform: 'wecom' })).result as JsonObject)['updated'];
  const first = await updated();
  expect(await ask('scanVerify', named)).toEqual({ result: {} });
  expect(await updated()).toBe(first);
  expect(await ask('scanDisconnect', named)).toEqual({ result: {} });
  expect(await resource({ kind: 'docRead', doc: 'demo-doc' })).toHaveProperty('error');
});

test.each([
  { download_url: 'https://example.com/file?id=demo-visit' },
  { download_url: 'https://a@ddnode.weixin.qq.com/file?id=demo-visit' },
  { cookie_value: 'a; b=c' },
])('a download with %j is not begun', async (change) => {
  await ask('wecomConnect', company);
  weComFiles.requests.length = 0;
  const download = {
    download_url: 'https://ddnode.weixin.qq.com/file?id=demo-visit',
    cookie_name: 'authkey',
    cookie_value: 'a',
  };
  weCom.disturbNext('/cgi-bin/wedrive/file_download', {
    answer: { body: { errcode: 0, ...download, ...change } },
  });
  const data = { account: company.corpId, kind: 'driveDownload', user: 'lin', file: 'demo-visit' };
  expect(await ask('wecomResource', data)).toEqual({ error: '企业微信返回的微盘下载地址无效。' });
  expect(weComFiles.requests).toEqual([]);
});

test('a WeCom app whose credentials lapse is marked, until they work again', async () => {
  const state = async () => ((await ask('wecomStatus')).result as JsonObject)['state'];
  await ask('wecomConnect', company);
  for (const [errcode, expected] of [
    [45009, 'connected'],
    [40013, 'expired'],
  ]) {
    weCom.disturbNext('/cgi-bin/gettoken', { answer: { body: { errcode } } });
    expect(await ask('wecomVerify')).toHaveProperty('error');
    expect(await state()).toBe(expected);
  }
  expect(await ask('wecomVerify')).toMatchObject({ result: { verified: true } });
  expect(await state()).toBe('connected');
  expect(await ask('wecomDisconnect', { account: company.corpId })).toEqual({
    result: { configured: false },
  });
  expect(await ask('wecomDisconnect', { account: company.corpId })).toHaveProperty('error');
});

test('an archive is connected, read in batches and searched from the newest message back', async () => {
  const archive = async (operation: string, data: JsonObject = {}) =>
    (await ask(operation, data)).result as any;
  const privateKey = '-----BEGIN PRIVATE KEY-----\nAAAA\n-----END PRIVATE KEY-----';
  const given = { corp: company.corpId, version: '2', secret: 'archive-secret', privateKey };
  expect(await archive('archiveStatus')).toMatchObject({ available: true, configured: false });
  expect(await archive('archiveConnect', given)).toMatchObject({ configured: true, versions: [2] });
  expect(await archive('archiveSync')).toEqual({ saved: 25, hasMore: true });
  const first = await archive('archiveList', { query: '', offset: 0 });
  const second = await archive('archiveList', { query: '', offset: first.nextOffset });
  expect([first.items.length, second.items.length, second.nextOffset]).toEqual([20, 5, null]);
  expect(first.items[0].ts).toBeGreaterThan(second.items[0].ts);
  expect((await archive('archiveList', { query: '恒温壶', offset: 0 })).items).toHaveLength(1);
});

afterAll(() => rmSync(join(folder, 'cover.png'), { force: true }));
