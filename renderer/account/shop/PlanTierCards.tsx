/*
 * Draws the plans as two rows of buttons: one card for each tier, then the periods of the selected
 * tier. Both rows hand the chosen offer's id to `onSelect` and keep no state of their own, so the
 * highlight follows the `selected` prop alone. Without a selected offer, three fixed cards take
 * their place and nothing can be clicked. Both kinds of card share the border rule and the list of
 * facts.
 */
import { Check } from 'lucide-react';
import { type BillingSummary, planDisplayName, type PlanOffer } from '../../../shared/commerce.ts';
import { classes } from '../../shell/classes.ts';
import { formatPoints, formatYuan } from './formats.ts';
import { OfferButton, type OfferCardsProps, offerCardStyle } from './OfferButton.tsx';
import { findDiscount, tierOffers } from './offers.ts';

/**
 * Places count from 0, so the third card gets the warning border, whether it shows an offer or
 * only fills the page.
 */
const GOLD_PLACE = 2;
/** The ground of what waits for the user is not for praise. */
const tierStyle = (place: number) =>
  classes('flex flex-col gap-1', place === GOLD_PLACE && 'border-border-warning/55');

/**
 * Offers with the same name form a tier. The cards are compared by identity, which works because
 * `tierOffers` puts the `selected` object itself in its tier's place. With A for 30 and 90 days
 * and B for 30, choosing A90 gives the cards A90 and B30, and below them both periods of A.
 */
export function PlanTierCards({ summary, offers, selected, onSelect }: OfferCardsProps) {
  if (!selected) return <NoPlansOnSale summary={summary} />;
  return (
    <>
      <div className="grid grid-cols-3 gap-2">
        {tierOffers(offers, selected).map((offer, place) => (
          <OfferButton
            key={offer.name}
            isSelected={offer === selected}
            className={tierStyle(place)}
            onClick={() => onSelect(offer.id)}
          >
            <TierFacts summary={summary} offer={offer} />
          </OfferButton>
        ))}
      </div>
      <div className="flex flex-wrap gap-2">
        {offers
          .filter(({ name }) => name === selected.name)
          .map(({ id, paidDays, priceFen }) => (
            <OfferButton
              key={id}
              isSelected={id === selected.id}
              className="flex gap-3 rounded-md py-1.5"
              onClick={() => onSelect(id)}
            >
              <span>{paidDays ? `${paidDays} 天` : '按月购买'}</span>
              <span className="text-text-secondary">{formatYuan(priceFen)}</span>
            </OfferButton>
          ))}
      </div>
    </>
  );
}

function TierFacts({ summary, offer }: { summary: BillingSummary; offer: PlanOffer }) {
  // With the cheapest pack at 2 fen a point, 1000 points for 1500 fen show ¥20 struck out and 7.5
  // 折.
  const discount = findDiscount(summary, offer);
  // A missing or zero period, or zero points, drops its line instead of showing a 0.
  const facts = [
    ...(offer.paidDays ? [`会员有效期 ${offer.paidDays} 天`] : []),
    ...(offer.points > 0 ? [`到账 ${formatPoints(offer.points)} 积分`] : []),
    '一次支付，不自动续费',
  ];
  // The badge compares names, so it stays on the tier whichever period is chosen.
  return (
    <>
      <span className="flex items-baseline justify-between gap-2">
        <b className="text-md">{offer.name}</b>
        {offer.name === planDisplayName(summary) && (
          <span className="shrink-0 text-xs text-text-success">当前套餐</span>
        )}
      </span>
      <span className="flex flex-wrap items-baseline gap-x-2 text-xs">
        <b className="text-heading-lg">{formatYuan(offer.priceFen)}</b>
        {discount && (
          <>
            <s className="text-text-tertiary" title="按积分包单价折算">
              {formatYuan(discount.packPriceFen)}
            </s>
            <span className="text-text-warning">{discount.tenths} 折</span>
          </>
        )}
      </span>
      <Facts facts={facts} />
    </>
  );
}

/**
 * The text is also the React key, so one card must not repeat a fact.
 */
function Facts({ facts }: { facts: string[] }) {
  return (
    <span className="grid text-xs text-text-secondary">
      {facts.map((fact) => (
        <span key={fact} className="flex items-center gap-1.5">
          <Check className="size-3 shrink-0" aria-hidden />
          {fact}
        </span>
      ))}
    </span>
  );
}

function NoPlansOnSale({ summary }: { summary: BillingSummary }) {
  // In each row the name and the note come first and all the rest are facts. The note is the
  // card's key, so no two may be alike.
  const cards = [
    [planDisplayName(summary), '当前套餐', '使用个人积分', '按需购买积分包', '兑换积分或会员权益'],
    ['个人会员', '暂无在售套餐', '按套餐有效期使用', '上架后可查看积分和价格'],
    ['企业团队', '联系企业管理员加入', '团队共享额度', '企业知识库', '多代理团队协作'],
  ];
  return (
    <>
      <div className="grid grid-cols-3 gap-2">
        {cards.map(([name, note, ...facts], place) => (
          <div key={note} className={classes(offerCardStyle, tierStyle(place))}>
            <b className="text-md">{name}</b>
            <span className="mb-1">{note}</span>
            <Facts facts={facts} />
          </div>
        ))}
      </div>
      <p className="text-xs text-text-tertiary">目前可以购买积分包，或使用已有兑换码。</p>
    </>
  );
}
