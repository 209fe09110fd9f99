import { ChevronRight } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classes } from '../../shell/classes.ts';

export function FoldArrow({ isOpen }: { isOpen: boolean }) {
  return (
    <ChevronRight
      aria-hidden
      className={classes('size-3.5 shrink-0 text-text-tertiary', isOpen && 'rotate-90')}
    />
  );
}

export function TreeRow({ className, ...rest }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={classes(
        'flex h-7 w-full min-w-0 items-center gap-1.5 rounded-sm px-1.5 text-left text-sm -outline-offset-1 [text-autospace:no-autospace]',
        'hover:bg-background-tertiary aria-[current=true]:bg-background-tertiary',
        className,
      )}
      {...rest}
    />
  );
}

export function TreeNote({ children }: { children: string }) {
  return <p className="py-1 pr-1.5 pl-6.5 text-xs text-text-tertiary">{children}</p>;
}
