/*
 * Tests the workbench handlers against a local test cloud: request routing, account changes,
 * connector preferences, planned uploads and drafts handed to a chat. The imported test setup
 * mocks Electron and sets the service origins, which is why the modules under test are loaded by
 * `await import` below. Each test starts with a fresh sign-in as `demo`. Faults are planted with
 * `answerNext` or `disturbNext` and meet the next request for their target, so planting must come
 * before the call.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type MatrixUploadPart, serviceUnreachableMessage } from '../../shared/account.ts';
import { connectorIds } from '../../shared/connectorCatalog.ts';
import { expectMode } from '../../tests/expectMode.ts';
import type { JsonObject } from '../../shared/jsonObject.ts';
import { answerNext, chatCaller, cloud, folder, signInAs } from './testing/coreWithCloud.ts';

const { workbenchHandlers: handlers, workbenchMessages } = await import('./workbenchHandlers.ts');
const { isWorkbenchOperation } = await import('../cloud/workbench/areas.ts');
const { localRoutes } = await import('../cloud/workbench/localRoutes.ts');
const { readProfile } = await import('../cloud/owner.ts');
const { secureStorePath, writeSecureStore } = await import('../cloud/secureStore.ts');
const { markWindowReady } = await import('../app/windowDeliveries.ts');
const { announcePageReset } = await import('../app/chatWindowRegistry.ts');

const caller = chatCaller();
const owner = cloud.state.findAccount('demo')!.storageId;
const ACCOUNT_CHANGED = '账号已变化，请重新打开工作台。';
const NO_CONNECTION = '连接失败，请刷新后检查操作结果。';

// Signing in again also writes the session file anew, which one test below deletes, and brings the
// account back to `demo` after tests that switch it.
beforeEach(() => signInAs('demo'));
// Undoes both the faked `setTimeout` and the shifted clock that single cases use, so neither leaks
// into the next test.
afterEach(() => void vi.useRealTimers());

async function request(route: string, payload: object = {}, username = 'demo') {
  // `workbench/mobile-link` becomes area `workbench` and operation `mobile-link`.
  const [area = '', operation = ''] = route.split('/');
  return handlers.orvaneWorkbenchRequest(caller, area, operation, payload, username);
}

const phoneChat = (more: object) => ({
  owner,
  spaceId: null,
  action: 'models',
  params: {},
  ...more,
});

// `constructor/name` guards against a lookup that finds inherited object members, and the empty
// array against taking any object as a payload. These calls reject, whereas the refusals further
// down come back as an `error` value.
test.each<[string, object]>([
  ['commerce/summary', {}],
  ['constructor/name', {}],
  ['library/format', {}],
  ['library/list', []],
])('%s with %j is no request', async (route, payload) => {
  await expect(request(route, payload)).rejects.toThrow('工作台请求无效');
});

test('a window may ask for whatever the core answers itself', () => {
  const all = localRoutes.flatMap(({ area, operations = [] }) =>
    operations.map((operation) => ({ area, operation })),
  );
  // Comparing the leftovers with an empty list, not counting them, makes a failure name the routes
  // that are not let through.
  expect(all.filter((call) => !isWorkbenchOperation(call.area, call.operation))).toEqual([]);
});

test.each<[string, object, object]>([
  ['cloud/list', {}, { result: { items: [] } }],
  ['workbench/run', {}, { error: '演示服务未提供此操作。' }],
  [
    'cloud/quote',
    { attachments: [] },
    { error: expect.stringContaining('云端托管仅接受文字需求') },
  ],
  ['cloud/submit', { brief: '读 C:\\报告' }, { error: expect.stringContaining('涉及本机文件。') }],
  ['enterprise/import', { text: 'a'.repeat(200_000) }, { error: '提交内容过长，请分段处理。' }],
  [
    'library/createOffice',
    { name: 'a'.repeat(241), body: '' },
    { error: '请检查文档名称和内容。' },
  ],
  ['library/createOffice', { name: 'a.doc', body: '' }, { error: '不支持此文档类型。' }],
  ['media/catalog', {}, { error: '当前渠道未开通该生成能力。' }],
  ['publishing/scanBegin', {}, { error: '扫码渠道无效。' }],
  ['publishing/connectorPreferences', {}, { error: '请先登录 Orvane 并打开应用市场。' }],
  ['workbench/mobile-link', { op: 'claim' }, { result: {} }],
  ['workbench/phone-chat', phoneChat({}), { result: expect.objectContaining({ spaceId: null }) }],
  ['workbench/phone-chat', phoneChat({ spaceId: 't' }), { error: ACCOUNT_CHANGED, status: 403 }],
  [
    'workbench/phone-chat',
    phoneChat({ action: 'run' }),
    { error: '手机会话操作无效。', status: 400 },
  ],
  [
    'workbench/phone-chat',
    phoneChat({ action: 'quote', params: { role: 'director', mobileChat: { turns: [] } } }),
    { error: '请选择已有手机会话并发送一条消息。', status: 400 },
  ],
])('%s, case %#', async (route, payload, answer) => {
  expect(await request(route, payload)).toEqual(answer);
});

// `<html>` stands for an answer that is not JSON. For `run` the text must warn that the task may
// still be going on, and for `phone-chat` the status becomes 0 instead of the 502 received. The
// last row succeeds by its status, but names space `t` while the request asked for null, so it is
// refused.
test.each<[string, unknown, number, object]>([
  ['models', '<html>', 502, { error: NO_CONNECTION }],
  ['run', '<html>', 502, { error: expect.stringContaining('任务可能仍在执行') }],
  ['phone-chat', '<html>', 502, { error: NO_CONNECTION, status: 0 }],
  ['phone-chat', { message: '太频繁' }, 429, { error: '太频繁', status: 429 }],
  [
    'phone-chat',
    { success: true, data: { spaceId: 't' } },
    200,
    { error: ACCOUNT_CHANGED, status: 403 },
  ],
])('%s meets the answer %j', async (operation, body, status, answer) => {
  answerNext('/orvane/workbench', body, status);
  expect(await request(`workbench/${operation}`, phoneChat({}))).toEqual(answer);
});

test('a channel that cannot be reached says so in words for the user', async () => {
  cloud.disturbNext('/api/user/self', { loseAnswer: true });
  expect(await request('publishing/scanStatus', { platform: 'wechat' })).toEqual({
    error: serviceUnreachableMessage,
  });
});

test('a request serves only the account that it names and that it began with', async () => {
  expect(await request('cloud/list', {}, 'demo-editor')).toEqual({ error: ACCOUNT_CHANGED });
  // The switch happens while the request is under way: it began as `demo`, and its answer arrives
  // under `demo-editor`.
  cloud.disturbNext('/orvane/cloud', { beforeAnswer: () => signInAs('demo-editor') });
  expect(await request('cloud/list')).toEqual({ error: ACCOUNT_CHANGED, status: 403 });
  // The missing session is reported even though the account in use is still not the one named, so
  // the user is told to sign in and not that the account changed.
  rmSync(join(folder, 'orvane-session.bin'));
  expect(await request('cloud/list')).toEqual({ error: '请重新登录 Orvane。', status: 401 });
});

test('what is only passed on does not wait for the profile again, what works here does', async () => {
  await readProfile();
  // The lost answer stays planted until something asks for the profile. The two passed-on requests
  // succeed, so they did not ask; `scanStatus` then runs into it, which proves that it does.
  cloud.disturbNext('/api/user/self', { loseAnswer: true });
  expect(await request('library/list')).toEqual({ result: expect.anything() });
  expect(await request('cloud/matrix', { op: 'summary' })).toEqual({ result: expect.anything() });
  expect(await request('publishing/scanStatus', { platform: 'wechat' })).toHaveProperty('error');
});

test('paused connectors are kept sealed and apart for each account', async () => {
  const toggle = (id: string, enabled: unknown) =>
    request('publishing/connectorToggle', { id, enabled });
  const paused = (username = 'demo') => request('publishing/connectorPreferences', {}, username);
  const path = secureStorePath(owner, '-connector-preferences');
  // Preferences need a profile that was read before; without one the request is refused, as in the
  // table above.
  await readProfile();
  // `gone` is no known connector and has to disappear from the list without being toggled.
  await writeSecureStore(path, ['gone', 'sorvel']);
  // Run at once, so a toggle that overwrote another's result would lose an entry. From `gone,
  // sorvel` the list ends as `wps, feishu` after `sorvel` is switched on, with `wps` in it once
  // despite two requests.
  await Promise.all([toggle('wps', false), toggle('feishu', false), toggle('wps', false)]);
  expect(await toggle('sorvel', true)).toEqual({ result: { paused: ['wps', 'feishu'] } });
  expect(await toggle('toString', true)).toEqual({ error: '连接器开关参数有误。' });
  expectMode(path, 0o600);
  expect(readFileSync(path).includes('feishu')).toBe(false);

  writeFileSync(path, 'of another computer');
  // A store that cannot be read counts as everything paused, so no connector is switched on by a
  // damaged file. Switching `wps` on then leaves all the others paused.
  expect(await paused()).toEqual({ result: { paused: connectorIds } });
  const others = connectorIds.filter((id) => id !== 'wps');
  expect(await toggle('wps', true)).toEqual({ result: { paused: others } });
  expect(await paused()).toEqual({ result: { paused: others } });
  await signInAs('demo-editor');
  await readProfile();
  expect(await paused('demo-editor')).toEqual({ result: { paused: [] } });
});

describe('planned uploads', () => {
  const REFUSED = { error: '上传分片无效或已过期，请重新上传。' };
  let space: object;
  // Runs after the outer sign-in, so the scope belongs to the account of the current test.
  beforeEach(async () => {
    const { scope } = (await request('cloud/matrix', { op: 'summary' })).result as JsonObject;
    space = { scope };
  });
  const provider = (operation: string, payload: object) =>
    request('cloud/matrix', { op: 'provider', ...space, operation, payload });
  const plan = async (fileSize: number) =>
    (await provider('upload_start', { fileSize })).result as { parts: MatrixUploadPart[] };
  // By default the bytes match the planned length and come from the window that planned them; the
  // tests vary one of these at a time.
  const upload = (part: MatrixUploadPart, from = caller, size = part.contentLength) =>
    handlers.orvaneMatrixPart(from, part, new Uint8Array(size));

  test('each part arrives once, and only as it was planned', async () => {
    const started = await plan(10 * 1024 * 1024 + 5);
    const [first, last] = started.parts as [MatrixUploadPart, MatrixUploadPart];
    // The entries are awaited in order, so each meets the state left by those before. The wrong
    // window, the wrong size and the wrong number are refused without using up `last`, which is
    // accepted later. `first` counts once, its repeat is refused, and finishing works only when
    // both parts are in.
    expect([
      await upload(last, chatCaller(2)),
      await upload(last, caller, 4),
      await upload({ ...last, partNumber: 1 }),
      await upload(first),
      await upload(first),
      await provider('upload_finish', started),
      await upload(last),
      await provider('upload_finish', started),
    ]).toEqual([
      REFUSED,
      REFUSED,
      REFUSED,
      {},
      REFUSED,
      { error: '还有分片未上传。' },
      {},
      { result: {} },
    ]);
  });

  // Each event falls between the plan and the upload. Signing in again voids the plan even for the
  // same account, and 600,000 ms are enough to expire it. A 403 from the storage gets its own
  // message, not the one for an invalid part.
  test.each<[string, () => unknown, object]>([
    ['another sign-in', () => signInAs('demo'), REFUSED],
    ['ten minutes', () => vi.setSystemTime(Date.now() + 600_000), REFUSED],
    [
      'a refusal',
      () => answerNext('/uploads', '', 403),
      { error: expect.stringMatching(/^分片上传未成功/) },
    ],
  ])('a part meets %s', async (_name, happen, answer) => {
    const { parts } = await plan(5);
    await happen();
    expect(await upload(parts[0]!)).toEqual(answer);
  });

  const at = (host: string) => ({ uploadUrl: `https://${host}/key?part=1` });
  // Hosts are matched strictly: a trailing `.example.org`, a load balancer's name or an added port
  // is not storage. An address without the query, an extra `Cookie` header, a declared length of 6
  // for 5 bytes, part number 51 and a past expiry are refused as well, while a length given as the
  // text `5` passes.
  test.each<[object, boolean, object?]>([
    [at('b.s3.cn-north-1.amazonaws.com.cn'), true],
    [at('s3-us-west-2.amazonaws.com'), true],
    [{ contentLength: '5' }, true],
    [at('s3.amazonaws.com.example.org'), false],
    [at('s3-1.us-east-1.elb.amazonaws.com'), false],
    [at('s3.amazonaws.com:8443'), false],
    [{ uploadUrl: 'https://s3.amazonaws.com/key' }, false],
    [{ headers: { 'Content-Length': '5', Cookie: 'a' } }, false],
    [{ headers: { 'Content-Length': '6' } }, false],
    [{ partNumber: 51 }, false],
    [{}, false, { expiresAt: '2020-01-01T00:00:00Z' }],
  ])('a plan with a part of %j is taken: %s', async (change, isTaken, more) => {
    const sound = {
      method: 'PUT',
      partNumber: 1,
      contentLength: 5,
      headers: { 'Content-Length': '5' },
    };
    // `change` is spread last and replaces whole fields, so a row with `headers` has to give the
    // complete set.
    const parts = [{ ...at('s3.amazonaws.com'), ...sound, ...change }];
    const data = { parts, expiresAt: '2999-01-01T00:00:00Z', ...more };
    answerNext('/orvane/cloud', { success: true, data });
    // A refused plan reads to the user like an unusable answer from the service.
    expect(await provider('upload_start', {})).toEqual(
      isTaken ? { result: data } : { error: NO_CONNECTION },
    );
  });
});

describe('a draft', () => {
  const NOT_READY = '请等待聊天窗口准备好后再试';
  const receipt = workbenchMessages.orvaneDraftReceipt;

  // Starts a draft in window 7 and returns once the page has been sent it, while the outcome is
  // still open. `outcome` is wrapped in an object because an async function that returned it bare
  // would wait for it, and the receipt could then never be given.
  async function handOver() {
    const sent = Promise.withResolvers<string>();
    const chat = chatCaller(7, (_event, _text, { draftId }) => sent.resolve(draftId));
    markWindowReady(7);
    // A rejection becomes its text and success stays undefined, so a failure that no one awaits
    // yet is not reported as unhandled.
    const outcome = handlers.orvaneWorkbenchDraft(chat, 'demo', '写周报').catch(String);
    return { chat, outcome, id: await sent.promise };
  }

  test('needs a text and a window that listens, and waits for its own receipt', async () => {
    // Window 1 was never marked ready, yet the blank text is what gets reported: the text is
    // checked first.
    await expect(handlers.orvaneWorkbenchDraft(caller, 'demo', ' ')).rejects.toThrow(
      '任务内容无效',
    );
    await expect(handlers.orvaneWorkbenchDraft(caller, 'demo', 'a')).rejects.toThrow(NOT_READY);
    const { chat, outcome, id } = await handOver();
    // A wrong id, a wrong window and a value that is not a boolean must all leave the draft
    // waiting. Had one of them settled it, the outcome would not be the success expected at the
    // end.
    receipt(chat, 'another', false);
    receipt(caller, id, false);
    receipt(chat, id, 0 as never);
    // While the first draft awaits its receipt, the same window takes no second one.
    await expect(handlers.orvaneWorkbenchDraft(chat, 'demo', 'a')).rejects.toThrow(NOT_READY);
    receipt(chat, id, true);
    expect(await outcome).toBeUndefined();
  });

  test.each<[string, (id: string) => unknown]>([
    ['a refusal', (id) => receipt(chatCaller(7), id, false)],
    ['another sign-in', () => signInAs('demo')],
    ['a reload', () => announcePageReset(7)],
    ['half a minute', () => vi.advanceTimersByTime(30_000)],
  ])('fails with %s', async (_name, happen) => {
    // Faked before the draft starts, so that its time limit runs on the fake timer. Only
    // `setTimeout` is replaced; the other timing functions stay real.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const { outcome, id } = await handOver();
    await happen(id);
    // The outcome is the error turned into text, with its name in front, hence a search for part
    // of it.
    expect(await outcome).toContain('新对话未能确认接收任务');
  });
});
