import type { BillingSummary, PlanOffer } from '../../../shared/commerce.ts';

export type ShopView = 'points' | 'plans' | 'orders';

export const TRIAL_PLAN_ID = 'new-user-trial-500';
const MAX_ORDER_UNITS = 99;
const MAX_ORDER_FEN = 100_000_000;
const MAX_ORDER_POINTS = 10_000_000;

const pointPackLabels: Record<number, string> = {
  200: '灵活补充',
  1_000: '灵活补充',
  5_000: '日常加量',
  10_000: '大额储备',
  25_000: '高频使用',
  50_000: '大额储备',
};

export const isOneTimePlan = ({ paidDays, cadence }: PlanOffer): boolean =>
  !paidDays && cadence === 'once';

export const offersOfView = ({ plans }: BillingSummary, view: ShopView): PlanOffer[] =>
  plans.filter((offer) => isOneTimePlan(offer) === (view === 'points'));

export interface Purchase {
  offer: PlanOffer;
  isTrial: boolean;
  /** A pack of which the user may take several. */
  isCounted: boolean;
  quantityLimit: number;
}

export function findPurchase(
  summary: BillingSummary,
  view: ShopView,
  offerId: string | undefined,
): Purchase | undefined {
  const offers = offersOfView(summary, view);
  const trial = view === 'points' ? summary.trialPlan : undefined;
  const offer = offers.find(({ id }) => id === offerId) ?? trial ?? offers[0];
  if (!offer) return undefined;
  const isTrial = offer.id === summary.trialPlan?.id;
  const isCounted = isOneTimePlan(offer) && !isTrial;
  const packLimit = Math.min(
    MAX_ORDER_UNITS,
    summary.maxPackQuantity || 1,
    Math.floor(MAX_ORDER_FEN / offer.priceFen),
    Math.floor(MAX_ORDER_POINTS / offer.points),
  );
  return { offer, isTrial, isCounted, quantityLimit: isCounted ? packLimit : 1 };
}

export type OrderQuote = ReturnType<typeof quoteOf>;

/** The cloud refuses an order whose figures are not its own. */
export function quoteOf(offer: PlanOffer, quantity: number) {
  return {
    planId: offer.id,
    priceFen: offer.priceFen * quantity,
    points: offer.points * quantity,
    paidDays: offer.paidDays,
    ...(quantity > 1 && { quantity }),
  };
}

/** A name that only repeats the points says nothing beside them. */
export function packLabel({ name, points }: PlanOffer): string {
  if (name.replace(/\s/g, '') !== `${points}积分`) return name;
  return pointPackLabels[points] ?? '补充积分';
}

/** One offer for each tier: the selected one where it belongs, else the tier's first. */
export function tierOffers(offers: readonly PlanOffer[], selected: PlanOffer): PlanOffer[] {
  return offers
    .filter((offer) => offer === offers.find(({ name }) => name === offer.name))
    .map((first) => (first.name === selected.name ? selected : first));
}

/** What an offer's points would cost in the cheapest packs, when that is more than its price. */
export function findDiscount(summary: BillingSummary, offer: PlanOffer) {
  const packs = offersOfView(summary, 'points').filter(({ points }) => points > 0);
  if (packs.length === 0) return undefined;
  const packRate = Math.min(...packs.map(({ priceFen, points }) => priceFen / points));
  const packPriceFen = Math.round(packRate * offer.points);
  if (packPriceFen <= offer.priceFen) return undefined;
  return { packPriceFen, tenths: Math.round((100 * offer.priceFen) / packPriceFen) / 10 };
}
