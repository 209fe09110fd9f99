/*
 * Lays out the buying side of the shop: the first-purchase card, a notice about an unpaid trial
 * order, the cards of the current view and the checkout. The view and the chosen offer id come
 * from the shop's state and are resolved against the billing summary, so the checkout appears once
 * they yield a purchase.
 */
import type { BillingSummary } from '../../../shared/commerce.ts';
import { useStore } from '../../lib/store.ts';
import { findPurchase, offersOfView, TRIAL_PLAN_ID } from './offers.ts';
import { FirstPurchasePackCard, PendingTrialButton, PointPackCards } from './PackCards.tsx';
import { PlanTierCards } from './PlanTierCards.tsx';
import { PointsCheckout } from './PointsCheckout.tsx';
import type { Shop } from './shop.ts';

/** The packs or the plans, and the checkout of the one that is chosen. */
export function OffersView({ shop, summary }: { shop: Shop; summary: BillingSummary }) {
  const { view, offerId, isBusy } = useStore(shop.state);
  const { trialPlan, orders } = summary;
  const purchase = findPurchase(summary, view, offerId);
  // The capital letter matters: JSX would take a lowercase name for an HTML tag.
  const Cards = view === 'points' ? PointPackCards : PlanTierCards;
  // Disabling the fieldset blocks the cards and the checkout's controls together while the shop is
  // busy.
  return (
    <fieldset disabled={isBusy} className="flex min-w-0 grow flex-col gap-3">
      {trialPlan && (
        <FirstPurchasePackCard
          offer={trialPlan}
          isSelected={purchase?.isTrial ?? false}
          onSelect={() => {
            // This card is also shown above the plans, so a click switches to the packs as well as
            // selecting the trial.
            shop.showView('points');
            shop.select(trialPlan.id);
          }}
        />
      )}
      {orders.some(({ planId, state }) => planId === TRIAL_PLAN_ID && state === 'pending') && (
        <PendingTrialButton onClick={() => shop.showView('orders')} />
      )}
      <Cards
        summary={summary}
        offers={offersOfView(summary, view)}
        selected={purchase?.offer}
        onSelect={(id) => shop.select(id)}
      />
      {purchase && (
        <PointsCheckout shop={shop} purchase={purchase} wechatEnabled={summary.wechatEnabled} />
      )}
    </fieldset>
  );
}
