import { ChevronUp } from 'lucide-react';
import { classes } from '../../shell/classes.ts';

/** Points to the right, and down when open. `size` counts steps of 0.25 rem. */
export function ExpandChevron({ size, isExpanded }: { size: number; isExpanded: boolean }) {
  return (
    <ChevronUp
      aria-hidden
      style={{ width: `${size * 0.25}rem`, height: `${size * 0.25}rem` }}
      className={classes(
        'shrink-0 text-text-tertiary transition-transform duration-[120ms] ease-out',
        isExpanded ? 'rotate-180' : 'rotate-90',
      )}
    />
  );
}
