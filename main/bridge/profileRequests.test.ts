/*
 * Puts account requests to `accountHandlers` and checks the answers: binding WeChat by a code,
 * verifying a phone number, setting a first password, and asking at the start whether there is a
 * session. Each test begins signed in as `demo`. Some then sign in as another user, or use
 * `answerNext` or `cloud.disturbNext` to settle how one cloud path will answer, which must happen
 * before the request that meets it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerNext, chatCaller, cloud, signInAs } from './testing/coreWithCloud.ts';

const { accountHandlers } = await import('./accountHandlers.ts');
const { announcePageReset } = await import('../app/chatWindowRegistry.ts');
const { hasSessionFile } = await import('../cloud/accountSession.ts');

const BIND_START = '/orvane/account/wechat/bind-start';
const expired = { result: { status: 'expired' } };
const currentPassword = 'orvane-demo';

const ask = (operation: string, data = {}, username = 'demo', windowId = 1) =>
  accountHandlers.orvaneProfile(chatCaller(windowId), username, operation, data);

beforeEach(async () => {
  await signInAs('demo');
});
// One test moves the clock three minutes ahead; without this, later tests would run at that time.
afterEach(() => void vi.useRealTimers());

test.each<[string, object, number]>([
  ['无效二维码', { success: true, data: { qrUrl: '', ticket: 'a'.repeat(42), expiresIn: 9 } }, 200],
  ['账号或微信已绑定，请重新打开个人资料核对。', {}, 409],
  ['微信绑定未完成，请刷新二维码。', { data: {} }, 200],
])('a binding that cannot start says "%s" and is over', async (error, answer, status) => {
  answerNext(BIND_START, answer, status);
  // The array is evaluated in order, so the poll follows the failed start and shows that no code
  // was kept.
  expect([await ask('bind-start'), await ask('bind-poll')]).toEqual([{ error }, expired]);
});

test.each<[string, () => unknown]>([
  ['it is cancelled', () => ask('bind-cancel')],
  ['its page is loaded anew', () => announcePageReset(1)],
  ['somebody signs in', () => signInAs('demo')],
  ['three minutes pass', () => vi.setSystemTime(Date.now() + 180_000)],
])('a code is no longer followed once %s', async (_case, act) => {
  await ask('bind-start');
  // This must be pending first, or the later `expired` would not prove that `act` ended the code.
  expect(await ask('bind-poll')).toMatchObject({ result: { status: 'pending' } });
  await act();
  expect(await ask('bind-poll')).toEqual(expired);
});

test('a code belongs to its window and its user, and binds nothing unscanned', async () => {
  const { result } = await ask('bind-start');
  // The exact list of keys makes the test fail if anything more, such as the cloud's `ticket`,
  // reaches the page.
  expect(Object.keys(result as object)).toEqual(['image', 'expiresAt']);
  expect(await ask('bind-poll', {}, 'demo', 2)).toEqual(expired);
  expect(await ask('bind-poll', {}, 'demo-editor')).toEqual(expired);
  // The session may be renewed after this refusal, so the code must outlast it.
  answerNext('/orvane/account/wechat/bind-poll', {}, 401);
  expect(await ask('bind-poll')).toEqual({ error: '会话已过期，请重新登录。' });
  expect(await ask('bind-confirm')).toMatchObject({ result: { status: 'pending' } });
  expect(await ask('welcome')).toEqual({ error: '请先绑定微信。' });
});

test('a phone number is verified by its code, and no longer once another is entered', async () => {
  await signInAs('demo-editor');
  // `data` is spread last, so a call can replace the number and still send the current password.
  const phone = (action: string, data: object) =>
    ask(`phone/${action}`, { phone: '13800138000', currentPassword, ...data }, 'demo-editor');
  await phone('send', {});
  expect((await phone('verify', { code: '1' })).error).toContain('验证码不正确');
  expect((await phone('verify', { code: '123456' })).result).toMatchObject({ phoneVerified: true });
  expect((await phone('save', { phone: '13900139000' })).result).toMatchObject({
    phone: '13900139000',
    phoneVerified: false,
  });
});

test('an account made by a scan sets its first password without one, and signs in anew', async () => {
  cloud.state.createAccount('wx_demo', 'nobody knows it', { wechat: 'demo-wechat' });
  const setPassword = () => ask('password', { password: '第一个密码！' }, 'wx_demo');
  await signInAs('wx_demo');
  // The session file is looked for after the password is set: its absence shows that the user was
  // signed out.
  expect([await setPassword(), hasSessionFile()]).toEqual([{ result: { reauth: true } }, false]);
  await signInAs('wx_demo');
  expect(await setPassword()).toEqual({ error: '当前密码不正确。' });
});

test('a service that accepts and never answers does not keep the application from opening', async () => {
  // A promise that never settles keeps this request hanging, so the handler must answer without
  // it.
  cloud.disturbNext('/api/user/self', { meanwhile: () => new Promise(() => undefined) });
  const begun = performance.now();
  expect(await accountHandlers.orvaneHasSession()).toBe(true);
  expect(performance.now() - begun).toBeLessThan(5_000);
});
