/*
 * Draws a small inline label whose tone sets its colour, `neutral` if none is given.
 */
import type { ReactNode } from 'react';
import { classes } from '../classes.ts';

/**
 * The keys are also the type of `tone`, so an entry added here becomes a valid prop value.
 */
const tones = {
  neutral: 'text-text-secondary',
  info: 'border-current text-text-info',
  success: 'border-current text-text-success',
  warning: 'border-current text-text-warning',
  danger: 'border-current text-text-danger',
};

interface BadgeProps {
  tone?: keyof typeof tones;
  children: ReactNode;
}

export function Badge({ tone = 'neutral', children }: BadgeProps) {
  return (
    <span
      className={classes(
        'inline-block shrink-0 rounded-sm border px-1.5 text-xs font-normal whitespace-nowrap',
        tones[tone],
      )}
    >
      {children}
    </span>
  );
}
