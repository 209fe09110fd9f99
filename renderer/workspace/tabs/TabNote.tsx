import type { ReactNode } from 'react';

/** One line in place of a tab's content: that it is on its way or, as an alert, why there is none. */
export function TabNote({ isAlert = false, children }: { isAlert?: boolean; children: ReactNode }) {
  return (
    <p
      role={isAlert ? 'alert' : 'status'}
      className="m-auto px-6 py-8 text-center text-sm text-pretty text-text-secondary"
    >
      {children}
    </p>
  );
}
