/*
 * Checks what each kind of link is read as, from the address to the whole request. Broken escapes
 * leave a field empty instead of failing the link; only an address that cannot be parsed gives
 * undefined.
 */
import { expect, test } from 'vitest';
import { readLink } from './links.ts';

/**
 * `rest` is spread last, so parameters given there replace the empty ones.
 */
const recipe = (recipeDeeplink: string, rest: object = {}) => ({
  kind: 'recipe',
  payload: { recipeDeeplink, recipeParameters: {}, ...rest },
});

// A plus sign is a blank in a prompt but stays in a recipe. `flag`, without an equals sign, is no
// parameter.
test.each([
  ['orvane://new-session?prompt=a%20b+c', { kind: 'new session', prompt: 'a b c' }],
  [
    'orvane://new-session?prompt=Hello%F3%A0%81%B2%20%F0%9F%91%A9%E2%80%8D%F0%9F%92%BB',
    { kind: 'new session', prompt: 'Hello‹U+E0072› 👩‍💻' },
  ],
  ['orvane://new-session', { kind: 'new session' }],
  ['orvane://resume/2026%2F1', { kind: 'resume', sessionId: '2026/1' }],
  ['orvane://resume/', { kind: 'resume' }],
  ['orvane://resume/%E0%A4%A', { kind: 'resume' }],
  ['orvane://recipe?config=a+b/c==', recipe('a+b/c==')],
  ['orvane://bot?config=a%2Bb%3D', recipe('a+b=')],
  ['orvane://recipe?config=%ZZ+', { kind: 'recipe' }],
  ['orvane://recipe?name=x', { kind: 'recipe' }],
  [
    'orvane://recipe?config=abc&topic=one%20two+three%E2%80%8B&flag&scheduledJob=job-1&区域=华东',
    recipe('abc', {
      recipeParameters: { topic: 'one two+three‹U+200B›', 区域: '华东' },
      scheduledJobId: 'job-1',
    }),
  ],
  ['orvane://extension?cmd=npx', { kind: 'extension' }],
  ['orvane://elsewhere', { kind: 'other' }],
  ['orvane://[', undefined],
])('%s', (link, expected) => {
  expect(readLink(link)).toEqual(expected);
});
