import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes } from '../classes.ts';

interface EmptyStateProps {
  icon: LucideIcon;
  title: ReactNode;
  /** What belongs here, or what happened. */
  children?: ReactNode;
  /** Small buttons: the next step. */
  actions?: ReactNode;
  className?: string;
}

/** Stands where nothing is to show yet, or where loading failed. */
export function EmptyState({ icon: Icon, title, children, actions, className }: EmptyStateProps) {
  return (
    <div
      data-slot="empty-state"
      className={classes(
        'grid justify-items-center gap-1 px-3 py-5 text-center text-sm text-text-secondary',
        className,
      )}
    >
      <Icon className="mb-1 size-5 text-text-tertiary" strokeWidth={1.5} aria-hidden />
      <b className="text-text-primary">{title}</b>
      {children && <div>{children}</div>}
      {actions && <div className="mt-2 flex flex-wrap justify-center gap-2">{actions}</div>}
    </div>
  );
}
