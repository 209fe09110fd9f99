import { ChevronRight } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';

/** A line that shows and hides what most people do not need. What was typed there stays. */
export function Disclosure({ label, children }: { label: ReactNode; children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  const contentId = useId();
  return (
    <div className="border-t pt-3">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={contentId}
        className="group -ml-1 flex h-8 items-center gap-1 rounded-md pr-2 text-text-secondary hover:text-text-primary"
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronRight aria-hidden className="size-4 stroke-[1.75] group-aria-expanded:rotate-90" />
        {label}
      </button>
      <div id={contentId} hidden={!isOpen} className="grid gap-3 pt-2">
        {children}
      </div>
    </div>
  );
}
