/*
 * Checks the path from messages to a shown sum: collecting request ids, adding up their records,
 * wording the result, and following it through batches, retries and restarts. The lookup on the
 * bridge is replaced in each test that follows points, and fake timers run the pauses at once.
 */
import { setMaxListeners } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bridge } from '../../../tests/window.ts';
import { assistant, step, withMetadata } from '../../../tests/messages.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { describePoints } from '../messages/taskTurn.ts';
import { followPoints, type SettledPoints } from './settlement.ts';
import { collectUsageReceipts, reconcilePoints } from './usageReceipts.ts';

const idOf = (place: number) => place.toString(16).padStart(32, '0');
const [first, second] = [idOf(1), idOf(2)];
const record = (requestId: string, points: number) => ({
  id: 1,
  requestId,
  createdAt: 0,
  modelName: 'm',
  points,
});
/**
 * Without an id the usage is still there but has no requestId, which is what makes the receipts
 * incomplete.
 */
const billed = (requestId?: string) =>
  withMetadata(assistant('a'), { usage: { isCompaction: false, ...(requestId && { requestId }) } });
const image = (more: object) => step('orvane-image__generate_image', {}, more);

// Each followed turn listens for 'online' on the window, and 120 at once would set off Node's
// warning about leaking listeners; 0 lifts the limit.
setMaxListeners(0, window);
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// A repeated id counts once and a failed image adds nothing, but a successful image without an id
// makes the result incomplete.
test.each([
  [[billed(first), billed(first), ...image({ isError: true })], [first], false],
  [[billed(first), ...step('orvane-sorvel__sorvel_generate_image')], [first], false],
  [[billed(first), ...step('paint__generate_image')], [first], false],
  [
    [billed(first), ...image({ structuredContent: { orvane_request_id: second } })],
    [first, second],
    false,
  ],
  [[billed(first), billed()], [first], true],
  [image({ structuredContent: null }), [], true],
])('receipts, case %#', (messages, ids, incomplete) => {
  expect(collectUsageReceipts(messages)).toEqual({ ids, incomplete, delegated: false });
});

// The negative record is skipped because its id was not asked for. Equal duplicates count once;
// differing ones, NaN or a missing record give null.
test.each([
  [[record(first, 0.1), record(second, 0.2), record(idOf(3), -1)], 0.3],
  [[record(first, 0.1), record(first, 0.1), record(second, 0)], 0.1],
  [[record(first, 0.1), record(first, 0.2), record(second, 0)], null],
  [[record(first, 0.1), record(second, NaN)], null],
  [[record(first, 0.1)], null],
])('records, case %#', (records, points) => {
  expect(reconcilePoints([first, second], records)).toBe(points);
});

test('a turn names its sum only once it is settled', () => {
  const own = collectUsageReceipts([billed(first)]);
  const shared = collectUsageReceipts([billed(first), ...step('summon__delegate')]);
  expect(
    [2, 0.123, 0.1234, undefined, null].map((points) => describePoints(points, own, false)),
  ).toEqual([
    '已消耗 2.00 积分',
    '已消耗 0.123 积分',
    '已消耗 0.1234 积分',
    '积分结算中',
    '积分以账单为准',
  ]);
  expect(describePoints(1.5, shared, true)).toBe('主会话已消耗 1.50 积分 · 子代理另计');
});

test('turns that appear together share one lookup for fifty ids', async () => {
  const sizes: number[] = [];
  bridge.orvaneGetUsageLogs = async (_from, _to, ids = []) => {
    sizes.push(ids.length);
    return ids.map((id) => record(id, 1));
  };
  const told: SettledPoints[] = [];
  const stops = Array.from({ length: 120 }, (_, place) =>
    followPoints([idOf(place), idOf(0)], (points) => told.push(points)),
  );
  // The last turn stops after its id has joined the batch, so 120 ids are still fetched but only
  // 119 turns are told. The final sum is 2: one point for the turn's own id and one for the shared
  // idOf(0).
  stops.pop()?.();
  await vi.runAllTimersAsync();
  stops.forEach((stop) => stop());
  expect([sizes, told.length, told.at(-1)]).toEqual([[50, 50, 20], 119, 2]);
});

test('turns that cannot be settled share their repeated lookups as well', async () => {
  const lookUp = vi.fn(async () => []);
  bridge.orvaneGetUsageLogs = lookUp;
  const stops = Array.from({ length: 120 }, (_, place) => followPoints([idOf(place)], () => {}));
  await vi.runAllTimersAsync();
  stops.forEach((stop) => stop());
  // One first attempt and three retries, each split into groups of 50, 50 and 20.
  expect(lookUp).toHaveBeenCalledTimes(4 * 3);
});

test('what is not booked is asked for four times, and anew when network or account change', async () => {
  const lookUp = vi.fn().mockRejectedValue(new Error('offline'));
  bridge.orvaneGetUsageLogs = lookUp;
  const told: SettledPoints[] = [];
  const stop = followPoints([first], (points) => told.push(points));
  // Attempts fall at 0, 1,000 and 4,000 ms; the fourth is due at 12,000, so nothing has been told
  // yet.
  await vi.advanceTimersByTimeAsync(11_999);
  expect([lookUp.mock.calls.length, told]).toEqual([3, []]);
  await vi.runAllTimersAsync();

  lookUp.mockResolvedValue([record(first, 1)]);
  const goOnline = () => window.dispatchEvent(new Event('online'));
  // The second 'online' does nothing because the sum is settled by then, while a billing change
  // always asks again. That makes two more lookups, six in all.
  for (const happen of [goOnline, goOnline, () => sendAppEvent(appEvents.BILLING_CHANGED)]) {
    happen();
    await vi.runAllTimersAsync();
  }
  stop();
  expect([lookUp.mock.calls.length, told]).toEqual([6, [null, undefined, 1, undefined, 1]]);
});
