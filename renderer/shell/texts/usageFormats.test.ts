/*
 * Pins the short forms of counts, amounts and durations, above all at the limits where the unit or
 * the number of digits changes.
 */
import { expect, test } from 'vitest';
import {
  estimateTokens,
  formatDurationMs,
  formatPercentOf,
  formatTokenCount,
  formatTokensLabel,
  formatUsd,
} from './usageFormats.ts';

test('numbers are written short', () => {
  // 9,999 is 9.999 thousands, which rounds to 10.0 and loses its zero; 999,999 is still below a
  // million, so it becomes 1000k.
  expect([999, 1_234, 9_999, 12_345, 999_999, 1_500_000].map(formatTokenCount)).toEqual([
    '999',
    '1.2k',
    '10k',
    '12k',
    '1000k',
    '1.5M',
  ]);
  expect([0, 0.005, 0.5, 12.345].map(formatUsd)).toEqual(['$0.00', '$0.0050', '$0.500', '$12.35']);
  expect([999, 1_500, 59_960, 125_000].map(formatDurationMs)).toEqual([
    '999ms',
    '1.5s',
    '60s',
    '2m 5s',
  ]);
  expect([formatPercentOf(1, 1_000), formatPercentOf(0, 1_000), formatPercentOf(5, 0)]).toEqual([
    '<1%',
    '0%',
    '0%',
  ]);
  expect(formatTokensLabel(1_234)).toBe('1,234 tokens');
});

test('the tokens of a text', () => {
  // The emoji takes two UTF-16 units but counts once, so with é it makes 2.
  expect(['a'.repeat(10_000), '中'.repeat(100), '😀é', ''].map(estimateTokens)).toEqual([
    2_500, 100, 2, 0,
  ]);
});
