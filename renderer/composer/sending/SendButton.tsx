import { ArrowUp } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classes } from '../../shell/classes.ts';

/** The round button that sends what is in a composer; its arrow gives way to `children`. */
export function SendButton({ className, children, ...rest }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={classes(
        'group grid size-7 shrink-0 place-items-center rounded-full bg-background-tertiary text-text-primary',
        'transition-colors duration-[120ms] not-disabled:hover:bg-border-secondary disabled:cursor-not-allowed',
        className,
      )}
      {...rest}
    >
      {children || (
        <ArrowUp aria-hidden strokeWidth={2.25} className="size-4 group-disabled:opacity-60" />
      )}
    </button>
  );
}
