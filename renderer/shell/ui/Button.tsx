/*
 * Builds the class string of a button from variant, size and shape, and draws a native button with
 * it. `Button` passes its style props to `buttonVariants` and spreads the rest on the element. The
 * function is exported too, so another element can wear the same look.
 */
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

export type ButtonVariant = 'default' | 'destructive' | 'outline' | 'secondary' | 'ghost' | 'link';
export type ButtonSize = 'xs' | 'sm' | 'default' | 'lg';
export type ButtonShape = 'pill' | 'round';

/**
 * The transparent border takes up its pixel in every variant, so `outline` only has to colour it
 * and stays the same size. An icon gets `size-4` unless it carries a `size-` class of its own.
 */
const base =
  'inline-flex shrink-0 items-center justify-center gap-2 whitespace-nowrap border border-transparent ' +
  'text-sm cursor-pointer select-none transition-colors duration-[120ms] ' +
  'disabled:pointer-events-none disabled:opacity-50 ' +
  'aria-invalid:border-border-danger aria-invalid:outline aria-invalid:outline-ring-danger ' +
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4 [&_svg]:stroke-[1.75]";

const variants: Record<ButtonVariant, string> = {
  default:
    'bg-background-inverse text-text-inverse shadow-sm hover:bg-background-inverse/90 aria-expanded:bg-background-inverse/90',
  destructive:
    'bg-danger-fill text-white shadow-sm hover:bg-danger-fill/90 dark:hover:bg-danger-fill/85',
  outline:
    'border-border-secondary bg-background-primary text-text-primary hover:bg-background-secondary aria-expanded:bg-background-secondary',
  secondary:
    'bg-background-tertiary text-text-primary hover:bg-background-tertiary/80 aria-expanded:bg-background-tertiary/80',
  ghost:
    'text-text-secondary hover:bg-background-secondary hover:text-text-primary aria-expanded:bg-background-secondary aria-expanded:text-text-primary',
  link: 'text-text-inverse underline-offset-4 hover:underline',
};

/**
 * Both shapes of a size share one height: `sm` is `h-8` as a pill and `size-8` when round. The
 * `xs` entries repeat the icon selector of `base` to shrink icons further, so they have to come
 * after it.
 */
const sizes: Record<ButtonSize, Record<ButtonShape, string>> = {
  xs: {
    pill: "h-6 gap-1 px-2 text-xs rounded-sm [&_svg:not([class*='size-'])]:size-3 [&_svg]:stroke-2",
    round: "size-6 p-0 [&_svg:not([class*='size-'])]:size-3 [&_svg]:stroke-2",
  },
  sm: { pill: 'h-8 gap-1.5 px-4 has-[>svg]:px-3', round: 'size-8 p-0' },
  default: { pill: 'h-9 px-4 py-2', round: 'size-9 p-0' },
  lg: { pill: 'h-10 px-6 text-md', round: 'size-10 p-0' },
};

interface ButtonStyle {
  variant?: ButtonVariant | undefined;
  size?: ButtonSize | undefined;
  shape?: ButtonShape | undefined;
  className?: string | undefined;
}

/** The style classes of a button; the caller's own come last and win. */
export function buttonVariants({
  variant = 'default',
  size = 'default',
  shape = 'pill',
  className,
}: ButtonStyle = {}): string {
  const corners = shape === 'round' ? 'rounded-full' : 'rounded-md';
  // Later classes are meant to win: an `xs` pill gets `rounded-md` from `corners`, then
  // `rounded-sm` from its size.
  return classes(base, corners, variants[variant], sizes[size][shape], className);
}

export type ButtonProps = Omit<ComponentProps<'button'>, 'className'> & ButtonStyle;

/**
 * Style props left out arrive as undefined, which sets off the defaults in `buttonVariants`.
 * `rest` follows `type="button"`, so a form can still ask for `submit`.
 */
export function Button({ variant, size, shape, className, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      data-slot="button"
      className={buttonVariants({ variant, size, shape, className })}
      {...rest}
    />
  );
}
