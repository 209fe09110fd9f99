import type { Double } from './contract.ts';

/** The services that `npm start -- --doubles` plays. */
export const doubles: readonly (() => Double)[] = [];
