/*
 * Styles the native `progress` element as a thin rounded bar; `value` and `max` pass straight
 * through to it.
 */
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

export const ProgressBar = ({ className, ...rest }: ComponentProps<'progress'>) => (
  <progress
    className={classes(
      'h-1 w-full overflow-hidden rounded-full [&::-webkit-progress-bar]:bg-background-tertiary [&::-webkit-progress-value]:bg-text-success',
      className,
    )}
    {...rest}
  />
);
