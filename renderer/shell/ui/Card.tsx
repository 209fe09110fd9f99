/*
 * Supplies the parts of a card as styled `div` elements that the caller nests. Each puts the
 * caller's classes after its own and spreads the other props last. The parts share no state;
 * header and action work together through the `data-slot` attribute alone.
 */
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

type CardPartProps = ComponentProps<'div'>;

export function Card({ className, ...rest }: CardPartProps) {
  return (
    <div
      data-slot="card"
      className={classes(
        'flex flex-col gap-3 rounded-lg border bg-background-primary py-3.5 text-text-primary',
        className,
      )}
      {...rest}
    />
  );
}

/**
 * One column by default; a `card-action` inside adds a second, as wide as its content. Changing
 * that slot name breaks the selector.
 */
export function CardHeader({ className, ...rest }: CardPartProps) {
  return (
    <div
      data-slot="card-header"
      className={classes(
        'grid auto-rows-min items-start gap-1 px-4 has-data-[slot=card-action]:grid-cols-[1fr_auto]',
        className,
      )}
      {...rest}
    />
  );
}

export function CardTitle({ className, ...rest }: CardPartProps) {
  return (
    <div
      data-slot="card-title"
      className={classes('text-md leading-tight font-semibold', className)}
      {...rest}
    />
  );
}

export function CardDescription({ className, ...rest }: CardPartProps) {
  return (
    <div
      data-slot="card-description"
      className={classes('text-sm text-text-secondary', className)}
      {...rest}
    />
  );
}

/**
 * Placed in the second column across two rows, beside both title and description.
 */
export function CardAction({ className, ...rest }: CardPartProps) {
  return (
    <div
      data-slot="card-action"
      className={classes(
        'col-start-2 row-span-2 row-start-1 self-start justify-self-end',
        className,
      )}
      {...rest}
    />
  );
}

export function CardContent({ className, ...rest }: CardPartProps) {
  return <div data-slot="card-content" className={classes('px-4', className)} {...rest} />;
}
