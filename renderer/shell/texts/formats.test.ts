/*
 * Pins the texts of timestamps and byte counts, with the clock faked where "today" matters.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { formatByteCount } from '../../../shared/byteCount.ts';
import { formatTimestamp } from './formats.ts';

afterEach(() => vi.useRealTimers());

test('a time of today stands without its date', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 10, 14, 30) });
  const at = (...parts: [number, number, number, number, number]) =>
    formatTimestamp(new Date(...parts).getTime() / 1000);
  // Months count from 0, so now is 10 March. Zero seconds counts as no time given and shows the
  // present, not 1970.
  expect([at(2026, 2, 10, 0, 5), at(2026, 2, 9, 14, 30), formatTimestamp(0)]).toEqual([
    '12:05 AM',
    '03/09/2026 2:30 PM',
    '2:30 PM',
  ]);
});

test('sizes', () => {
  const sizes = [1023, 1536, 5 * 1024 ** 2, 1_610_612_736];
  expect(sizes.map(formatByteCount)).toEqual(['1023B', '2KB', '5MB', '1.5GB']);
});
