import type { ComponentProps } from 'react';
import { detectTextDirection } from '../chat/textDirection.ts';
import { classes } from '../shell/classes.ts';

/** As much of a long text as its direction is read from. */
const OPENING = 200;

type ComposerTextareaProps = Omit<ComponentProps<'textarea'>, 'value'> & { value: string };

/** The text box of a composer. It grows with its text up to 240 px; a class sets the least height. */
export function ComposerTextarea({ value, className, ...rest }: ComposerTextareaProps) {
  return (
    <textarea
      rows={1}
      value={value}
      dir={detectTextDirection(value.slice(0, OPENING))}
      className={classes(
        'block field-sizing-content max-h-60 min-h-[52px] w-full resize-none overflow-y-auto border-0 bg-transparent py-0.5',
        'text-md leading-[22px] text-text-primary caret-accent-ink shadow-none outline-none',
        className,
      )}
      {...rest}
    />
  );
}
