import type { ReactNode } from 'react';

/** What went wrong, above what it concerns. */
export function Failure({ children }: { children: ReactNode }) {
  return (
    <p
      role="alert"
      className="rounded-md border border-border-danger/40 bg-background-danger/10 px-3 py-2 text-sm wrap-anywhere text-text-danger"
    >
      {children}
    </p>
  );
}
