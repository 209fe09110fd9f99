/*
 * Works out the price of a model request from a fixed table. costOf asks findPrice for the row
 * that fits the provider and model, then weighs each kind of token by its rate. An unlisted model
 * gives undefined, which callers must keep apart from a cost of 0.
 */
import type { ModelUsage } from '../contracts.ts';

/** Dollars for a million tokens. */
export interface ModelPrice {
  inputTokenCost: number;
  outputTokenCost: number;
  cacheReadTokenCost: number;
  cacheWriteTokenCost: number;
}

/**
 * The fields are read by position in findPrice, so their order must not change.
 */
type PriceRow = readonly [
  provider: string,
  model: RegExp,
  input: number,
  output: number,
  cacheRead: number,
  cacheWrite: number,
];

/** The prices that the makers list. A model that is not here has none. */
const rows: readonly PriceRow[] = [
  ['openai', /^gpt-5(?:\.1)?$/, 1.25, 10, 0.125, 1.25],
  ['openai', /^gpt-5-mini$/, 0.25, 2, 0.025, 0.25],
  ['openai', /^gpt-5-nano$/, 0.05, 0.4, 0.005, 0.05],
  ['openai', /^gpt-4\.1$/, 2, 8, 0.5, 2],
  ['openai', /^gpt-4\.1-mini$/, 0.4, 1.6, 0.1, 0.4],
  ['openai', /^gpt-4\.1-nano$/, 0.1, 0.4, 0.025, 0.1],
  ['openai', /^o3$/, 2, 8, 0.5, 2],
  ['openai', /^o4-mini$/, 1.1, 4.4, 0.275, 1.1],
  ['anthropic', /^claude-opus-4-5$/, 5, 25, 0.5, 6.25],
  ['anthropic', /^claude-opus-4(?:-[01])?$/, 15, 75, 1.5, 18.75],
  ['anthropic', /^claude-sonnet-4(?:-[05])?$/, 3, 15, 0.3, 3.75],
  ['anthropic', /^claude-haiku-4-5$/, 1, 5, 0.1, 1.25],
];

/** Models are also called by the day of their version. */
const VERSION = /-(?:\d{8}|\d{4}-\d\d-\d\d|latest)$/;

export function findPrice(provider: string, model: string): ModelPrice | undefined {
  // The ending goes first because the patterns match whole names: 'gpt-5-mini-latest' becomes
  // 'gpt-5-mini'.
  const name = model.replace(VERSION, '');
  const row = rows.find(([owner, names]) => owner === provider && names.test(name));
  if (!row) return undefined;
  const [, , inputTokenCost, outputTokenCost, cacheReadTokenCost, cacheWriteTokenCost] = row;
  return { inputTokenCost, outputTokenCost, cacheReadTokenCost, cacheWriteTokenCost };
}

/** What a request cost by the list prices, in dollars. */
export function costOf(provider: string, model: string, usage: ModelUsage): number | undefined {
  const price = findPrice(provider, model);
  if (!price) return undefined;
  const { inputTokens, outputTokens, cacheReadTokens = 0, cacheWriteTokens = 0 } = usage;
  // Cached tokens are part of inputTokens and have their own rates. The floor of 0 holds if they
  // exceed the total.
  const newTokens = Math.max(0, inputTokens - cacheReadTokens - cacheWriteTokens);
  const sum =
    newTokens * price.inputTokenCost +
    cacheReadTokens * price.cacheReadTokenCost +
    cacheWriteTokens * price.cacheWriteTokenCost +
    outputTokens * price.outputTokenCost;
  // For gpt-5, 1000 input tokens with 800 read from the cache and 100 output tokens give 250 + 100
  // + 1000 = 1350, so 0.00135 dollars.
  return sum / 1_000_000;
}
