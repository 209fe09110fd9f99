/** A small button with a label and a chevron, as they stand in the rows of a composer or a form. */
export const pickClass =
  'inline-flex h-7 min-w-0 items-center gap-[5px] rounded-md px-2 text-xs text-text-secondary transition-colors duration-[120ms] ' +
  'not-disabled:hover:bg-background-tertiary not-disabled:hover:text-text-primary aria-expanded:bg-background-tertiary disabled:opacity-50';
