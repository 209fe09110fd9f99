/*
 * Draws an on/off switch in two forms that share their classes: Switch is the working control from
 * Base UI, SwitchMark only its picture. Both show their state through the data-checked attribute,
 * so the same colours and the same knob movement serve both.
 */
import { Switch as BaseSwitch } from '@base-ui/react/switch';
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

const tracks = {
  default: 'bg-border-tertiary data-checked:bg-background-inverse',
  connector: 'bg-slate-400 data-checked:bg-emerald-600',
  mono: 'bg-slate-300 data-checked:bg-neutral-900 dark:bg-slate-600 dark:data-checked:bg-white',
};
/**
 * Needs the same names as `tracks`, since one variant picks from both.
 */
const knobs = {
  default: 'bg-background-primary',
  connector: 'bg-white',
  mono: 'bg-white dark:data-checked:bg-black',
};

const trackClass =
  'inline-flex h-4 w-7 shrink-0 items-center rounded-full p-0.5 transition-colors duration-[120ms]';
/**
 * The track is 7 steps wide, less 0.5 padding at each side and 3 for the knob: that leaves the 3
 * steps it moves.
 */
const knobClass =
  'block size-3 rounded-full transition-transform duration-[120ms] ease-out data-checked:translate-x-3';

type SwitchProps = Omit<ComponentProps<typeof BaseSwitch.Root>, 'className'> & {
  variant?: keyof typeof tracks;
  className?: string | undefined;
};

export function Switch({ variant = 'default', className, ...rest }: SwitchProps) {
  return (
    <BaseSwitch.Root
      data-slot="switch"
      className={classes(
        trackClass,
        'cursor-pointer data-disabled:cursor-not-allowed data-disabled:opacity-50',
        // A larger place to hit than the drawing.
        "relative before:absolute before:-inset-1 before:content-['']",
        tracks[variant],
        className,
      )}
      {...rest}
    >
      <BaseSwitch.Thumb className={classes(knobClass, knobs[variant])} />
    </BaseSwitch.Root>
  );
}
Switch.displayName = 'Switch';

interface SwitchMarkProps {
  checked: boolean;
  variant?: keyof typeof tracks;
}

/** Only the drawing, for a row that is the switch itself. */
export function SwitchMark({ checked, variant = 'default' }: SwitchMarkProps) {
  // The styles ask whether the attribute is there, not what it holds. React leaves out undefined,
  // while false would be written as "false" and still count as checked.
  const state = { 'data-checked': checked ? '' : undefined };
  return (
    <span aria-hidden {...state} className={classes(trackClass, tracks[variant])}>
      <span {...state} className={classes(knobClass, knobs[variant])} />
    </span>
  );
}
