import '../../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { idempotencyKey } from './requestIds.ts';

const plan = { planId: 'a', points: 300 };
const MINUTE_MS = 60_000;

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

test('a request keeps its id until it is answered, also in another window', () => {
  const keyFor = idempotencyKey('buy:lin');
  const first = keyFor(plan);
  const again = [keyFor(plan), idempotencyKey('buy:lin')(plan)];
  expect(again).toEqual([first, first]);
  const next = keyFor(plan, true);
  expect(next).not.toBe(first);
  expect(keyFor(plan)).toBe(next);
});

test.each([
  ['another payload', () => idempotencyKey('buy:lin')({ ...plan, points: 301 })],
  ['another account', () => idempotencyKey('buy:wang')(plan)],
  [
    'the next renewal',
    () => {
      vi.advanceTimersByTime(61 * MINUTE_MS);
      return idempotencyKey('buy:lin')(plan);
    },
  ],
])('%s gets a new id', (_case, ask) => {
  const first = idempotencyKey('buy:lin')(plan);
  expect(ask()).not.toBe(first);
});

test('a full storage does not make a purchase twice', () => {
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  expect(idempotencyKey('buy:full')(plan)).toBe(idempotencyKey('buy:full')(plan));
  full.mockRestore();
});
