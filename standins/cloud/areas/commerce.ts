/*
 * Sells plans and points to an account and follows its orders through payment, closing and refund.
 * A purchase is priced from the service's own offers, compared with what the client showed, and
 * stored under the client's request id. Later actions find the order among those of the asking
 * account before they check its state and change it. Nothing here marks an order as paid.
 */
import {
  MAX_PACK_QUANTITY,
  type Offer,
  offers,
  redeemCodes,
  trialOffer,
} from '../commerce/offers.ts';
import {
  addOrder,
  changeOrder,
  membershipOf,
  type Order,
  orderRecord,
  ordersOf,
  secondsOf,
} from '../commerce/orders.ts';
import { referralsOf } from '../commerce/rewards.ts';
import {
  type Area,
  type CloudRequest,
  type Data,
  Refusal,
  type Service,
  textOf,
} from '../contract.ts';
import { qrPicture } from '../pictures.ts';
import { type Account, QUOTA_PER_POINT } from '../state.ts';

const PAYMENT_CODE_S = 300;
const RECENT_ORDERS = 50;

type OrderAction = (service: Service, order: Order) => unknown;

export function commerceArea(service: Service): Area {
  // Another account's order is not found here and gives the same 404 as an unknown id. An act that
  // returns nothing is answered with an empty object.
  const onOrder = (act: OrderAction) => (request: CloudRequest, data: Data) => {
    const order = ordersOf(service, request.account).find(({ id }) => id === data['orderId']);
    if (!order) throw new Refusal(404, '没有这笔订单。');
    return act(service, order) ?? {};
  };
  return {
    summary: ({ account }) => summaryOf(service, account),
    referrals: ({ account }) => referralsOf(account),
    redeem: ({ account }, data) => redeem(service, account, textOf(data['code']).toUpperCase()),
    'order/create': ({ account }, data) => orderRecord(createOrder(service, account, data)),
    'order/cancel': onOrder((_, order) => endOrder(service, order, 'canceled')),
    'refund/request': onOrder(requestRefund),
    'wechat/native': onOrder(issuePaymentCode),
    'wechat/query': onOrder((_, { state }) => ({ state })),
    'wechat/close': onOrder(closePayment),
  };
}

/**
 * Judged by paidAt and not by state, so asking for a refund does not bring the trial offer back.
 */
const isPaidTrial = ({ planId, paidAt }: Order) => planId === trialOffer.id && paidAt !== undefined;
const isPendingTrial = ({ planId, state }: Order) =>
  planId === trialOffer.id && state === 'pending';

function summaryOf(service: Service, account: Account) {
  const orders = ordersOf(service, account);
  const membership = membershipOf(orders);
  // The end is exclusive: a membership whose paidUntil equals the current second is no longer
  // active. Its paidUntil is still reported below, but its name is not.
  const active = membership !== undefined && membership.paidUntil > secondsOf(service);
  return {
    plans: offers,
    trialPlan: orders.some(isPaidTrial) ? undefined : trialOffer,
    orders: orders.slice(0, RECENT_ORDERS).map(orderRecord),
    wechatEnabled: service.wechatPay,
    maxPackQuantity: MAX_PACK_QUANTITY,
    entitlements: {
      planName: active ? membership.name : undefined,
      active,
      points: account.quota / QUOTA_PER_POINT,
      paidUntil: membership?.paidUntil,
    },
  };
}

function redeem({ state }: Service, account: Account, code: string) {
  const points = redeemCodes.get(code);
  if (!points) throw new Refusal(404, '兑换码无效。');
  // The code is part of the booking reason, which is how a second use is recognised; a failed
  // credit is reported as a used code.
  if (!state.credit(account, points, `redeem:${code}`)) throw new Refusal(409, '兑换码已使用。');
  return {};
}

/** What is ordered, by the service's own prices; a client that has shown others is refused. */
function goodsOf(data: Data): Offer {
  const offer = [trialOffer, ...offers].find(({ id }) => id === data['planId']);
  if (!offer) throw new Refusal(404, '没有这个套餐。');
  // A missing or null quantity counts as 1, while an empty string becomes 0 and is refused.
  const quantity = Number(data['quantity'] ?? 1);
  // Only one-time packs can be bought several at a time; the trial is held to one whatever its
  // cadence.
  const limit = offer.cadence === 'once' && offer !== trialOffer ? MAX_PACK_QUANTITY : 1;
  if (!Number.isInteger(quantity) || quantity < 1 || quantity > limit) {
    throw new Refusal(400, '购买数量无效。');
  }
  const goods = {
    ...offer,
    name: quantity > 1 ? `${offer.name} × ${quantity}` : offer.name,
    priceFen: offer.priceFen * quantity,
    points: offer.points * quantity,
  };
  // The client must send totals as numbers: three packs of 1,000 fen need priceFen 3000, and the
  // string "3000" is refused. The days are not multiplied.
  if ((['priceFen', 'points', 'paidDays'] as const).some((field) => data[field] !== goods[field])) {
    throw new Refusal(409, '套餐或价格已变化，请刷新后重新确认。');
  }
  return goods;
}

function createOrder(service: Service, account: Account, data: Data): Order {
  const requestId = textOf(data['requestId']);
  if (!/^[\w-]{16,64}$/.test(requestId)) throw new Refusal(400, '请求编号无效。');
  const goods = goodsOf(data);
  const orders = ordersOf(service, account);
  const known = orders.find((order) => order.requestId === requestId);
  // A repeated request gets its first order back, whatever state that is in by now. This comes
  // before the trial checks, or a retry for a pending trial would be refused as a second one.
  if (known?.planId === goods.id && known.priceFen === goods.priceFen) return known;
  if (known) throw new Refusal(409, '请求编号已用于另一笔订单。');
  if (goods.id === trialOffer.id) {
    if (orders.some(isPaidTrial)) throw new Refusal(409, '新人体验包每个账号限购一次。');
    if (orders.some(isPendingTrial)) throw new Refusal(409, '已有待付款的新人体验包订单。');
  }
  return addOrder(service, account, goods, requestId);
}

function issuePaymentCode(service: Service, order: Order) {
  if (!service.wechatPay) throw new Refusal(403, '微信扫码暂未开放。');
  if (order.state !== 'pending') throw new Refusal(409, '这笔订单不在待支付状态。');
  const now = secondsOf(service);
  // The first showing is kept, because closePayment needs it as a sign that payment was begun; the
  // expiry below starts afresh with each call.
  changeOrder(service, order, { codeShownAt: order.codeShownAt ?? now });
  const qr = `data:image/png;base64,${qrPicture('ORVANE DEMO – 无需付款').toString('base64')}`;
  return { orderId: order.id, qr, expiresAt: now + PAYMENT_CODE_S };
}

function closePayment(service: Service, order: Order): void {
  if (order.codeShownAt === undefined) throw new Refusal(409, '此订单未发起微信支付。');
  endOrder(service, order, 'closed');
}

function endOrder(service: Service, order: Order, state: 'closed' | 'canceled'): void {
  // Ending an ended order does nothing, so retries succeed and a canceled order never turns into a
  // closed one.
  if (order.state === 'closed' || order.state === 'canceled') return;
  if (order.state !== 'pending') throw new Refusal(409, '这笔订单已付款，不能关闭或取消。');
  changeOrder(service, order, { state });
}

function requestRefund(service: Service, order: Order): void {
  if (order.state !== 'paid' && order.state !== 'refund_rejected') {
    throw new Refusal(409, '这笔订单现在不能申请退款。');
  }
  changeOrder(service, order, { state: 'refund_requested', refundAskedAt: secondsOf(service) });
}
