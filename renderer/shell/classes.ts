import { extendTailwindMerge } from 'tailwind-merge';

/** Joins style classes; of two that set the same thing, the later wins. Skips falsy values. */
export const classes = extendTailwindMerge({
  extend: {
    theme: {
      text: [
        'md',
        'heading-xs',
        'heading-sm',
        'heading-md',
        'heading-lg',
        'heading-xl',
        'heading-2xl',
        'heading-3xl',
      ],
    },
  },
});
