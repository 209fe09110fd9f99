/*
 * Turns matrix orders into display text and carries out their WeChat payment through the desktop
 * bridge. Requests go through `requestOrder`, which makes exceptions of reported errors.
 * `fetchPayTicket` gets a code, `watchPayTicket` then polls with `checkOrder` until the order
 * settles or the code expires, and `closeOrder` gives an order up.
 */
import type { CommerceOperation, WeChatNativePayment } from '../../../../shared/commerce.ts';
import type { MatrixOrder } from '../../../../shared/matrix.ts';
import { formatPriceFen } from '../../../account/shop/formats.ts';
import { isUsableCode } from '../../../account/shop/orders.ts';
import { watchPayment } from '../../../account/shop/paymentPolling.ts';
import { desktopBridge } from '../../../agent/bridge.ts';

const matrixOrderStateLabels = new Map([
  ['paid', '已支付'],
  ['pending', '待支付'],
  ['closed', '已关闭'],
  ['canceled', '已取消'],
  ['refunded', '已退款'],
  ['refund_requested', '退款审核中'],
  ['refund_approved', '退款中'],
  ['refund_rejected', '退款未通过'],
]);

/**
 * An unknown state is shown as its raw text rather than hidden.
 */
export const matrixOrderStateLabel = (state: string): string =>
  matrixOrderStateLabels.get(state) ?? state;

/**
 * A granted order shows no amount. Any method other than "grant" and "wechat" counts as paid in
 * points.
 */
export function paymentOf({ method, priceFen, points }: MatrixOrder): string {
  if (method === 'grant') return '后台开通';
  return method === 'wechat' ? formatPriceFen(priceFen) : formatMatrixPoints(points);
}

export const formatMatrixPoints = (points: number): string =>
  `${points.toLocaleString('zh-CN')} 积分`;

/** A payment code on the screen. */
export interface MatrixPayTicket extends WeChatNativePayment {
  /**
   * Supplied by the caller of `fetchPayTicket`, not taken from the payment answer.
   */
  readonly priceFen: number;
}

async function requestOrder(
  account: string,
  operation: CommerceOperation,
  orderId: string,
): Promise<unknown> {
  // The result is passed on as `unknown`, so each caller has to check the fields it relies on.
  const { result, error } = await desktopBridge.orvaneCommerce(account, operation, { orderId });
  if (error) throw new Error(error);
  return result;
}

export async function fetchPayTicket(
  account: string,
  orderId: string,
  priceFen: number,
): Promise<MatrixPayTicket> {
  const code = await requestOrder(account, 'wechat/native', orderId);
  const answer = code as Partial<WeChatNativePayment> | undefined;
  // Refuses, among others, a code for another order and one whose `expiresAt` is the present
  // second.
  if (!isUsableCode(answer, orderId)) throw new Error('二维码不可用，请核对订单。');
  return { ...answer, priceFen };
}

export const checkOrder = (account: string, orderId: string): Promise<unknown> =>
  requestOrder(account, 'wechat/query', orderId);

/** An order for which no WeChat payment was started can only be cancelled. */
export async function closeOrder(account: string, orderId: string): Promise<void> {
  try {
    await requestOrder(account, 'wechat/close', orderId);
  } catch (error) {
    // Only this refusal leads on to cancelling. It is recognised by its wording, so the text must
    // match the service's message; any other failure reaches the caller.
    if (!(error instanceof Error && error.message.includes('此订单未发起微信支付'))) throw error;
    await requestOrder(account, 'order/cancel', orderId);
  }
}

interface TicketWatch {
  /** The code is no longer of use; `message` says why. */
  readonly onEnded: (message: string) => void;
  /** The code stays, and whether it was paid could not be asked this time, or could again. */
  readonly onWaiting: (message: string) => void;
}

/** Asks for the order's state while its code is shown. Returns what ends that. */
export function watchPayTicket(
  account: string,
  { orderId, expiresAt }: MatrixPayTicket,
  { onEnded, onWaiting }: TicketWatch,
): () => void {
  return watchPayment({
    expiresAt,
    fetchState: async () => {
      const answer = (await checkOrder(account, orderId)) as { state?: string } | undefined;
      // Throwing makes a missing or empty state count as a failed check, so the watch reports a
      // retry and asks again instead of ending.
      if (!answer?.state) throw new Error('The order has no state.');
      return answer.state;
    },
    onSettled: (state) => onEnded(matrixOrderStateLabel(state)),
    onExpired: () => onEnded('二维码过期，请核对订单。'),
    // A check that worked passes an empty text, which replaces an earlier retry message.
    onWaiting: (isChecked) => onWaiting(isChecked ? '' : '暂时无法获取付款状态，正在重试…'),
  });
}
