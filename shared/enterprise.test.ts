/*
 * Checks that seconds, milliseconds and date texts give the same instant, and that 0, empty or
 * unreadable times give undefined.
 */
import { expect, test } from 'vitest';
import { parseServiceTime } from './enterprise.ts';

test.each([
  [1_700_000_000, '2023-11-14T22:13:20.000Z'],
  [1_700_000_000_000, '2023-11-14T22:13:20.000Z'],
  ['2023-11-14T22:13:20Z', '2023-11-14T22:13:20.000Z'],
  [0, undefined],
  ['', undefined],
  ['yesterday', undefined],
  [undefined, undefined],
])('the time %j', (time, date) => {
  expect(parseServiceTime(time)?.toISOString()).toBe(date);
});
