import type { SomeMessages } from './serve.ts';

/** Nobody hears of a message that goes nowhere, so these say nothing. */
export const missingMessages = {
  registerVideo: () => undefined,
  videoResult: () => undefined,
} satisfies SomeMessages;
