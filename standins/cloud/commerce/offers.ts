/**
 * Holds the price list of the shop: point packs, paid plans, a trial pack and redeem codes. Prices
 * are in fen, and paidDays is present only on plans, which is how the membership code tells them
 * from packs. The ids are built from points or days, and orders refer to offers by them.
 */
export interface Offer {
  id: string;
  name: string;
  priceFen: number;
  points: number;
  paidDays?: number;
  cadence: string;
}

export const MAX_PACK_QUANTITY = 20;

const pack = (points: number, priceFen: number): Offer => ({
  id: `pack-${points}`,
  name: `${points} 积分`,
  priceFen,
  points,
  cadence: 'once',
});

/** A longer period costs fewer months than it has. */
const periods = [
  { paidDays: 30, months: 1, monthsPaid: 1 },
  { paidDays: 90, months: 3, monthsPaid: 2.8 },
  { paidDays: 365, months: 12, monthsPaid: 10 },
];

/**
 * For the basic plan of 90 days, 3,900 × 2.8 gives 10,920 fen, while the points are for all three
 * months: 6,600.
 */
const tier = (id: string, name: string, monthlyFen: number, monthlyPoints: number): Offer[] =>
  periods.map(({ paidDays, months, monthsPaid }) => ({
    id: `${id}-${paidDays}`,
    name,
    priceFen: Math.round(monthlyFen * monthsPaid),
    points: monthlyPoints * months,
    paidDays,
    cadence: 'period',
  }));

export const offers: Offer[] = [
  pack(200, 400),
  pack(1_000, 2_000),
  pack(5_000, 9_500),
  ...tier('basic', '示例标准版', 3_900, 2_200),
  ...tier('plus', '示例专业版', 9_900, 6_500),
  ...tier('max', '示例旗舰版', 19_900, 15_000),
];

export const trialOffer: Offer = {
  id: 'new-user-trial-500',
  name: '示例新人体验包',
  priceFen: 190,
  points: 500,
  cadence: 'once',
};

/** The points of each code; an account can use it once. */
export const redeemCodes = new Map([['ORVANE-DEMO', 300]]);
