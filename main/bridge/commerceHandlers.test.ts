/*
 * Runs the commerce handlers against a cloud server that the test starts itself, with electron
 * mocked and 'demo' signed in. The tests share that account and the server's state, so their order
 * matters: the first expects that nobody has checked in yet, and the last ones switch the account.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { startCloud } from '../../standins/cloud/server.ts';
import { AccountChangedError, switchAccount } from '../cloud/accountSwitch.ts';

const NOW_S = 1_800_000_000;
const folder = mkdtempSync(join(tmpdir(), 'orvane-commerce-'));
const cloud = await startCloud({ now: () => NOW_S * 1_000 });
afterAll(async () => {
  await cloud.stop();
  rmSync(folder, { recursive: true });
});

// Vitest moves this call above the imports, so `folder` may be named only inside functions that
// run later.
vi.mock('electron', () => ({
  app: { isPackaged: false, getPath: () => folder },
  BrowserWindow: { getAllWindows: () => [] },
  safeStorage: {
    setUsePlainTextEncryption: () => undefined,
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text),
    decryptString: String,
  },
}));
// Set before the two imports below, so that a module which reads it while loading finds it.
vi.stubEnv('ORVANE_SERVICE_ORIGIN', cloud.origin);
const { saveSession } = await import('../cloud/accountSession.ts');
const { commerceHandlers: handlers } = await import('./commerceHandlers.ts');

/**
 * The handlers under test do not look at their caller, so an empty object will do.
 */
const caller = {} as never;
const demo = cloud.state.findAccount('demo')!;
await saveSession({ accessToken: cloud.state.login(demo, 'a'.repeat(64)).accessToken });

const usageLogs = (start: number, end: number, ids?: string[]) =>
  handlers.orvaneGetUsageLogs(caller, start, end, ids);
/**
 * Gives 32 hexadecimal digits: 7 becomes 31 zeros and a 7, and 250 ends in 'fa'.
 */
const idOf = (place: number) => place.toString(16).padStart(32, '0');

test('the check-in credits once, within the bounds that were told', async () => {
  const [before, rewards] = [demo.quota, await handlers.orvaneGetRewards()];
  expect(rewards).toMatchObject({
    checkedInToday: false,
    checkinMinPoints: 5,
    checkinMaxPoints: 20,
  });
  // The answer is lost after the server has credited the points. The first call therefore fails,
  // the second is told that today's check-in is done, and the quota has risen only once.
  cloud.disturbNext('/api/user/checkin', { loseAnswer: true });
  await expect(handlers.orvaneCheckIn()).rejects.toThrow();
  await expect(handlers.orvaneCheckIn()).rejects.toThrow('今天已经签到过了。');
  // 5,000 units of quota make one point, so the rise must lie between 25,000 and 100,000 units.
  expect((demo.quota - before) / 5_000).toSatisfy((points: number) => points >= 5 && points <= 20);
  expect(await handlers.orvaneGetRewards()).toMatchObject({ checkedInToday: true });
});

test('a service without check-in and registration is asked for neither', async () => {
  cloud.disturbNext('/api/status', { answer: { status: 200, text: '{"data":{}}' } });
  expect(await handlers.orvaneGetRewards()).toMatchObject({
    checkinEnabled: false,
    checkinMaxPoints: 0,
    referralCode: null,
  });
});

test("the usage of the application's key is read page by page, or by request ids", async () => {
  // Place 0 is charged to another key, so 250 of the 251 records belong to the application.
  for (let place = 0; place <= 250; place++) {
    const token_name = place === 0 ? 'Other' : 'Orvane Desktop';
    cloud.state.charge(demo, { token_name, model_name: 'm', quota: 50, request_id: idOf(place) });
  }
  expect(await usageLogs(NOW_S - 604_800, NOW_S)).toHaveLength(250);
  expect(await usageLogs(0, 0)).toEqual([]);
  // Request ids find a record although the time range is 0 to 0. Place 0 is left out again, and 50
  // units of quota are shown as 0.01 points.
  expect(await usageLogs(0, 0, [idOf(0), idOf(7)])).toEqual([
    { id: expect.any(Number), requestId: idOf(7), createdAt: NOW_S, modelName: 'm', points: 0.01 },
  ]);
});

// A week is 604,800 seconds: the test above asks for exactly that, and here it is one second more.
test.each<[string, number, number, string[]?]>([
  ['more than a week', 0, 604_801],
  ['an end before the start', 2, 1],
  ['no number', 0, NaN],
  ['no ids', 0, 0, []],
  ['51 ids', 0, 0, Array.from({ length: 51 }, (_, place) => idOf(place))],
  ['two ids in one', 0, 0, [`${idOf(1)},${idOf(2)}`]],
])('a usage query with %s is refused', async (_case, start, end, ids) => {
  await expect(usageLogs(start, end, ids)).rejects.toThrow('无效的积分记录查询');
});

test('a window reaches only the listed operations, and only as the signed-in account', async () => {
  // An operation outside the list throws, while a username that differs from the signed-in one
  // comes back as an answer with an error.
  await expect(handlers.orvaneCommerce(caller, 'demo', 'order/pay', {})).rejects.toThrow(
    '请求无效',
  );
  expect(await handlers.orvaneCommerce(caller, 'demo-editor', 'summary', {})).toEqual({
    error: '账号与登录不一致。',
  });
});

test('no answer for the former account arrives after a switch', async () => {
  // Switches the account after the request has reached the server and before its answer leaves.
  const beforeAnswer = async () => switchAccount('other');
  cloud.disturbNext({ area: 'commerce', action: 'summary' }, { beforeAnswer });
  expect(await handlers.orvaneCommerce(caller, 'demo', 'summary', {})).not.toHaveProperty('result');
  cloud.disturbNext('/api/user/aff', { beforeAnswer });
  await expect(handlers.orvaneGetRewards()).rejects.toThrow(AccountChangedError);
  cloud.disturbNext('/api/log/self', { beforeAnswer });
  await expect(usageLogs(0, 0)).rejects.toThrow(AccountChangedError);
});
