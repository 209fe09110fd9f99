/*
 * Pins down when a request reuses its id and when it gets a new one, which is what keeps a
 * repeated purchase from being made twice. Ids depend on the scope string and the payload, and are
 * shared through local storage.
 */
import '../../../tests/window.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { idempotencyKey, requestOnce } from './requestIds.ts';

const plan = { planId: 'a', points: 300 };

beforeEach(() => localStorage.clear());

test('a request keeps its id until it is answered, also in another window', () => {
  const keyFor = idempotencyKey('buy:lin');
  const first = keyFor(plan);
  // A second `idempotencyKey` for the same scope stands for the other window.
  const again = [keyFor(plan), idempotencyKey('buy:lin')(plan)];
  expect(again).toEqual([first, first]);
  const next = keyFor(plan, true);
  expect(next).not.toBe(first);
  expect(keyFor(plan)).toBe(next);
});

test.each([
  ['another payload', () => idempotencyKey('buy:lin')({ ...plan, points: 301 })],
  ['another account', () => idempotencyKey('buy:wang')(plan)],
])('%s gets a new id', (_case, ask) => {
  const first = idempotencyKey('buy:lin')(plan);
  expect(ask()).not.toBe(first);
});

test('a full storage does not make a purchase twice', () => {
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  // With writing refused, the separately created functions must still agree, so the id cannot
  // depend on storage alone.
  expect(idempotencyKey('buy:full')(plan)).toBe(idempotencyKey('buy:full')(plan));
  full.mockRestore();
});

test('a purchase whose answer was lost is found again; one that was closed since is made anew', async () => {
  const orders = new Map<string, string>();
  const buy = () =>
    requestOnce(
      idempotencyKey('buy:lost'),
      plan,
      async (id) => {
        const isKnown = orders.has(id);
        if (!isKnown) orders.set(id, 'pending');
        // The order is recorded before the answer is lost, so only a retry with the same id can
        // find it.
        if (orders.size === 1 && !isKnown) throw new Error('lost');
        return orders.get(id);
      },
      (state) => state === 'closed',
    );
  await expect(buy()).rejects.toThrow('lost');
  expect(await buy()).toBe('pending');
  expect(orders.size).toBe(1);

  orders.clear();
  await expect(buy()).rejects.toThrow('lost');
  for (const id of orders.keys()) orders.set(id, 'closed');
  // The closed order is found first, then a new id creates the second.
  expect(await buy()).toBe('pending');
  expect([...orders.values()]).toEqual(['closed', 'pending']);
  // The last purchase was answered, so buying again makes a third order.
  await buy();
  expect(orders.size).toBe(3);
});
