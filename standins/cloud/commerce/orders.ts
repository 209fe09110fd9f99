/*
 * Keeps the orders and moves them through payment and refund by the service's clock. An order
 * starts as pending in addOrder; settleOrders later pays it or advances its refund, and the
 * control route can pay it at once. Points are credited and debited on the way, while membership
 * is not stored but worked out from the orders by membershipOf. Changes are made on the stored
 * order itself and saved straight away.
 */
import { randomBytes } from 'node:crypto';
import { ok, Refusal, type Route, type Service } from '../contract.ts';
import { type Account, DEMO_ID } from '../state.ts';
import { type Offer, offers } from './offers.ts';

const DAY_S = 86_400;
/** How long after its first code is shown the phone played here pays an order. */
const PAID_AFTER_S = 8;
/**
 * A refund is approved one step after it was asked for and completed after two.
 */
const REFUND_STEP_S = 30;

/**
 * The clock moves pending to paid, and refund_requested through refund_approved to refunded. It
 * leaves the other states as they are.
 */
type OrderState =
  | 'pending'
  | 'paid'
  | 'closed'
  | 'canceled'
  | 'refund_requested'
  | 'refund_rejected'
  | 'refund_approved'
  | 'refunded';

/** Times are in seconds. */
export interface Order extends Offer {
  accountId: number;
  requestId: string;
  /**
   * The id of the offer, kept here because the order's own id takes the place of the inherited
   * one.
   */
  planId: string;
  state: OrderState;
  createdAt: number;
  /**
   * Missing until a code is shown, and without it the clock never pays the order.
   */
  codeShownAt?: number;
  paidAt?: number;
  refundAskedAt?: number;
  /** What a matrix plan grants, and to which space. */
  matrix?: { scope: string; accounts: number; days: number } | undefined;
}

export const secondsOf = ({ now }: Service): number => Math.floor(now() / 1_000);

const seededOrders = (
  [
    { planId: 'pack-1000', state: 'paid', createdAt: 1_767_578_400 },
    { planId: 'plus-30', state: 'closed', createdAt: 1_766_734_200 },
    { planId: 'pack-200', state: 'refund_rejected', createdAt: 1_765_507_500 },
    { planId: 'pack-200', state: 'refunded', createdAt: 1_764_583_800 },
  ] as const
).flatMap((order, index): Order[] => {
  // A seed whose offer is no longer on the list is left out. The ids count down from 4 to 1, so
  // the newest has the highest.
  const offer = offers.find(({ id }) => id === order.planId);
  const id = `DEMO00000000000${4 - index}`;
  return offer ? [{ ...offer, ...order, id, requestId: id, accountId: DEMO_ID }] : [];
});

/** The newest comes first. */
const allOrders = ({ state }: Service): Order[] =>
  state.section('commerce', { orders: seededOrders }).orders;

export const ordersOf = (service: Service, account: Account): Order[] =>
  allOrders(service).filter(({ accountId }) => accountId === account.id);

/** `goods` names the offer, with the price and points of the whole order. */
export function addOrder(
  service: Service,
  account: Account,
  goods: Offer,
  requestId: string,
  matrix?: Order['matrix'],
) {
  // The goods are spread first, so that the order's own id overrides that of the offer.
  const order: Order = {
    ...goods,
    matrix,
    id: `DEMO${randomBytes(6).toString('hex').toUpperCase()}`,
    planId: goods.id,
    accountId: account.id,
    requestId,
    state: 'pending',
    createdAt: secondsOf(service),
  };
  // Putting it in front keeps the newest first, on which the control route relies.
  allOrders(service).unshift(order);
  service.state.save();
  return order;
}

export function changeOrder(service: Service, order: Order, change: Partial<Order>): void {
  Object.assign(order, change);
  service.state.save();
}

export function orderRecord(order: Order) {
  const { id, name, planId, state, priceFen, points, paidDays, cadence, createdAt } = order;
  const wechat = order.codeShownAt === undefined ? undefined : true;
  return { id, name, planId, state, priceFen, points, paidDays, cadence, createdAt, wechat };
}

/**
 * A refund that is only asked for still leaves the membership; approval ends it.
 */
const statesThatGrant: OrderState[] = ['paid', 'refund_requested', 'refund_rejected'];

/** Each paid period begins when it was paid, or when the one before it ends. */
export function membershipOf(orders: readonly Order[]) {
  let membership: { name: string; paidUntil: number } | undefined;
  const granting = orders.filter(({ state }) => statesThatGrant.includes(state));
  granting.sort((one, other) => (one.paidAt ?? 0) - (other.paidAt ?? 0));
  for (const { name, paidDays, paidAt = 0 } of granting) {
    // Two plans of 30 days paid on day 0 and day 10 last until day 60. Had the second been paid on
    // day 40, it would run from then until day 70.
    const from = Math.max(membership?.paidUntil ?? 0, paidAt);
    if (paidDays) membership = { name, paidUntil: from + paidDays * DAY_S };
  }
  return membership;
}

function pay(service: Service, order: Order, paidAt: number): void {
  const account = service.state.accountOfId(order.accountId);
  if (account) service.state.credit(account, order.points, `order:${order.id}`);
  changeOrder(service, order, { state: 'paid', paidAt });
}

function approveRefund(service: Service, order: Order): void {
  const account = service.state.accountOfId(order.accountId);
  if (account) service.state.debit(account, order.points, `refund:${order.id}`);
  changeOrder(service, order, { state: 'refund_approved' });
}

/** Brings the orders up to the clock. It runs before every request, so no timer is needed. */
export function settleOrders(service: Service): void {
  const now = secondsOf(service);
  for (const order of allOrders(service)) {
    // The payment is dated when it fell due, not when it was noticed: a code shown at second 100
    // is paid at 108, even if the next request comes at 500. Without a code the sum is Infinity.
    const paidAt = (order.codeShownAt ?? Infinity) + PAID_AFTER_S;
    if (order.state === 'pending' && service.playPhone && now >= paidAt) {
      pay(service, order, paidAt);
    }
    const refundSteps = (now - (order.refundAskedAt ?? now)) / REFUND_STEP_S;
    if (order.state === 'refund_requested' && refundSteps >= 1) approveRefund(service, order);
    // This follows the approval and reads the state anew, so an order left for 75 seconds, or 2.5
    // steps, is approved and completed in one run, with its points taken first.
    if (order.state === 'refund_approved' && refundSteps >= 2) {
      changeOrder(service, order, { state: 'refunded' });
    }
  }
}

export function orderRoutes(service: Service): Route[] {
  return [
    {
      method: 'POST',
      path: /^\/__control\/pay$/,
      credential: 'control',
      // Without an `orderId` the newest order is meant.
      answer: ({ body: { orderId } }) => {
        // Looks through the orders of all accounts, and the newest is taken whatever its state, so
        // the next check may refuse it.
        const order = allOrders(service).find(({ id }) => orderId === undefined || id === orderId);
        if (!order) throw new Refusal(404, '没有这笔订单。');
        if (order.state !== 'pending') throw new Refusal(409, '这笔订单不在待支付状态。');
        pay(service, order, secondsOf(service));
        return ok(orderRecord(order));
      },
    },
  ];
}
