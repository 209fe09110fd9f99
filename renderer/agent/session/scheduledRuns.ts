import { createStore } from '../../lib/store.ts';

/** The sessions of scheduled tasks that this window's agent runs by itself now. */
export const scheduledRuns = createStore<ReadonlySet<string>>(new Set());
