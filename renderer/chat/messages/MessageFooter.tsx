import type { ReactNode } from 'react';
import { classes } from '../../shell/classes.ts';

interface MessageFooterProps {
  /** Stands there while the buttons are hidden, such as the time. */
  resting?: ReactNode;
  className?: string;
  /** What can be done with the message. */
  children: ReactNode;
}

/**
 * The line under a `group/message`: its buttons come while the pointer is in the message or the
 * keyboard in this line. To look for the keyboard in the message, the browser would search all of it
 * whenever its text grows.
 */
export function MessageFooter({ resting, className, children }: MessageFooterProps) {
  return (
    <footer
      className={classes(
        'group/footer grid min-h-6 items-center text-xs text-text-tertiary *:col-start-1 *:row-start-1',
        className,
      )}
    >
      <span className="pointer-events-none flex gap-1.5 tabular-nums group-hover/message:opacity-0 group-has-focus-visible/footer:opacity-0">
        {resting}
      </span>
      <span className="flex items-center gap-3 opacity-0 group-hover/message:opacity-100 group-has-focus-visible/footer:opacity-100">
        {children}
      </span>
    </footer>
  );
}
