/**
 * Writes token counts, costs, durations and rates as short texts, and estimates tokens from plain
 * text. The functions keep no state. Units are chosen from the unrounded value, so a number just
 * under a limit can round up to it and still keep the smaller unit.
 */
const THOUSAND = 1_000;
const MILLION = 1_000_000;

const withoutZero = (text: string): string => text.replace(/\.0$/, '');

/** 999, 1.5k, 12k, 3M. */
export function formatTokenCount(count: number): string {
  if (count < THOUSAND) return String(Math.round(count));
  const [value, unit] = count < MILLION ? [count / THOUSAND, 'k'] : [count / MILLION, 'M'];
  return `${value < 10 ? withoutZero(value.toFixed(1)) : Math.round(value)}${unit}`;
}

export function formatPercentOf(value: number, total: number): string {
  if (total <= 0) return '0%';
  // 1 of 1,000 is 0.1 percent and rounds to 0; the next line shows it as <1% so that it differs
  // from nothing at all.
  const percent = Math.round((value / total) * 100);
  return percent === 0 && value > 0 ? '<1%' : `${percent}%`;
}

export const formatTokensLabel = (count: number): string =>
  `${count.toLocaleString('zh-CN')} tokens`;

/** A rough count: four letters of the Latin alphabet make a token, others one each. */
export function estimateTokens(text: string): number {
  let ascii = 0;
  let others = 0;
  for (let at = 0; at < text.length; at += 1) {
    const unit = text.charCodeAt(at);
    if (unit < 128) ascii += 1;
    // The second half of a letter outside the basic plane.
    else if (unit < 0xdc00 || unit > 0xdfff) others += 1;
  }
  // Rounding up makes even a single ASCII character one token.
  return Math.ceil(ascii / 4) + others;
}

/** Small amounts keep more digits. */
export function formatUsd(dollars: number): string {
  if (dollars === 0) return '$0.00';
  // 12.345 gets two decimals, 0.5 becomes $0.500 and 0.005 becomes $0.0050.
  return `$${dollars.toFixed(dollars >= 1 ? 2 : dollars >= 0.01 ? 3 : 4)}`;
}

export function formatPointsFromCost(cost: number): string {
  return `${(cost * 100).toFixed(2)} 积分`;
}

export function formatDurationMs(milliseconds: number): string {
  if (milliseconds < 1_000) return `${Math.round(milliseconds)}ms`;
  if (milliseconds < 60_000) return `${withoutZero((milliseconds / 1_000).toFixed(1))}s`;
  // Rounding comes before the split, so the seconds stay below 60: 119,600 ms is 120 s and reads
  // 2m 0s, not 1m 60s.
  const seconds = Math.round(milliseconds / 1_000);
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

type Count = number | null | undefined;

export function tokensPerSecond(tokens: Count, milliseconds: Count): number | null {
  // A missing, zero or negative value gives no rate, which also rules out dividing by zero.
  if (!tokens || !milliseconds || tokens < 0 || milliseconds < 0) return null;
  return tokens / (milliseconds / 1_000);
}

/**
 * Keeps about three digits: 123.4 gives 123, 45.67 gives 45.7.
 */
export function formatRate(rate: number): string {
  return rate.toFixed(rate >= 100 ? 0 : rate >= 10 ? 1 : 2);
}
