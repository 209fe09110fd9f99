/*
 * A toggle button in the shape of a card for offers in the shop, with the props that lists of such
 * cards take. The selection is given as `aria-pressed`, and the selected look hangs on that
 * attribute, so the two cannot drift apart.
 */
import type { ComponentProps } from 'react';
import type { BillingSummary, PlanOffer } from '../../../shared/commerce.ts';
import { classes } from '../../shell/classes.ts';

export const offerCardStyle = 'rounded-lg border px-4 py-3 text-left text-sm';

type OfferButtonProps = ComponentProps<'button'> & { isSelected: boolean };

/**
 * The caller's classes join the shared ones, while `rest` comes last and can replace the
 * attributes set before it.
 */
export function OfferButton({ isSelected, className, ...rest }: OfferButtonProps) {
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      className={classes(
        offerCardStyle,
        'cursor-pointer tabular-nums transition-colors duration-[120ms] hover:border-border-tertiary',
        'disabled:pointer-events-none disabled:opacity-50',
        'aria-pressed:border-border-inverse aria-pressed:inset-ring aria-pressed:inset-ring-border-inverse',
        className,
      )}
      {...rest}
    />
  );
}

export interface OfferCardsProps {
  summary: BillingSummary;
  offers: readonly PlanOffer[];
  selected: PlanOffer | undefined;
  onSelect: (offerId: string) => void;
}
