/*
 * Checks the route and query that chatWindowUrl puts after the hash, including unknown views,
 * empty strings, and a session id whose space has to be encoded.
 */
import { expect, test } from 'vitest';
import { chatWindowUrl } from './chatWindows.ts';

test.each([
  [{}, '#/?'],
  [{ viewType: 'settings', initialMessage: 'hello' }, '#/settings?'],
  [{ viewType: 'chat', initialMessage: 'hello' }, '#/pair?'],
  [{ viewType: 'elsewhere' }, '#/?'],
  [{ recipeId: '' }, '#/pair?'],
  [{ initialMessage: '' }, '#/?'],
  [{ viewType: 'sessions', resumeSessionId: 'a b' }, '#/sessions?resumeSessionId=a+b'],
  [{ resumeSessionId: '1' }, '#/pair?resumeSessionId=1'],
])('a window for %j opens at %s', (options, route) => {
  expect(new URL(chatWindowUrl(options)).hash).toBe(route);
});
