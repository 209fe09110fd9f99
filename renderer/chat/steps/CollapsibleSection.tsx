/*
 * Wraps content in a small disclosure with a label that is cut off when it is too long.
 */
import type { ReactNode } from 'react';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';

interface CollapsibleSectionProps {
  label: ReactNode;
  /** Holds until the user opens or closes the section. */
  isStartExpanded?: boolean;
  children: ReactNode;
}

export function CollapsibleSection({
  label,
  isStartExpanded = false,
  children,
}: CollapsibleSectionProps) {
  // The open state belongs to Disclosure: isStartExpanded goes in as its default, and this
  // component is not told when the user changes it.
  return (
    <section className="min-w-0">
      <Disclosure
        defaultOpen={isStartExpanded}
        className="text-xs"
        summary={<span className="flex min-w-0 items-center gap-2 truncate">{label}</span>}
      >
        {children}
      </Disclosure>
    </section>
  );
}
