import { bridge } from '../../../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fetchPayTicket, watchPayTicket } from './matrixOrders.ts';

const NOW_S = 1_800_000_000;
const ticket = {
  orderId: 'o1',
  qr: 'data:image/png;base64,AAAA',
  expiresAt: NOW_S + 12,
  priceFen: 12_900,
};
const pending = { result: { state: 'pending' } };

beforeEach(() => void vi.useFakeTimers({ now: NOW_S * 1_000 }));
afterEach(() => void vi.useRealTimers());

test.each([
  ['is paid', [pending, { result: { state: 'paid' } }], 2, 'ended: 已支付'],
  ['runs out', [pending], 3, 'ended: 二维码过期，请核对订单。'],
  ['is refused', [{ error: '订单不存在' }], 1, 'failed: 订单不存在'],
  ['has no state', [{ result: {} }], 1, 'failed: 暂时无法获取付款状态。'],
])('a payment that %s is no longer asked for', async (_case, answers, asked, outcome) => {
  const commerce = vi.fn(
    async () => answers[Math.min(commerce.mock.calls.length, answers.length) - 1]!,
  );
  bridge.orvaneCommerce = commerce;
  const told: string[] = [];
  watchPayTicket('lin', ticket, {
    onEnded: (text) => told.push(`ended: ${text}`),
    onFailed: (text) => told.push(`failed: ${text}`),
  });
  await vi.advanceTimersByTimeAsync(60_000);
  expect({ told, asked: commerce.mock.calls.length }).toEqual({ told: [outcome], asked });
});

test.each([
  ['for another order', { orderId: 'o2' }],
  ['that has expired', { expiresAt: NOW_S }],
  ['that is an address', { qr: 'https://example.com/qr.png' }],
])('a code %s is not shown', async (_case, change) => {
  bridge.orvaneCommerce = async () => ({ result: { ...ticket, ...change } });
  await expect(fetchPayTicket('lin', 'o1', 1)).rejects.toThrow('二维码不可用，请核对订单。');
});
