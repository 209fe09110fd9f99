/*
 * Runs the real `Shop` against a fake bridge and a fake clock. `openShop` starts a visit whose
 * answers a test may replace at any moment; the test then buys, redeems or lets time pass, and
 * compares the shown message and code with the requests that were sent. The cases centre on what
 * happens when an answer fails, comes late or does not fit the order.
 */
import { bridge } from '../../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkbenchResult } from '../../../shared/account.ts';
import { actionsOfOrder } from './orders.ts';
import { Shop } from './shop.ts';

const NOW_S = 1_800_000_000;
const pack = { id: 'pack', name: '包', priceFen: 2_000, points: 1_000, cadence: 'once' };
/**
 * Its plan, price and points equal a quote for one pack, so buying one leads straight to a payment
 * code, while buying two does not match.
 */
const order = { ...pack, id: 'o1', planId: 'pack', state: 'pending', createdAt: NOW_S };
/**
 * Twelve seconds are no multiple of the five between two polls, so the last wait is cut short.
 */
const code = { orderId: 'o1', qr: 'data:image/png;base64,AAAA', expiresAt: NOW_S + 12 };
const entitlements = { active: false, points: 0 };
const summary = {
  plans: [pack],
  orders: [],
  wechatEnabled: true,
  maxPackQuantity: 5,
  entitlements,
};
const broken = { error: '连接中断' };

// The clock is faked along with the timers, because the expiry of a code is compared with
// `Date.now()`.
beforeEach(() => void vi.useFakeTimers({ now: NOW_S * 1_000 }));
afterEach(() => void vi.useRealTimers());

async function openShop() {
  const answers: Record<string, WorkbenchResult | Promise<WorkbenchResult>> = {
    summary: { result: summary },
    'order/create': { result: order },
    'wechat/native': { result: code },
    'wechat/query': { result: { state: 'pending' } },
  };
  // The table is read at each call, so an answer replaced later counts from the next request on.
  // An operation without an entry gets an empty result.
  const commerce = vi.fn(
    async (_user: string, operation: string, _data: unknown) =>
      answers[operation] ?? { result: {} },
  );
  bridge.orvaneCommerce = commerce;
  const shop = new Shop('demo', 'points');
  const changed = vi.fn();
  const close = shop.open(changed);
  // Moves no time, but lets the promises of the first reading settle before the test goes on.
  await vi.advanceTimersByTimeAsync(0);
  // Goes through the whole path each time, consent included, so it can be called repeatedly in one
  // test.
  const buy = (quantity = 1) => {
    shop.showView('points');
    shop.select('pack', quantity);
    shop.setConsent(true);
    return shop.submitOrder();
  };
  const sent = (operation: string) =>
    commerce.mock.calls.filter((call) => call[1] === operation).map((call) => call[2]);
  const shown = () => {
    const { message, payment } = shop.state.get();
    return { message: message?.text, hasCode: payment !== undefined };
  };
  return { shop, answers, changed, close, buy, sent, shown };
}

test('a request id lasts until its order is answered, and only for the same quote', async () => {
  const { answers, buy, sent } = await openShop();
  answers['order/create'] = broken;
  for (const quantity of [2, 1, 1]) await buy(quantity);
  answers['order/create'] = { result: order };
  await buy();
  await buy();
  // Each id is replaced by the place where it first appeared. The second differs from the first
  // because the quantity changed; the next two repeat it, up to the answer; the fifth is new.
  const ids = sent('order/create').map((data) => (data as { requestId: string }).requestId);
  expect(ids.map((id) => ids.indexOf(id))).toEqual([0, 1, 1, 1, 4]);
});

// Either difference makes the order unlike its quote, so no code is requested for it without a
// further step by the user.
test.each([
  ['another price', { priceFen: 1 }, '订单已创建，尚未付款。请选择微信扫码支付。'],
  ['its payment behind it', { state: 'paid' }, '订单状态已更新。'],
])('an order with %s gets no code', async (_case, more, message) => {
  const { answers, buy, shown } = await openShop();
  answers['order/create'] = { result: { ...order, ...more } };
  await buy();
  expect(shown()).toEqual({ message, hasCode: false });
});

