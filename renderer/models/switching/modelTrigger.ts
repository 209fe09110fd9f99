import { createOffers } from '../../lib/offers.ts';

/** The model in the composer's bottom bar, which opens a menu or the cloud model picker. */
export const modelTriggerClass =
  'inline-flex h-7 max-w-64 min-w-[52px] shrink items-center gap-[5px] rounded-md px-2 text-xs text-text-secondary transition-colors duration-[120ms] ' +
  'hover:bg-background-tertiary hover:text-text-primary aria-expanded:bg-background-tertiary aria-expanded:text-text-primary disabled:pointer-events-none disabled:opacity-50';

/** Opens the menu in which the model of a chat is chosen; the keys are sessions. */
export const modelMenus = createOffers();
