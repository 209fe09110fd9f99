/** The cloud's records of offers, orders and referrals. Money is in fen, times are in seconds. */

export const commerceOperations = [
  'summary',
  'referrals',
  'order/create',
  'redeem',
  'refund/request',
  'order/cancel',
  'wechat/native',
  'wechat/query',
  'wechat/close',
] as const;

export type CommerceOperation = (typeof commerceOperations)[number];

export interface PlanOffer {
  id: string;
  /** The offers of one tier, one for each period, share it. */
  name: string;
  priceFen: number;
  points: number;
  paidDays?: number | undefined;
  /** `once` for a one-time purchase. */
  cadence: string;
}

/** Price and points are those of the whole order. */
export interface OrderRecord extends PlanOffer {
  planId: string;
  state: string;
  createdAt: number;
  /** A WeChat payment code was issued for it. */
  wechat?: boolean;
}

export interface BillingSummary {
  plans: PlanOffer[];
  /** The first-purchase pack, while the account may buy it. */
  trialPlan?: PlanOffer | undefined;
  orders: OrderRecord[];
  /** Without it, orders are paid offline and checked by hand. */
  wechatEnabled: boolean;
  maxPackQuantity?: number | undefined;
  entitlements: { planName?: string; active: boolean; points: number; paidUntil?: number };
}

export interface WeChatNativePayment {
  orderId: string;
  /** A PNG as a data URL. */
  qr: string;
  expiresAt: number;
  channel?: string;
}

export interface ReferralSummary {
  code: string;
  /** Earned for each invited friend. */
  points: number;
  inviteePoints: number;
  invited: number;
  rewarded: number;
  agent?: {
    enabled: boolean;
    code: string;
    invited: number;
    earned: number;
    paid: number;
    balance: number;
  };
}

export function planDisplayName({ entitlements }: BillingSummary): string {
  return entitlements.planName || (entitlements.active ? '会员版' : '体验版');
}
