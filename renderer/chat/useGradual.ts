import { startTransition, useEffect, useState } from 'react';

/** To draw so many new items at once would hold the window up. */
const MANY = 40;
/** Somebody waits for new items, and each part costs the whole list a moment: few parts will do. */
const LATER_STEPS = 4;
const IDLE_LIMIT_MS = 500;
const LATER_IDLE_LIMIT_MS = 50;

/**
 * How many items are still left out, for a long list that is drawn a part at a time: `first` items
 * at once, `step` more whenever the window has nothing else to do. Many that come later, all at
 * once, are drawn so too.
 */
export function useGradual(count: number, first: number, step: number): number {
  const [left, setLeft] = useState(() => Math.max(0, count - first));
  const [part, setPart] = useState(step);
  const [known, setKnown] = useState(count);
  if (count !== known) {
    setKnown(count);
    if (count - known > MANY) {
      setLeft(left + count - known);
      setPart(step * LATER_STEPS);
    }
  }
  useEffect(() => {
    if (left === 0) return;
    const idle = requestIdleCallback(
      () => startTransition(() => setLeft((before) => Math.max(0, before - part))),
      { timeout: part === step ? IDLE_LIMIT_MS : LATER_IDLE_LIMIT_MS },
    );
    return () => cancelIdleCallback(idle);
  }, [left, part, step]);
  return Math.min(left, count);
}
