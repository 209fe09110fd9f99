/** What lets a space publish, and how it is bought. */
import { addOrder, ordersOf, secondsOf } from '../commerce/orders.ts';
import { type Data, Refusal, type Service, textOf } from '../contract.ts';
import { quotaOf } from '../enterprise/billing.ts';
import { toQuota } from '../state.ts';
import { type MatrixOrder, newNumber } from './records.ts';
import { checkManager, type OpenSpace } from './spaces.ts';

const DAY_S = 86_400;

/**
 * A price of 0 means that the plan can't be paid for that way: matrix-both takes either method,
 * the others just one.
 */
export const plans = [
  { id: 'matrix-points', name: '示例体验版', accounts: 2, days: 7, points: 300, priceFen: 0 },
  { id: 'matrix-wechat', name: '示例专业版', accounts: 20, days: 90, points: 0, priceFen: 69_900 },
  {
    id: 'matrix-both',
    name: '示例标准版',
    accounts: 5,
    days: 30,
    points: 2_000,
    priceFen: 12_900,
  },
];

/** The newest comes first. Only the owner of a space buys by WeChat, with orders of his own. */
function ordersOfSpace(service: Service, { scope, space, billing, account }: OpenSpace) {
  const ownerId = billing.team?.members.find(({ role }) => role === 'owner')?.accountId;
  // A personal space has no team, so the account itself is looked up. If no account is found for
  // the id, the caller's own orders are read.
  const owner = service.state.accountOfId(ownerId ?? account.id) ?? account;
  // An order counts only if its matrix terms name this scope, as the same owner can buy for a
  // personal space and for an enterprise.
  const paidByWechat = ordersOf(service, owner).flatMap((order): MatrixOrder[] =>
    order.matrix?.scope === scope ? [{ ...order, ...order.matrix, method: 'wechat' }] : [],
  );
  return [...space.orders, ...paidByWechat].toSorted((one, other) => {
    return other.createdAt - one.createdAt;
  });
}

/**
 * A refund that is asked for or refused leaves the plan running; an order in a state not listed
 * here grants nothing.
 */
const grantingStates = ['paid', 'refund_requested', 'refund_rejected'];

/** Each paid period begins when it was paid, or when the one before it ends. */
function periodsOf(orders: readonly MatrixOrder[]) {
  const granting = orders.filter(({ state }) => grantingStates.includes(state));
  // Sorts the copy that filter made, so the caller's newest-first list stays as it is. The step
  // below needs the oldest payment first.
  granting.sort((one, other) => (one.paidAt ?? 0) - (other.paidAt ?? 0));
  let until = 0;
  return granting.map(({ id, accounts, days, paidAt = 0 }) => {
    // Seven days paid on day 0 and 30 days paid on day 3 give days 0 to 7 and 7 to 37. Had the
    // second been paid on day 10, it would run from 10 to 40.
    const from = Math.max(until, paidAt);
    until = from + days * DAY_S;
    return { orderId: id, accounts, from, until };
  });
}

/** The plan in force, and who has already published in it. */
export function standingOf(service: Service, open: OpenSpace) {
  const now = secondsOf(service);
  const orders = ordersOfSpace(service, open);
  const periods = periodsOf(orders);
  // The end is excluded, so when one period ends at the second the next begins, just one matches.
  const period = periods.find(({ from, until }) => from <= now && now < until);
  // Tasks carry milliseconds, periods seconds. Without a period nothing is kept, and used is
  // empty.
  const inPeriod = open.space.tasks.filter(
    ({ createdAt }) => period && createdAt >= period.from * 1_000,
  );
  // An account counts once however many tasks it has, stopped ones included.
  return { orders, periods, period, used: new Set(inPeriod.map(({ authId }) => authId)) };
}

export function orderRecord(order: MatrixOrder, periods: ReturnType<typeof periodsOf>) {
  const { id, name, state, method, priceFen, points, createdAt } = order;
  const expiresAt = periods.find(({ orderId }) => orderId === id)?.until;
  return { id, name, state, method, priceFen, points, createdAt, expiresAt };
}

function planOf(data: Data) {
  const plan = plans.find(({ id }) => id === data['planId']);
  if (!plan) throw new Refusal(404, '没有这个套餐。');
  const fields = ['priceFen', 'points', 'days', 'accounts'] as const;
  // The client sends back the figures it showed, so an order on outdated terms is refused.
  if (fields.some((field) => data[field] !== plan[field])) {
    throw new Refusal(409, '套餐或价格已变化，请刷新后重新确认。');
  }
  return plan;
}

/** One order for each request id, however often it is asked for. */
export function buyPlan(service: Service, open: OpenSpace, data: Data) {
  checkManager(open);
  const { scope, space, account, billing } = open;
  const requestId = textOf(data['requestId']);
  if (!/^[\w-]{16,64}$/.test(requestId)) throw new Refusal(400, '请求编号无效。');
  const { id: planId, ...plan } = planOf(data);
  const method = data['method'] === 'points' ? 'points' : 'wechat';
  const { orders } = standingOf(service, open);
  const known = orders.find((order) => order.requestId === requestId);
  // This comes before the pending check; otherwise repeating a request would be refused because of
  // the very order it had made.
  if (known?.planId === planId && known.method === method) {
    return { id: known.id, state: known.state };
  }
  if (known) throw new Refusal(409, '请求编号已用于另一笔订单。');
  if (!space.configured) throw new Refusal(409, '当前空间尚未开通矩阵服务。');
  if (orders.some(({ state }) => state === 'pending')) {
    throw new Refusal(409, '还有一笔待支付的订单，请先支付或关闭。');
  }
  if (!plan[method === 'points' ? 'points' : 'priceFen']) {
    throw new Refusal(400, '这个套餐不支持此付款方式。');
  }
  const { name, priceFen, points, accounts, days } = plan;
  if (method === 'wechat') {
    if (!service.wechatPay) throw new Refusal(403, '微信扫码暂未开放。');
    // The order brings no points: what it grants stands in `matrix`.
    const goods = { id: planId, name, priceFen, points: 0, cadence: 'matrix' };
    // Only a manager gets here, so account is the one whose orders ordersOfSpace reads later.
    const order = addOrder(service, account, goods, requestId, { scope, accounts, days });
    return { id: order.id, state: order.state };
  }
  if (quotaOf(billing) < toQuota(points)) throw new Refusal(409, '积分不足。');
  const now = secondsOf(service);
  const id = `DEMOMX${newNumber(space)}`;
  const bought = { id, requestId, planId, name, state: 'paid', method } as const;
  const terms = { priceFen: 0, points, accounts, days, createdAt: now, paidAt: now };
  space.orders.unshift({ ...bought, ...terms });
  // Nothing is awaited between the balance check and this debit, so no other call can spend the
  // points in between.
  service.state.debit(billing.purse, points, `matrix:${scope}:${id}`);
  return { id, state: 'paid' };
}
