/*
 * Checks how statuses are chosen, how publishing requests are matched to accounts and how a
 * directory is put together when answers are missing. The clock is held at one moment so that
 * expiry can be compared exactly. The directory tests replace the bridge's request function, and
 * the later steps of the last test build on the answers changed by the earlier ones.
 */
import { bridge } from '../../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MatrixAccount, MatrixPublishRequest } from '../../../shared/matrix.ts';
import { loadAccountDirectory, matrixAccountEntry } from './accountDirectory.ts';
import { buildReferenceAccountPrompt, isUsableAccount } from './opsAccounts.ts';

// Months count from 0, so this is 20 May 2026, 08:00 UTC. Only Date is faked; timers and promises
// run as usual.
beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2026, 4, 20, 8), toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

const account = { authId: '42', username: '灯与桌', quotaStatus: 1 };
const entry = (part: Partial<MatrixAccount>) =>
  matrixAccountEntry({ ...account, ...part }, 2, { reviews: [] });

// The third row has three days left, within the seven that count as soon. The fourth expires at
// this very moment, which already counts as expired and outranks its missing quota. The last has a
// date that cannot be parsed, which outranks both.
test.each([
  ['已连接', { expiresAt: '2027-05-20 08:00:00' }, true],
  ['已连接', {}, true],
  ['即将到期', { expiresAt: '2026-05-23 08:00:00' }, true],
  ['已失效', { expiresAt: '2026-05-20 08:00:00', quotaStatus: 0 }, false],
  ['已停用', { expiresAt: '2027-05-20 08:00:00', quotaStatus: 0 }, false],
  ['已停用', { subAccountId: '7' }, false],
  ['待核验', { expiresAt: '明年', quotaStatus: 0 }, false],
])('a matrix account is %s with %j', (status, part, isUsable) => {
  const row = entry(part);
  expect([row.status, isUsableAccount(row)]).toEqual([status, isUsable]);
  expect(buildReferenceAccountPrompt(row) !== '').toBe(isUsable);
});

test('an account that expires while it is chosen is no longer named', () => {
  const row = entry({ expiresAt: '2026-05-20 09:00:00' });
  expect(buildReferenceAccountPrompt(row)).toMatch(
    /^【当前会话参考账号】\{"app":"matrix","platform":"TikTok 流量","authId":"42","authType":2,"username":"灯与桌"\}。账号字段/,
  );
  // The row still says 即将到期, but the prompt compares its stored expiry with the clock, so it
  // empties at 09:00 without a new read.
  vi.setSystemTime(Date.UTC(2026, 4, 20, 9));
  expect(buildReferenceAccountPrompt(row)).toBe('');
});

test('publishing requests belong to an account whatever an agent has put into them', () => {
  const payloads = [
    { tasks: [null, 'text', { authId: 42, authType: 2 }] },
    { tasks: [{ authId: '42' }] },
    { authId: '42', authType: 2 },
    null,
  ];
  const reviews = payloads.map((payload, index) => ({ id: `${index}`, payload }));
  const listed = (type: 1 | 2) =>
    matrixAccountEntry(account, type, {
      reviews: reviews as unknown as MatrixPublishRequest[],
    }).matrix!.reviews.map(({ id }) => id);
  // Ids are positions in the payload list. Request 0 matches type 2 although its number 42 meets
  // the text '42'; request 1 names no type and counts as type 1; request 2 has no task list and is
  // itself the entry; null belongs to nobody.
  expect([listed(1), listed(2)]).toEqual([['1'], ['0', '2']]);
});

const space = { username: 'lin', teamId: null, key: '["lin",null]', name: '个人空间' };

test('what is paused or cannot be confirmed is not for the agent; an area that fails is named', async () => {
  const answers: Record<string, unknown> = {
    status: { configured: true, account: 'wx0123456789' },
    scanStatus: { accounts: [] },
    wecomStatus: { configured: true, account: 'ww1', name: '助手', state: 'expired' },
    officeStatus: { kdocs: { state: 'connected' }, feishu: { state: 'error' } },
    connectorPreferences: { paused: ['wechat-publisher'] },
  };
  // An operation without an entry in the answers fails, so deleting an entry is enough to make one
  // read fail.
  bridge.orvaneWorkbenchRequest = async (_area, operation) =>
    operation in answers ? { result: answers[operation] } : { error: '连接失败' };
  const load = async () => {
    const { accounts, errors } = await loadAccountDirectory(space);
    return { errors, accounts: accounts.map(({ name, status }) => `${name} ${status}`) };
  };
  expect(await load()).toEqual({
    errors: ['矩阵运营'],
    accounts: [
      'wx•••6789 已停用',
      '助手 已失效',
      '飞书 待核验',
      '腾讯文档 待核验',
      '金山文档（个人） 已连接',
      'WPS 365（企业） 待核验',
    ],
  });
  // Without the preferences a connected row can't be confirmed, while 助手 keeps its own reason for
  // being unusable.
  delete answers['connectorPreferences'];
  expect(await load()).toMatchObject({
    errors: ['矩阵运营', '启用状态'],
    accounts: expect.arrayContaining([
      'wx•••6789 待核验',
      '助手 已失效',
      '金山文档（个人） 待核验',
    ]),
  });
  const { read } = await loadAccountDirectory(space);
  bridge.orvaneWorkbenchRequest = async () => ({ error: '连接失败' });
  const errors = ['微信渠道', '矩阵运营', '办公连接器', '启用状态'];
  expect(await load()).toEqual({ errors, accounts: [] });
  // With the earlier rows passed in, a total failure still returns them; the call before it had
  // none to fall back on.
  expect(await loadAccountDirectory(space, read)).toMatchObject({ errors, read });
});
