import type { ComponentProps } from 'react';

/** Leads to one of the pages that make up a screen. It says itself how it is the current one. */
export function PageTab({
  isCurrent,
  ...rest
}: Omit<ComponentProps<'button'>, 'className'> & { isCurrent: boolean }) {
  return (
    <button
      type="button"
      data-current={isCurrent || undefined}
      className="relative flex h-9 items-center gap-1.5 text-md whitespace-nowrap text-text-secondary hover:text-text-primary data-current:font-semibold data-current:text-text-primary data-current:after:absolute data-current:after:inset-x-0 data-current:after:bottom-0 data-current:after:h-0.5 data-current:after:bg-background-inverse"
      {...rest}
    />
  );
}
