/*
 * Gives popovers a list whose entries are walked with the arrow keys. The list holds one key
 * handler for everything in it: the handler looks up the enabled items and text fields at the
 * moment of the key press, so entries can come and go without registering. Items take part through
 * the attribute that they carry, while headings and dividers are passed over.
 */
import { Check } from 'lucide-react';
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { classes } from '../shell/classes.ts';
import { isComposing } from '../shell/ui/keys.ts';

const ENTRY = '[data-pick-item]:enabled, input';

/** The arrow keys walk the entries and the text field of a list, round and round. */
function walkEntries(event: KeyboardEvent<HTMLElement>): void {
  if (event.defaultPrevented || isComposing(event)) return;
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  // The order is that of the document, and hidden entries are dropped because they could not take
  // the focus.
  const all = event.currentTarget.querySelectorAll<HTMLElement>(ENTRY);
  const entries = [...all].filter((entry) => entry.checkVisibility());
  if (entries.length === 0) return;
  const index = entries.findIndex((entry) => entry === document.activeElement);
  // With three entries, down from the last gives 3 % 3 = 0, the first; up from the first gives -1,
  // which `at` reads as the last. With no entry focused the index is -1: down gives 0, and up is
  // held at -1 because -2 would skip the last.
  const next = index < 0 && step < 0 ? -1 : index + step;
  entries.at(next % entries.length)?.focus();
  event.preventDefault();
  event.stopPropagation();
}

/** A list in a popover that may also hold a text field, which a menu could not. */
export function PickList({ className, ...rest }: ComponentProps<'div'>) {
  // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of its entries
  return <div onKeyDown={walkEntries} className={className} {...rest} />;
}

type PickItemProps = ComponentProps<'button'> & {
  isCurrent?: boolean;
};

/**
 * `rest` comes last, so a caller's attributes win over those set here.
 */
export function PickItem({ isCurrent, className, children, ...rest }: PickItemProps) {
  return (
    <button
      type="button"
      data-pick-item
      aria-current={isCurrent || undefined}
      className={classes(
        'flex min-h-[30px] w-full min-w-0 items-center gap-2 rounded-sm px-2 py-1 text-left text-sm',
        'not-disabled:hover:bg-background-secondary aria-expanded:bg-background-secondary focus-visible:bg-background-secondary focus-visible:shadow-none focus-visible:outline-none disabled:opacity-50',
        '[&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:stroke-[1.75] [&>svg]:text-text-secondary',
        className,
      )}
      {...rest}
    >
      {children}
      {isCurrent && <Check aria-hidden className="ml-auto" />}
    </button>
  );
}

export function PickHeading({ children }: { children: ReactNode }) {
  return <p className="px-2 py-1 text-xs text-text-tertiary">{children}</p>;
}

export function PickDivider() {
  return <hr className="-mx-1 my-1" />;
}
