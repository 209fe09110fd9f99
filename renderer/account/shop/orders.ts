/*
 * Decides what an order is called, what the user may do with it, what is asked first and whether a
 * payment code may be shown. All of it is worked out from the arguments, and only the expiry check
 * also reads the clock.
 */
import type { OrderRecord, WeChatNativePayment } from '../../../shared/commerce.ts';
import { isPngDataUrl } from '../../lib/dataUrl.ts';
import { formatPriceFen } from './formats.ts';
import type { OrderQuote } from './offers.ts';

export const ORDER_UPDATED = '订单状态已更新。';
/**
 * Counts the characters of the whole data URL, its prefix included.
 */
const MAX_QR_LENGTH = 500_000;

/** `pending` is left out: what it is called depends on how the order is paid. */
export const orderStateLabels = new Map([
  ['paid', '已到账'],
  ['refund_requested', '退款审核中'],
  ['refund_rejected', '退款未通过'],
  ['refund_approved', '已撤回权益，待退款'],
  ['refunded', '已登记退款'],
  ['canceled', '已取消'],
  ['closed', '已关闭'],
]);

/**
 * A state that is neither `pending` nor in the map gives `undefined`.
 */
export function orderLabel(order: OrderRecord, wechatEnabled: boolean): string | undefined {
  if (order.state !== 'pending') return orderStateLabels.get(order.state);
  return order.wechat || wechatEnabled ? '待支付' : '待核款';
}

export const orderTitle = ({ name, priceFen }: OrderRecord): string =>
  `${name} · ${formatPriceFen(priceFen)}`;

export type OrderAction = 'pay' | 'check' | 'copy' | OrderChange;
/**
 * Each of these needs an entry in `questions`, as `questionBefore` looks it up by this name.
 */
export type OrderChange = 'wechat/close' | 'order/cancel' | 'refund/request';

interface PaymentSituation {
  wechatEnabled: boolean;
  isCodeShown: boolean;
  /** Nobody knows whether this order got a code, so it is only checked until that is clear. */
  hasCodeFailed: boolean;
}

/**
 * A pending order without a WeChat payment offers `pay` while WeChat is enabled, and `copy` with
 * `order/cancel` while it is not. Once it has one, `check` and `wechat/close` come first, and
 * `pay` follows only if WeChat is enabled and no code is shown.
 */
export function actionsOfOrder(order: OrderRecord, situation: PaymentSituation): OrderAction[] {
  const { wechatEnabled, isCodeShown, hasCodeFailed } = situation;
  if (order.state === 'paid' || order.state === 'refund_rejected') return ['refund/request'];
  if (order.state !== 'pending') return [];
  const actions: OrderAction[] = [];
  if (order.wechat || hasCodeFailed) actions.push('check');
  if (order.wechat) actions.push('wechat/close');
  if (wechatEnabled && !isCodeShown && !hasCodeFailed) actions.push('pay');
  return wechatEnabled || actions.length > 0 ? actions : ['copy', 'order/cancel'];
}

const unpaid = '请先确认这笔订单尚未付款。';
const questions = {
  'wechat/close': { title: '关闭微信订单？', message: unpaid, confirmLabel: '确认关闭' },
  'order/cancel': {
    title: '取消订单？',
    message: unpaid,
    confirmLabel: '取消订单',
    cancelLabel: '保留订单',
  },
  'refund/request': {
    title: '申请全额退款？',
    message: '审核通过后将收回该订单的积分与有效期，退款由客服另行处理。',
    confirmLabel: '申请退款',
  },
};
const matrixRefundQuestion = {
  title: '申请矩阵套餐全额退款？',
  message: '审核通过后将收回本单权益。已提交的发布任务仍可能执行，请先在发布日历核对并按需终止。',
  confirmLabel: '申请退款',
};

/**
 * The `matrix` cadence changes only the refund question; closing and cancelling ask the same for
 * every order.
 */
export const questionBefore = (change: OrderChange, order: OrderRecord) =>
  change === 'refund/request' && order.cadence === 'matrix'
    ? matrixRefundQuestion
    : questions[change];

/** Only what the user has agreed to gets a payment code without a further question. */
export function isOrderAsQuoted(order: OrderRecord, quote: OrderQuote): boolean {
  // The totals are compared, so an order of 2000 fen does not match a quote of 4000 for two packs.
  // A period missing on both sides counts as equal.
  const fields = ['planId', 'priceFen', 'points', 'paidDays'] as const;
  return order.state === 'pending' && fields.every((field) => order[field] === quote[field]);
}

export function isUsableCode(
  code: Partial<WeChatNativePayment> | undefined,
  orderId: string,
): code is WeChatNativePayment {
  // A missing code or expiry falls back to values that fail the checks below, so no case needs to
  // throw.
  const { qr, expiresAt = 0 } = code ?? {};
  return (
    code?.orderId === orderId &&
    isPngDataUrl(qr) &&
    qr.length <= MAX_QR_LENGTH &&
    Number.isSafeInteger(expiresAt) &&
    expiresAt * 1_000 > Date.now()
  );
}
