/*
 * Runs the account directory, the scan authorisation and the WeCom connection against a stubbed
 * bridge and a fake clock. A test puts replies in `answers`, opens one of the three, moves the
 * time forward and then looks at its stores or at `asked`, the log of what was sent. Both
 * variables are emptied before each test. Each test closes what it opened, since a directory left
 * open would still hear the account event.
 */
import { bridge } from '../../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { createChannelDirectory } from './channelDirectory.ts';
import { notifyChannelAccountsChanged } from './connectors.ts';
import { createScanAuthorization } from './scan/scanAuthorization.ts';
import { createChannelConnection } from './weCom/channelConnection.ts';

type Answers = Record<string, unknown>;

let answers: Answers;
let asked: string[];
// A reply stored for operation and platform together wins over one for the operation alone, so
// `scanStatus wechat` can answer while `scanStatus wecom` fails. An operation without an entry
// gets an error reply.
bridge.orvaneWorkbenchRequest = async (_area, operation, data) => {
  const { platform, account } = data as { platform?: string; account?: string };
  asked.push([operation, account].filter(Boolean).join(' '));
  const result = answers[`${operation} ${platform}`] ?? answers[operation];
  return result === undefined ? { error: `${operation} failed` } : { result };
};
const request = createWorkbenchRequester('lin');

beforeEach(() => {
  [answers, asked] = [{}, []];
  // The clock starts at 10,000,000 ms, which is 10,000 in the seconds that `verified` and
  // `expires` use.
  vi.useFakeTimers({ now: 10_000_000 });
});
afterEach(() => vi.useRealTimers());
const settle = () => vi.advanceTimersByTimeAsync(0);

test('accounts that were not asked for 15 minutes are, three at a time and each once', async () => {
  // With a limit of 900 seconds, 9,101 is 899 seconds old and still fresh, while 9,100 is exactly
  // 900 and due. That leaves `wx1` to `wx4`, of which one load takes three.
  const accounts = [9_101, 9_100, 9_000, 8_000, 7_000].map((verified, index) => ({
    account: `wx${index}`,
    verified,
  }));
  answers = { 'scanStatus wechat': { accounts }, scanVerify: {} };
  const directory = createChannelDirectory(request);
  const close = directory.open();
  await settle();
  const verified = () => asked.filter((operation) => operation.startsWith('scanVerify'));
  const first = ['scanVerify wx1', 'scanVerify wx2', 'scanVerify wx3'];
  expect(verified()).toEqual(first);
  expect(directory.state.get()).toMatchObject({ loading: false, incomplete: true });
  // The replies still carry the old `verified` times, so only the directory's own record of when
  // it asked keeps the first three from being asked again.
  notifyChannelAccountsChanged();
  await settle();
  expect(verified()).toEqual([...first, 'scanVerify wx4']);
  directory.reload();
  await settle();
  expect(verified()).toHaveLength(4);
  close();
});

test('an account stays while its source does not answer, and goes once the source no longer has it', async () => {
  const [wx, ww] = [{ account: 'wx1' }, { account: 'ww1' }];
  const none = { accounts: [] };
  answers = { 'scanStatus wechat': { accounts: [wx] }, 'scanStatus wecom': { accounts: [ww] } };
  const directory = createChannelDirectory(request);
  const close = directory.open();
  const known = () => directory.state.get().accounts.map(({ account }) => account);
  await settle();
  expect(known()).toEqual(['wx1', 'ww1']);
  // From here `scanStatus wecom` fails. The empty list removes `wx1` at the next timed reload,
  // while the failure keeps `ww1`.
  answers = { 'scanStatus wechat': none };
  await vi.advanceTimersByTimeAsync(90_000);
  expect(known()).toEqual(['ww1']);
  answers = { 'scanStatus wecom': none };
  await vi.advanceTimersByTimeAsync(90_000);
  expect(known()).toEqual([]);
  close();
});

test('a scan is complete once the cloud names another authorisation, and ends with its page or its time', async () => {
  const known = { available: true, configured: true, account: 'wx1', updated: 1 };
  // All three scans share this end, 12 seconds after the clock's start. The first uses 7 and the
  // second 3.5, so the third has 1.5 left and runs out within its 7.
  answers = { scanStatus: known, scanBegin: { expires: 10_012 } };
  const scan = createScanAuthorization(request, 'wechat', '');
  const close = scan.open();
  const notice = () => scan.actions.notice.get()?.text;
  await settle();
  await scan.begin();
  await vi.advanceTimersByTimeAsync(3_500);
  expect(scan.pending.get()).toBeDefined();
  answers['scanStatus'] = { ...known, updated: 2 };
  await vi.advanceTimersByTimeAsync(3_500);
  expect([scan.pending.get(), notice()]).toEqual([undefined, '扫码授权已连接。']);

  await scan.begin();
  answers['scanStatus'] = { ...known, updated: 2, isGivenUp: true };
  await vi.advanceTimersByTimeAsync(3_500);
  expect([scan.pending.get(), notice()]).toEqual([undefined, '已取消本次扫码。']);

  delete answers['scanStatus'];
  await scan.begin();
  await vi.advanceTimersByTimeAsync(7_000);
  expect([scan.pending.get(), notice()]).toEqual([undefined, '扫码已过期，请重新发起。']);
  close();
  asked = [];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toEqual([]);
});

test('a connection that is gone when it is verified is no success, and its form is back', async () => {
  const account = 'ww1';
  answers = { wecomStatus: { configured: true, name: '助手', state: 'connected', account } };
  const state = createChannelConnection(request);
  const { change, connection, actions } = state;
  const close = state.open();
  await settle();
  // The verification does reply here, but says that nothing is configured: a reply alone must not
  // count as success.
  answers = { wecomStatus: { configured: false }, wecomVerify: { configured: false } };
  await change('wecomVerify');
  expect(asked).toContain('wecomVerify ww1');
  expect(actions.notice.get()).toEqual({ text: '授权验证未完成。', isError: true });
  expect(connection.get()).toEqual({ configured: false });

  // Refused credentials are marked in the core, so the form must learn of it.
  answers = { wecomStatus: { configured: true, state: 'expired' } };
  // `wecomVerify` has no reply this time and fails, so the expired state has to come from reading
  // `wecomStatus` again.
  await change('wecomVerify');
  await settle();
  expect(connection.get()?.state).toBe('expired');
  close();
});
