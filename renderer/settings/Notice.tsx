/*
 * Draws a warning box with a title, a text and an optional action at its end. The output element
 * has the implicit role "status", a polite live region, so assistive technology can announce
 * changes without interrupting the user.
 */
import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';

interface NoticeProps {
  title: string;
  action?: ReactNode;
  children: ReactNode;
}

/** Says that a choice does not hold yet. */
export function Notice({ title, action, children }: NoticeProps) {
  return (
    <output className="flex items-start gap-2.5 rounded-lg border border-border-warning/40 bg-attention px-4 py-3 text-sm">
      <TriangleAlert
        className="mt-0.5 size-4 shrink-0 text-text-warning"
        strokeWidth={1.75}
        aria-hidden
      />
      <span className="min-w-0 flex-1">
        <b className="block font-semibold">{title}</b>
        <span className="block text-xs text-pretty">{children}</span>
      </span>
      {action}
    </output>
  );
}
