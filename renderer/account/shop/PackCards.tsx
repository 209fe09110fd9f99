/*
 * Cards for the point packs and for the first-purchase offer, and the notice that a trial order is
 * unpaid. They hold no state of their own: the selection comes in as props, and clicks go out
 * through the handlers. The two kinds of offer card share OfferButton, so they show a selection
 * alike.
 */
import { Check, Coins, Gift } from 'lucide-react';
import type { PlanOffer } from '../../../shared/commerce.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { formatPoints, formatYuan } from './formats.ts';
import { OfferButton, type OfferCardsProps } from './OfferButton.tsx';
import { packLabel } from './offers.ts';

export function PointPackCards({ summary, offers, selected, onSelect }: OfferCardsProps) {
  if (offers.length === 0) {
    // With a trial plan the page already shows its card above this place, so a message that no
    // packs are on sale would contradict it.
    return summary.trialPlan ? null : (
      <EmptyState icon={Coins} title="暂无在售积分包" className="m-auto" />
    );
  }
  // With nothing selected, `selected?.id` is undefined, equals no offer's id, and leaves the cards
  // unpressed.
  return (
    <>
      <div className="grid grid-cols-3 gap-2">
        {offers.map((offer) => (
          <OfferButton
            key={offer.id}
            isSelected={offer.id === selected?.id}
            className="grid gap-1 py-4"
            onClick={() => onSelect(offer.id)}
          >
            <span>
              <b className="text-heading-lg">{formatPoints(offer.points)}</b> 积分
            </span>
            <span className="text-md">{formatYuan(offer.priceFen)}</span>
            <span className="text-xs text-text-tertiary">{packLabel(offer)}</span>
          </OfferButton>
        ))}
      </div>
      <p className="text-xs text-text-tertiary">
        积分包一次购买，不自动续费。积分到账个人账户，不计入企业共享额度。
      </p>
    </>
  );
}

interface FirstPurchaseProps {
  offer: PlanOffer;
  isSelected: boolean;
  onSelect: () => void;
}

export function FirstPurchasePackCard({ offer, isSelected, onSelect }: FirstPurchaseProps) {
  // The check mark is hidden from screen readers because OfferButton already announces the
  // selection through `aria-pressed`.
  return (
    <OfferButton
      isSelected={isSelected}
      className="flex items-center gap-3 py-2"
      onClick={onSelect}
    >
      <Gift className="size-4 shrink-0 text-text-secondary" strokeWidth={1.75} aria-hidden />
      <b>
        {offer.name} · {formatPoints(offer.points)} 积分
      </b>
      <span className="flex-1 text-xs text-text-tertiary">
        新账号首次付费专享，每个账号限购一次
      </span>
      {isSelected && <Check className="size-4 shrink-0" strokeWidth={1.75} aria-hidden />}
      <b className="text-md">{formatYuan(offer.priceFen)}</b>
    </OfferButton>
  );
}

/**
 * Starts no payment itself; in OffersView the click leads to the orders.
 */
export function PendingTrialButton({ onClick }: { onClick: () => void }) {
  return (
    <Button
      variant="outline"
      size="sm"
      className="justify-between rounded-lg border-border-warning/55 bg-attention"
      onClick={onClick}
    >
      <span>新人体验套餐待付款</span>
      <span>查看订单 ›</span>
    </Button>
  );
}
