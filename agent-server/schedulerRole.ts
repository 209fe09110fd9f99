import type { Locks } from './sessions/locks.ts';

const LOCK = 'scheduler';
const CLAIM_STEP_MS = 5_000;

/**
 * Of all servers on a data root, one at a time is the scheduler; when it ends, another takes over.
 * There are no jobs for it to run yet. Returns the function that gives the role up.
 */
export function competeForScheduler(locks: Locks): () => void {
  const claim = () => {
    try {
      // Looking first spares the others a write each time.
      if (!locks.isTaken(LOCK)) locks.take(LOCK, () => undefined);
    } catch {
      // The database is busy or the disk is full; the next claim follows.
    }
  };
  claim();
  const timer = setInterval(claim, CLAIM_STEP_MS).unref();
  return () => {
    clearInterval(timer);
    locks.release(LOCK);
  };
}
