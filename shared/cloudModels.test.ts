/*
 * Checks which model chooseDefaultCloudModel keeps or picks from short lists of ids, one situation
 * to a row.
 */
import { expect, test } from 'vitest';
import { chooseDefaultCloudModel } from './cloudModels.ts';

// 7.10 beats 7.2 because minor versions compare as numbers; gpt-8-image is no candidate, and a
// retired current model is not kept.
test.each([
  ['the current one', ['gpt-7', 'other'], 'other', 'other'],
  ['no retired one', ['gpt-6-old', 'claude-fable-5', 'other'], 'gpt-6-old', 'other'],
  ['the highest version', ['gpt-7.2', 'gpt-7.10-mini', 'gpt-8-image'], null, 'gpt-7.10-mini'],
  ['astra among equals', ['gpt-7-aa', 'gpt-7-astra'], null, 'gpt-7-astra'],
  ['a known one', ['other', 'claude-sonnet-5', 'claude-sonnet-5-5'], null, 'claude-sonnet-5-5'],
  ['the one left of its family', ['gemini-3.1', 'gemini-3.8-flash'], null, 'gemini-3.8-flash'],
  ['none', ['claude-opus-4-1'], null, ''],
])('the model to start with is %s', (_case, ids, current, chosen) => {
  expect(chooseDefaultCloudModel(ids, current)).toBe(chosen);
});
