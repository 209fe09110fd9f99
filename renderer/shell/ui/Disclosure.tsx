import { ChevronRight } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { classes } from '../classes.ts';

interface DisclosureProps {
  summary: ReactNode;
  /** Holds until the user opens or closes it. */
  defaultOpen?: boolean;
  hint?: string | undefined;
  chevron?: 'start' | 'end';
  /** Buttons beside the line. */
  actions?: ReactNode;
  className?: string;
  /** What was typed in it stays while it is closed. Without this it is built only while open. */
  keepsContent?: boolean;
  children: ReactNode;
}

export const disclosureLine =
  'flex min-h-7 w-full min-w-0 items-center gap-2 text-left text-sm text-text-secondary';

/** A line that folds out what belongs to it. */
export function Disclosure({
  summary,
  defaultOpen = false,
  hint,
  chevron = 'end',
  actions,
  className,
  keepsContent = false,
  children,
}: DisclosureProps) {
  const contentId = useId();
  const [chosen, setChosen] = useState<boolean>();
  const isOpen = chosen ?? defaultOpen;
  const arrow = (
    <ChevronRight
      aria-hidden
      className={classes(
        'size-3.5 shrink-0 text-text-tertiary transition-transform duration-[120ms] ease-out',
        isOpen && 'rotate-90',
      )}
    />
  );
  return (
    <>
      <div className="flex min-w-0 items-center gap-2">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={keepsContent ? contentId : undefined}
          title={hint}
          className={classes(disclosureLine, 'rounded-sm hover:text-text-primary', className)}
          onClick={() => setChosen(!isOpen)}
        >
          {chevron === 'start' && arrow}
          {summary}
          {chevron === 'end' && <span className="ml-auto">{arrow}</span>}
        </button>
        {actions}
      </div>
      {keepsContent ? (
        <div id={contentId} hidden={!isOpen}>
          {children}
        </div>
      ) : (
        isOpen && children
      )}
    </>
  );
}

/** The end of a form or a page, for what most people do not need. */
export function DisclosureSection({ label, children }: { label: ReactNode; children: ReactNode }) {
  return (
    <div className="border-t pt-3">
      <Disclosure summary={label} chevron="start" keepsContent>
        <div className="grid gap-3 pt-2">{children}</div>
      </Disclosure>
    </div>
  );
}

/** What a line folds out, indented behind a rule. */
export function DisclosureBody({
  className,
  children,
}: {
  className?: string;
  children: ReactNode;
}) {
  return (
    <div className={classes('mb-1.5 ml-[7px] min-w-0 border-l pl-[15px]', className)}>
      {children}
    </div>
  );
}
