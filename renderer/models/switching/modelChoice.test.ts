/*
 * Checks how a starting model is picked from a provider's list and how the list of recent models
 * is kept.
 */
import { expect, test } from 'vitest';
import { pickPreferredModel } from './preferredModel.ts';
import { pushRecentModel } from './recentModels.ts';

test.each([
  [['gpt-4o-mini', 'gpt-4o'], 'gpt-4o'],
  [['gpt-4-turbo', 'claude-3-opus'], 'gpt-4-turbo'],
  [['zeta', 'Claude-Sonnet-4-5'], 'Claude-Sonnet-4-5'],
  [['zeta', 'alpha'], 'zeta'],
  [['custom', '__loading__', '__x'], null],
])('of %j the provider starts with %s', (names, preferred) => {
  expect(pickPreferredModel(names.map((value) => ({ value })))).toBe(preferred);
});

test('the last five models are kept, each once, newest first', () => {
  // The list starts with q's model a. It falls off the end when e comes in as the sixth entry, and
  // the second b moves to the front instead of standing twice.
  const list = ['a', 'b', 'c', 'd', 'e', 'b'].reduce(
    (known, model) => pushRecentModel(known, 'p', model),
    pushRecentModel([], 'q', 'a'),
  );
  expect(list.map(({ provider, model }) => provider + model)).toEqual([
    'pb',
    'pe',
    'pd',
    'pc',
    'pa',
  ]);
});
