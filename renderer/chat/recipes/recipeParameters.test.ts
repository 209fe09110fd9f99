/*
 * Checks the rules for parameter values: which ones are refused and with what text, and which
 * values a form starts with. Both tests build their parameters from one optional string parameter
 * and override only what a case is about.
 */
import { expect, test } from 'vitest';
import type { RecipeParameter } from '../../agent/records/recipes.ts';
import { checkParameters, initialParameterValues } from './recipeParameters.ts';

/**
 * The empty description makes the key the label, hence 'week' in most error texts.
 */
const parameter = (more: Partial<RecipeParameter>): RecipeParameter => ({
  key: 'week',
  description: '',
  input_type: 'string',
  requirement: 'optional',
  ...more,
});

const number = { input_type: 'number' } as const;
const select: Partial<RecipeParameter> = { input_type: 'select', options: ['a'] };
const invalid = 'week has an invalid value';

// Each row holds the overrides, the entered value and the expected error. An undefined value means
// that nothing was entered, so the default is checked, as with 'many' for a number. A required
// parameter is refused even though it has a default.
test.each<[Partial<RecipeParameter>, string | undefined, string | undefined]>([
  [{ requirement: 'user_prompt', description: 'Which week' }, '  ', 'Which week is required'],
  [{ requirement: 'required', default: '1' }, undefined, 'week is required'],
  [{}, undefined, undefined],
  [number, '-.5e3', undefined],
  [number, '1.', invalid],
  [number, '1e999', invalid],
  [{ ...number, default: 'many' }, undefined, invalid],
  [select, 'b', invalid],
  [{ input_type: 'select' }, 'b', undefined],
  [{ input_type: 'boolean' }, 'yes', invalid],
])('%j with the value %j: %s', (kind, value, error) => {
  // Undefined becomes a missing entry, not an entry that holds undefined.
  const values = new Map(value === undefined ? [] : [['week', value]]);
  expect(checkParameters([parameter(kind)], values).get('week')).toBe(error);
});

test('a form starts with valid defaults and what its link said, but never with a file', () => {
  const parameters = [
    parameter({ key: 'usual', default: 'a' }),
    parameter({ key: 'asked', default: 'a', requirement: 'required' }),
    parameter({ key: 'linked', default: 'a' }),
    parameter({ key: 'wrong', default: 'a', ...select }),
    parameter({ key: 'file', input_type: 'file' }),
  ];
  // 'linked' gives way to the link, while 'wrong' keeps its default because 'b' is not among its
  // options.
  const values = initialParameterValues(parameters, { linked: 'b', wrong: 'b', file: '/etc/keys' });
  expect(Object.fromEntries(values)).toEqual({ usual: 'a', linked: 'b', wrong: 'a' });
});
