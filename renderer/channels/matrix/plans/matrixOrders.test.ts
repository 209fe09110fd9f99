/*
 * Tests the watching and the checking of payment codes against a replaced `bridge.orvaneCommerce`.
 * Fake timers set the clock, so expiry and polling run without real waiting.
 */
import { bridge } from '../../../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fetchPayTicket, watchPayTicket } from './matrixOrders.ts';

const NOW_S = 1_800_000_000;
/**
 * Valid for 12 seconds from the faked present, in seconds like `NOW_S`.
 */
const ticket = {
  orderId: 'o1',
  qr: 'data:image/png;base64,AAAA',
  expiresAt: NOW_S + 12,
  priceFen: 12_900,
};
const pending = { result: { state: 'pending' } };

beforeEach(() => void vi.useFakeTimers({ now: NOW_S * 1_000 }));
afterEach(() => void vi.useRealTimers());

/**
 * The bridge reports a failure in `error` instead of rejecting; `requestOrder` turns it into an
 * exception.
 */
const lost = { error: '连接中断' };
const retrying = 'waiting: 暂时无法获取付款状态，正在重试…';

test.each([
  ['is paid', [pending, { result: { state: 'paid' } }], ['waiting: ', 'ended: 已支付']],
  [
    'is paid after a lost answer',
    [lost, { result: { state: 'paid' } }],
    [retrying, 'ended: 已支付'],
  ],
  ['has no state', [{ result: {} }], [retrying, retrying, 'ended: 二维码过期，请核对订单。']],
  ['runs out', [pending], ['waiting: ', 'waiting: ', 'ended: 二维码过期，请核对订单。']],
])('a payment that %s is asked for until that is known', async (_case, answers, outcome) => {
  // The last answer repeats once the list is used up: with one answer, the third call takes index
  // min(3, 1) - 1 = 0.
  const commerce = vi.fn(
    async () => answers[Math.min(commerce.mock.calls.length, answers.length) - 1]!,
  );
  bridge.orvaneCommerce = commerce;
  const told: string[] = [];
  watchPayTicket('lin', ticket, {
    onEnded: (text) => told.push(`ended: ${text}`),
    onWaiting: (text) => told.push(`waiting: ${text}`),
  });
  // Runs far beyond the expiry, so a watch that failed to stop would show up as additional
  // questions.
  await vi.advanceTimersByTimeAsync(60_000);
  // Each question yields exactly one message, so the two counts must agree.
  expect({ told, asked: commerce.mock.calls.length }).toEqual({
    told: outcome,
    asked: outcome.length,
  });
});

test.each([
  ['for another order', { orderId: 'o2' }],
  ['that has expired', { expiresAt: NOW_S }],
  ['that is an address', { qr: 'https://example.com/qr.png' }],
])('a code %s is not shown', async (_case, change) => {
  // The change is spread last and spoils one field of an otherwise usable code.
  bridge.orvaneCommerce = async () => ({ result: { ...ticket, ...change } });
  await expect(fetchPayTicket('lin', 'o1', 1)).rejects.toThrow('二维码不可用，请核对订单。');
});