test('what was done is not reported as failed when only the summary cannot be read', async () => {
  const { shop, answers, buy, shown, changed } = await openShop();
  answers['summary'] = broken;
  shop.typeRedeemCode('CODE');
  await shop.redeem();
  expect([shown().message, changed.mock.calls.length]).toEqual(['兑换成功。', 1]);
  // The quote is for two packs and the answer is for one, so the order is only reported. It still
  // appears in the summary, although that could not be read again.
  await buy(2);
  expect(shown().message).toMatch(/^订单已创建/);
  expect(shop.state.get()).toMatchObject({ isOutdated: true, summary: { orders: [order] } });
  await shop.pay(order);
  expect(shown()).toEqual({ message: undefined, hasCode: true });
});

// Each row breaks one condition of a usable code. An expiry equal to the present second already
// counts as expired.
test.each([
  ['a JPEG', { qr: 'data:image/jpeg;base64,AAAA' }],
  ['an address', { qr: 'https://example.com/?data:image/png;base64,AAAA' }],
  ['too long', { qr: code.qr + 'A'.repeat(500_000) }],
  ['expired', { expiresAt: NOW_S }],
  ["another order's", { orderId: 'o2' }],
])('a code that is %s is not shown, and its order can only be checked', async (_case, more) => {
  const { shop, answers, buy, shown } = await openShop();
  answers['wechat/native'] = { result: { ...code, ...more } };
  answers['summary'] = broken;
  await buy();
  // The failed order is remembered by its id, which leaves `check` as the only action. A summary
  // that can be read again clears this and brings `pay` back.
  const actions = () => {
    const hasCodeFailed = shop.state.get().failedCodeOrderId === order.id;
    return actionsOfOrder(order, { wechatEnabled: true, isCodeShown: false, hasCodeFailed });
  };
  expect(shown()).toEqual({ message: '二维码暂不可用，请先核对订单状态。', hasCode: false });
  expect(actions()).toEqual(['check']);
  answers['summary'] = { result: summary };
  await shop.refresh();
  expect(actions()).toEqual(['pay']);
});

// The first row gets a real state, the second an answer without one, so only the first may say
// that the order was checked after the expiry.
test.each([
  [
    { result: { state: 'pending' } },
    undefined,
    '微信二维码已过期。请先在微信检查支付记录，再核对订单状态。',
  ],
  [
    { result: {} },
    '正在重新核对微信支付状态。',
    '微信二维码已过期，暂未核对订单状态。请刷新或手动核对。',
  ],
])('an unpaid code is asked about until it expires (%j)', async (answer, before, after) => {
  const { answers, buy, shown, sent } = await openShop();
  answers['wechat/query'] = answer;
  await buy();
  // Polls run at 5 and 10 seconds, and the third at 12, when the code expires. One millisecond
  // earlier the code is still shown; afterwards no timer is left.
  await vi.advanceTimersByTimeAsync(11_999);
  expect(shown()).toEqual({ message: before, hasCode: true });
  await vi.advanceTimersByTimeAsync(1);
  expect(shown()).toEqual({ message: after, hasCode: false });
  expect([sent('wechat/query').length, vi.getTimerCount()]).toEqual([3, 0]);
});

test('after the close nothing is asked, and a late order gets no code', async () => {
  const { answers, buy, close, sent, changed } = await openShop();
  await buy();
  const late = Promise.withResolvers<WorkbenchResult>();
  answers['order/create'] = late.promise;
  const buying = buy();
  close();
  late.resolve({ result: order });
  await buying;
  // The single code request belongs to the first purchase. Closing also ended its polling, and the
  // late answer reports no change.
  expect([sent('wechat/native').length, vi.getTimerCount(), changed.mock.calls]).toEqual([
    1,
    0,
    [],
  ]);
});
