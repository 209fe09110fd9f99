import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

/** A bar that stands for a line not loaded yet; only on the first load. */
export function Skeleton({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="skeleton"
      aria-hidden
      className={classes(
        'h-3 animate-[ov-pulse_1.6s_ease-in-out_infinite] rounded-sm bg-background-tertiary',
        className,
      )}
      {...rest}
    />
  );
}
