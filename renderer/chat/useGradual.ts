import { startTransition, useEffect, useState } from 'react';

/**
 * How many items are still left out, for a long list that is drawn a part at a time: `first` items
 * at once, `step` more whenever the window has nothing else to do.
 */
export function useGradual(count: number, first: number, step: number): number {
  const [left, setLeft] = useState(() => Math.max(0, count - first));
  useEffect(() => {
    if (left === 0) return;
    const idle = requestIdleCallback(
      () => startTransition(() => setLeft((before) => Math.max(0, before - step))),
      { timeout: 500 },
    );
    return () => cancelIdleCallback(idle);
  }, [left, step]);
  return Math.min(left, count);
}
