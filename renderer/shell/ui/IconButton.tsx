import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

type IconButtonProps = Omit<ComponentProps<'button'>, 'title'> & {
  /** Shown on hover, and the accessible name unless `aria-label` says more. */
  label: string;
  /** 28 px in bars, 24 px (`sm`) in cards. */
  size?: 'default' | 'sm';
};

/** A button that holds only an icon. `aria-pressed` draws it as switched on. */
export function IconButton({ label, size = 'default', className, ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      data-slot="icon-button"
      aria-label={label}
      title={label}
      className={classes(
        'inline-grid shrink-0 place-items-center text-text-secondary transition-colors duration-[120ms]',
        'hover:bg-background-tertiary hover:text-text-primary disabled:pointer-events-none disabled:opacity-50',
        'aria-pressed:bg-background-tertiary aria-pressed:text-text-primary',
        'aria-expanded:bg-background-tertiary aria-expanded:text-text-primary',
        "[&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4 [&_svg]:stroke-[1.75]",
        size === 'sm'
          ? "size-6 rounded-sm [&_svg:not([class*='size-'])]:size-3.5"
          : 'size-7 rounded-md',
        className,
      )}
      {...rest}
    />
  );
}
