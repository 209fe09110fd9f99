import type { ReactNode } from 'react';
import { classes } from '../../shell/classes.ts';

/** A sheet of paper on the panel's ground, which scrolls. */
export function DocumentPage({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-3 pt-px pb-3">
      <div
        className={classes(
          'min-h-full rounded-[8px] bg-background-primary p-7 shadow-sm ring-1 ring-border-primary',
          className,
        )}
      >
        {children}
      </div>
    </div>
  );
}
