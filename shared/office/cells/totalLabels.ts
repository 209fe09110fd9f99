/** What stands at the beginning of a row of totals. */
export const TOTAL = /^(?:[合总小共]\s*计|(?:grand |sub)?total)\s*[:：]?$/i;
