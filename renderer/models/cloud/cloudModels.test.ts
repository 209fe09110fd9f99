/*
 * Checks the settings calls, the picker's rows and the wording of model facts. Each settings test
 * puts its own answer on `bridge.orvaneModelSettings` before it calls, and one window listener
 * gathers what saves announce in `announced`, which is emptied before each test. The row tests
 * pass ids, prices and health straight to `buildCloudModelRows`.
 */
import { bridge } from '../../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import type { ModelHealth, ModelPrice } from '../../../shared/cloudCatalogs.ts';
import { buildCloudModelRows } from './cloudModelRows.ts';
import {
  formatContextSize,
  formatPriceMultiplier,
  listCloudModelSettings,
  saveCloudModelSettings,
} from './cloudModelSettings.ts';
import {
  describeContext,
  describeDay,
  describeEffort,
  describeLatency,
} from './cloudModelTexts.ts';

/**
 * Breaks several rules at once: an empty and a repeated effort, a zero, a repeated and an
 * oversized context, and a choice and a default above the maximum. `later` is not in the schema
 * and shows that unknown keys survive.
 */
const entry = {
  id: 'm1',
  effort: 'low',
  efforts: ['low', '', 'high', 'low'],
  context: 256_000,
  contexts: [0, 32_000, 32_000, 256_000, 8_000],
  maxContext: 128_000,
  defaultContext: 200_000,
  later: 'kept',
};
const price: ModelPrice = {
  modelName: 'm1',
  modelRatio: null,
  modelPrice: null,
  billingMode: 'ratio',
  quotaType: 0,
};

/** The values that the window heard of as saved. */
let announced: unknown[] = [];
beforeEach(() => {
  announced = [];
});
// The event name is spelled out, so changing the exported constant alone makes the announcement
// tests fail.
window.addEventListener('orvane-model-settings-updated', (event) => {
  if (event instanceof CustomEvent) announced.push(event.detail);
});

test('values that the cloud no longer allows are not offered', async () => {
  // The string fails the entry schema and is dropped without harming its neighbour.
  bridge.orvaneModelSettings = async () => ({ result: { models: [entry, 'not a model'] } });
  expect(await listCloudModelSettings()).toEqual([
    {
      ...entry,
      efforts: ['low', 'high'],
      context: 0,
      contexts: [8_000, 32_000],
      defaultContext: 128_000,
    },
  ]);
});

// In the first case a second look would find no list and throw, so passing proves that the save's
// own answer was enough.
test.each([
  ['the answer itself', { models: [{ ...entry, effort: 'high', context: 8_000 }] }, undefined],
  ['a second look', {}, [{ ...entry, effort: 'high', context: 8_000 }]],
])('a saved choice is confirmed by %s, then announced', async (_name, saved, listed) => {
  bridge.orvaneModelSettings = async (action) => ({
    result: action === 'save' ? saved : { models: listed },
  });
  const { selected } = await saveCloudModelSettings('m1', 'high', 8_000);
  expect([selected.effort, announced]).toEqual([
    'high',
    [{ model: 'm1', effort: 'high', context: 8_000 }],
  ]);
});

// The ignored save answers with effort 'low' and a context normalized to 0, which match neither
// 'high' nor 8000.
test.each([
  ['is ignored', { result: { models: [entry] } }, '未能核对保存结果，请重新打开模型菜单。'],
  ['is refused', { error: '请重新登录' }, '请重新登录'],
])('a choice that %s fails and is not announced', async (_name, answer, text) => {
  bridge.orvaneModelSettings = async () => answer;
  await expect(saveCloudModelSettings('m1', 'high', 8_000)).rejects.toThrow(text);
  expect(announced).toEqual([]);
});

test.each([
  [1_000_000, '1M'],
  [2_500_000, '2500K'],
  [131_072, '131,072'],
  [999, '999'],
])('a context of %i tokens reads %s', (tokens, text) => {
  expect(formatContextSize(tokens)).toBe(text);
});

// The base price has a null `modelRatio`, so each case adds just the source it tests. In the last
// one, quota type 1 overrules even the model's own multiplier.
test.each([
  ['its own', { pref: { pricing: { multiplier: 1 } }, price }, '1.00x'],
  ['the published one', { price: { ...price, orvaneMultiplier: 0.125 } }, '0.125x'],
  ['the ratio', { price: { ...price, modelRatio: 1.234567891 } }, '1.23456789x'],
  ['none in steps', { price: { ...price, modelRatio: 2, billingMode: 'tiered_expr' } }, ''],
  ['none by call', { pref: { pricing: { multiplier: 1 } }, price: { ...price, quotaType: 1 } }, ''],
])('a model’s multiplier is %s', (_name, model, text) => {
  expect(formatPriceMultiplier(model)).toBe(text);
});

const hydrogen = 'gemini-4-hydrogen';
const ids = [
  hydrogen,
  `${hydrogen}-high`,
  'gpt-9-image',
  'claude-opus-4-1',
  'claude-opus-5',
  'x-1',
];
const prices = new Map([
  ['claude-opus-5', { ...price, orvaneMultiplier: 5 }],
  [hydrogen, { ...price, orvaneMultiplier: 1 }],
]);
/**
 * A row whose key is its id shrinks to that id; a preset row stays a pair of key and model.
 */
const rowsWith = (health: { [id: string]: ModelHealth }) =>
  buildCloudModelRows(ids, [], prices, health).map(({ key, id }) => (key === id ? id : [key, id]));

test('the picker lists presets first, then chat models by price, one for each base model', () => {
  // `x-1` has no price and comes last; the `-high` variant gets no row beside its base model.
  expect(rowsWith({})).toEqual([
    ['mode:0', hydrogen],
    ['mode:1', hydrogen],
    ['mode:2', hydrogen],
    hydrogen,
    'claude-opus-5',
    'x-1',
  ]);
});

test('a preset stands for the model that the cloud ranks first, whatever it costs', () => {
  const counts = { requests: 0, successes: 0 };
  // Position in `ranks` matches the preset's number, and 0 beats 1. Both models have -1 for
  // `mode:1`, which therefore keeps the model it has without any health data.
  const presets = rowsWith({
    'claude-opus-5': { ...counts, ranks: [1, -1, 0] },
    [`${hydrogen}-high`]: { ...counts, ranks: [0, -1, 1] },
  }).slice(0, 3);
  expect(presets).toEqual([
    ['mode:0', `${hydrogen}-high`],
    ['mode:1', hydrogen],
    ['mode:2', 'claude-opus-5'],
  ]);
});

test('facts of a model in words', () => {
  const pref = { ...entry, efforts: [], effort: '', context: 0, defaultContext: 200_000 };
  const texts = [
    describeLatency(850),
    describeLatency(1_234),
    describeDay({ requests: 9, successes: 9 }),
    describeDay({ requests: 30, successes: 25 }),
    describeEffort(`${hydrogen}-high`, undefined),
    describeEffort('m1', pref),
    describeContext(pref),
  ];
  expect(texts).toEqual([
    '850 ms',
    '1.23 秒',
    '暂无足够样本',
    '83%（25/30）',
    '高（固定）',
    '模型默认',
    '200K',
  ]);
});
