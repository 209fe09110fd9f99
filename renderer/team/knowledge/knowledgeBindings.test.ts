/*
 * Checks that a chat falls back to its project's choice of knowledge bases, that a draft's choice
 * moves to the new session, and that an invalid stored list reads as empty.
 */
import '../../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import {
  knowledgeBindingsEqual,
  migrateDraftKnowledgeBindings,
  setKnowledgeBindings,
} from './knowledgeBindings.ts';

const place = { scope: { account: 'lin', scope: '["lin",null]' }, project: 'weekly' };
const inSpace = { ...place, scope: { account: 'lin', scope: '["lin","t1"]' } };
const inChat = { ...place, session: 's1' };
const products = [{ id: 'p1', name: '示例科技 / 产品' }];

// This does not reach the drafts kept in memory; the draft test empties those itself by migrating.
beforeEach(() => localStorage.clear());

test('a chat follows the default of its project until it has a choice of its own', () => {
  setKnowledgeBindings(inChat, []);
  setKnowledgeBindings({ ...place, session: 's2' }, products, true);
  const isConnected = (target: typeof place) => knowledgeBindingsEqual(target, products);
  // The first two have no choice of their own and take the project's. `inChat` chose an empty
  // list, and the last two have another project or scope, where nothing is stored.
  const others = [{ ...place, session: 's2' }, place, inChat, { ...inChat, project: 'x' }, inSpace];
  expect(others.map(isConnected)).toEqual([true, true, false, false, false]);
  setKnowledgeBindings(inChat, products, true);
  expect(isConnected(inChat)).toBe(true);
});

test('the choice for a new task goes on with its session, also when it is to have none', () => {
  setKnowledgeBindings(place, products, true);
  setKnowledgeBindings(place, []);
  migrateDraftKnowledgeBindings(place, 's1');
  expect(knowledgeBindingsEqual(inChat, [])).toBe(true);
  expect(knowledgeBindingsEqual(place, products)).toBe(true);
});

test('a list that nobody here has written counts as none', () => {
  const key = `orvane.knowledge.v1.${JSON.stringify([place.scope.scope, 'weekly', 'chat', 's1'])}`;
  // Four entries are one more than the schema takes, so the whole list is refused.
  localStorage.setItem(key, JSON.stringify(Array.from({ length: 4 }, () => products[0])));
  expect(knowledgeBindingsEqual(inChat, [])).toBe(true);
});
