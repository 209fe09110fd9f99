import type { ComponentProps } from 'react';
import { classes } from '../shell/classes.ts';

/** The card around a composer; what asks the user before the next message stands in it, too. */
export function ChatCard({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      className={classes(
        'ov-chat-card overflow-hidden rounded-xl border border-border-secondary bg-background-primary shadow-md',
        'focus-within:border-border-tertiary',
        className,
      )}
      {...rest}
    />
  );
}
