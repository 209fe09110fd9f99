/*
 * Shows a short notice as one small, muted paragraph.
 */
import type { ReactNode } from 'react';

export function InlineNotice({ children }: { children: ReactNode }) {
  return <p className="text-xs text-pretty text-text-secondary">{children}</p>;
}
