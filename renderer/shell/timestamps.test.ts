/*
 * Checks formatTimestamp against a clock fixed at 3 May 2026, 9:30.
 */
import { expect, test, vi } from 'vitest';
import { formatTimestamp } from './timestamps.ts';

test('a time of today stands alone, another day comes with its date', () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 3, 9, 30) });
  const at = (...time: [number, number, number, number, number]) =>
    formatTimestamp(new Date(...time).getTime() / 1000);
  // Zero counts as no time given, so it yields the current 9:30.
  expect([at(2026, 4, 3, 8, 5), at(2026, 4, 2, 8, 5), formatTimestamp(0)]).toEqual([
    '8:05 AM',
    '05/02/2026 8:05 AM',
    '9:30 AM',
  ]);
  vi.useRealTimers();
});
