/*
 * Checks which configuration values are offered for editing under different providers, and how a
 * key is turned into a label.
 */
import { expect, test } from 'vitest';
import { configKeyLabel, editableConfig } from './editableConfig.ts';

const config = {
  NIMBREL_MAX_TURNS: 1000,
  NIMBREL_TOOLSHIM: false,
  OPENAI_HOST: 'a.example',
  DATABRICKS_HOST: 'b.example',
  OPENAI_API_KEY: 'secret',
  GITHUB_COPILOT_TOKEN_URL: 'c.example',
  NIMBREL_LIST: ['a'],
  extensions: null,
};

// `databricks_v2` shares its prefix with `databricks`. `github_copilot` gets nothing of its own,
// as its only key here contains `_TOKEN`.
test.each([
  ['openai', { OPENAI_HOST: 'a.example' }],
  ['databricks_v2', { DATABRICKS_HOST: 'b.example' }],
  ['github_copilot', {}],
  ['', {}],
])(
  'with the provider "%s" only plain values of its own or of none are offered',
  (provider, own) => {
    // Numbers and booleans come out as text; the list and `extensions` are missing.
    expect(Object.fromEntries(editableConfig({ ...config, NIMBREL_PROVIDER: provider }))).toEqual({
      NIMBREL_MAX_TURNS: '1000',
      NIMBREL_TOOLSHIM: 'false',
      NIMBREL_PROVIDER: provider,
      ...own,
    });
  },
);

test('a key without a label is named after itself', () => {
  expect(['NIMBREL_MODEL', 'NIMBREL_MAX_TURNS'].map(configKeyLabel)).toEqual([
    'Model',
    'Nimbrel Max Turns',
  ]);
});
