/*
 * Defines the thinking efforts and a hook that holds the chosen one. The stored effort passes
 * through findEffort before it reaches the state.
 */
import { useEffect, useState } from 'react';
import { acpReadThinkingEffort } from '../../agent/providers/providers.ts';

export const efforts = ['off', 'low', 'medium', 'high', 'max'] as const;
export type Effort = (typeof efforts)[number];

export const findEffort = (text: unknown): Effort | undefined =>
  efforts.find((effort) => effort === text);

/** What was stored or chosen; nothing at first. */
export function useEffortChoice(): [Effort | undefined, (effort: Effort) => void] {
  const [chosen, setChosen] = useState<Effort>();
  useEffect(() => {
    let current = true;
    acpReadThinkingEffort().then(
      (stored) => {
        // An unknown value gives undefined and leaves the state alone, as does an answer that
        // comes after unmounting.
        const known = findEffort(stored);
        if (known && current) setChosen(known);
      },
      (error: unknown) => console.warn('Could not read thinking effort, using default:', error),
    );
    return () => {
      current = false;
    };
  }, []);
  return [chosen, setChosen];
}
