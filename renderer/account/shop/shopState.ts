import type { BillingSummary, OrderRecord, WeChatNativePayment } from '../../../shared/commerce.ts';
import type { ShopView } from './offers.ts';

export interface ShownPayment extends WeChatNativePayment {
  order: OrderRecord;
}

export interface ShopMessage {
  text: string;
  tone: 'info' | 'success' | 'error';
}

export interface ShopState {
  view: ShopView;
  summary?: BillingSummary | undefined;
  /** Something was done, but the summary could not be read afterwards. */
  isOutdated: boolean;
  message?: ShopMessage | undefined;
  isBusy: boolean;
  offerId: string | undefined;
  quantity: number;
  hasConsent: boolean;
  redeemCode: string;
  /** The user is being asked whether it shall get a payment code. */
  orderToConfirm?: OrderRecord | undefined;
  payment?: ShownPayment | undefined;
  failedCodeOrderId?: string | undefined;
}

export const noSelection = { offerId: undefined, quantity: 1, hasConsent: false };

export function initialShopState(view: ShopView): ShopState {
  return { view, isOutdated: false, isBusy: false, redeemCode: '', ...noSelection };
}

/** The order in the place of its former self, or as the newest. */
export function withOrder(summary: BillingSummary, order: OrderRecord): BillingSummary {
  const { orders } = summary;
  if (!orders.some(({ id }) => id === order.id)) return { ...summary, orders: [order, ...orders] };
  return { ...summary, orders: orders.map((known) => (known.id === order.id ? order : known)) };
}
