/*
 * Checks how extensions are cut down to entries, listed with the chosen ones first, and added to
 * or taken from a recipe's choice.
 */
import { expect, test } from 'vitest';
import {
  listRecipeExtensions,
  toggleRecipeExtension,
  toRecipeExtensionEntry,
} from './recipeExtensions.ts';

const http = { type: 'streamable_http', name: 'tracker', uri: 'https://t.example', headers: {} };

test('an entry holds the fields of its kind', () => {
  // None of these reaches the entry: configKey, extensionKey and display_name are not among the
  // fields of streamable_http, and available_tools is, but it is empty.
  const noise = { configKey: 'tracker', extensionKey: 'x', available_tools: [], display_name: 'T' };
  expect(toRecipeExtensionEntry({ ...http, ...noise, enabled: false })).toEqual({
    ...http,
    enabled: false,
  });
  expect(toRecipeExtensionEntry({ type: 'inline', name: 'notes' })).toBeUndefined();
});

test('chosen extensions come first, also those that are gone from the configuration', () => {
  const configured = [
    { ...http, enabled: true },
    { type: 'builtin', name: 'memory', description: 'Remembers', enabled: false },
  ];
  const gone = { type: 'stdio', name: 'zoo', cmd: 'zoo' };
  const names = (search: string) =>
    listRecipeExtensions(configured, [gone], search).map(({ name }) => name);
  // zoo is only in the recipe, yet it leads because it is chosen; the other two follow by name.
  expect(names('')).toEqual(['zoo', 'memory', 'tracker']);
  expect(names('REMEMBER')).toEqual(['memory']);

  const [, memory] = listRecipeExtensions(configured, [gone], '');
  const chosen = toggleRecipeExtension([gone], memory!);
  expect(chosen).toEqual([gone, { type: 'builtin', name: 'memory', description: 'Remembers' }]);
  // A second toggle undoes the first.
  expect(toggleRecipeExtension(chosen, memory!)).toEqual([gone]);
});
