/*
 * Gives the products of a turn a common look: a button with icon, name and caption, and a grid
 * that arranges such buttons.
 */
import { ArrowUpRight } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';

/**
 * Other button props are spread after the built-in ones, so a `className` passed in replaces the
 * whole styling instead of adding to it.
 */
interface DeliveryCardProps extends ComponentProps<'button'> {
  icon: ReactNode;
  caption: string;
}

/** One thing that a turn delivered, under the name given as children; pressing it opens it. */
export function DeliveryCard({ icon, caption, children, ...rest }: DeliveryCardProps) {
  return (
    <button
      type="button"
      className="flex h-13 min-w-0 items-center gap-2.5 rounded-lg border bg-background-primary px-3 text-left text-sm transition-colors duration-[120ms] hover:bg-background-secondary"
      {...rest}
    >
      {icon}
      <span className="min-w-0 flex-1">
        <b className="block truncate">{children}</b>
        <small className="block truncate text-xs leading-4 text-text-secondary tabular-nums">
          {caption}
        </small>
      </span>
      <span className="flex shrink-0 items-center gap-0.5 text-xs text-text-secondary">
        打开 <ArrowUpRight aria-hidden className="size-3" />
      </span>
    </button>
  );
}

/**
 * Hidden when it has no children, so an empty list leaves no margin. Columns are at least 216px
 * wide, or the full width where there is less room.
 */
export function DeliveryCards({ children }: { children: ReactNode }) {
  return (
    <div className="mt-2 grid grid-cols-[repeat(auto-fit,minmax(min(216px,100%),1fr))] gap-2 empty:hidden">
      {children}
    </div>
  );
}
