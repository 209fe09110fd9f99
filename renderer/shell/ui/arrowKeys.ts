import type { KeyboardEvent } from 'react';
import { isComposing } from './keys.ts';

/** Up and down go from one of the entries that `selector` names to the next. */
export function moveByArrows(event: KeyboardEvent<HTMLElement>, selector: string): void {
  // An input method chooses among its words with the same keys.
  if (isComposing(event)) return;
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const { target, currentTarget } = event;
  if (!step || !(target instanceof HTMLElement) || !target.matches(selector)) return;
  const entries = [...currentTarget.querySelectorAll<HTMLElement>(selector)];
  const next = entries[entries.indexOf(target) + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** Where each key leads from one of `count` entries, in a list that goes round. */
export const stepsByKey: Readonly<Record<string, (index: number, count: number) => number>> = {
  ArrowDown: (index, count) => (index + 1) % count,
  ArrowUp: (index, count) => (index - 1 + count) % count,
  Home: () => 0,
  End: (_, count) => count - 1,
};
