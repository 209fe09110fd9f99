/*
 * Checks the pure rules that turn a billing summary into a purchase, tier cards, a discount and a
 * pack label. Each case builds a small summary from the same pack, so a row shows only what
 * differs.
 */
import { expect, test } from 'vitest';
import type { BillingSummary, PlanOffer } from '../../../shared/commerce.ts';
import { findDiscount, findPurchase, packLabel, tierOffers } from './offers.ts';

/**
 * Costs 2 fen a point. Without `paidDays` and with the cadence `once` it counts as a one-time
 * pack.
 */
const pack: PlanOffer = {
  id: 'p',
  name: '1000 积分',
  priceFen: 2_000,
  points: 1_000,
  cadence: 'once',
};
/**
 * Keeps the pack's cadence, so `paidDays` alone makes it a plan. The id joins name and days, as in
 * `A30`.
 */
const plan = (name: string, paidDays: number, priceFen = 1_500): PlanOffer => {
  return { ...pack, id: `${name}${paidDays}`, name, paidDays, priceFen };
};
const summaryOf = (plans: PlanOffer[], more: Partial<BillingSummary> = {}): BillingSummary => {
  const entitlements = { active: false, points: 0 };
  return { plans, orders: [], wechatEnabled: true, entitlements, ...more };
};

// The smallest limit wins. A pack of 200,000,000 fen exceeds the 100,000,000 fen of one order, so
// none fits; of 3,000,000 points, three fit into 10,000,000.
test.each([
  ['no maximum', {}, undefined, 1],
  ["the cloud's maximum", {}, 20, 20],
  ['99 units', {}, 500, 99],
  ['a million yuan', { priceFen: 200_000_000 }, 20, 0],
  ['ten million points', { points: 3_000_000 }, 20, 3],
])('the quantity of a pack is limited by %s', (_case, more, maxPackQuantity, limit) => {
  const summary = summaryOf([{ ...pack, ...more }], { maxPackQuantity });
  expect(findPurchase(summary, 'points', undefined)?.quantityLimit).toBe(limit);
});

// Without a choice the trial goes before the packs. In `plans` the id `p` is not on offer, so the
// first plan is taken.
test.each([
  ['points', undefined, 'trial', 1],
  ['points', 'p', 'p', 20],
  ['plans', 'p', 'A30', 1],
] as const)('in %s with %s chosen, the checkout is about %s', (view, chosen, id, quantityLimit) => {
  const more = { trialPlan: { ...pack, id: 'trial' }, maxPackQuantity: 20 };
  const purchase = findPurchase(summaryOf([plan('A', 30), pack], more), view, chosen);
  expect(purchase).toMatchObject({ offer: { id }, quantityLimit });
});

test('a tier has one card, which follows the chosen period', () => {
  const chosen = plan('A', 90);
  const cards = tierOffers([plan('A', 30), plan('B', 30), chosen, plan('B', 90)], chosen);
  expect(cards.map(({ id }) => id)).toEqual(['A90', 'B30']);
});

// 1000 points cost 2000 fen in the cheapest pack, and 1500 / 2000 gives 7.5 tenths. An equal price
// is no discount.
test.each([
  [
    [pack, { ...pack, points: 0 }, { ...pack, points: 10 }],
    1_500,
    { packPriceFen: 2_000, tenths: 7.5 },
  ],
  [[pack], 2_000, undefined],
  [[], 1_500, undefined],
])('only a plan below the cheapest pack rate shows a discount', (packs, priceFen, discount) => {
  expect(findDiscount(summaryOf(packs), plan('A', 30, priceFen))).toEqual(discount);
});

// Spaces are ignored, so `1000 积分` counts as a repetition. 7 points have no label of their own and
// get the general one.
test('a pack that is named after its points gets a label instead', () => {
  const packs = [pack, { ...pack, name: '7积分', points: 7 }, { ...pack, name: '节日包' }];
  expect(packs.map(packLabel)).toEqual(['灵活补充', '补充积分', '节日包']);
});
