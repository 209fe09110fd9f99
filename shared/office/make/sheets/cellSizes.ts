import { countLines } from '../measure.ts';

/** Widths of columns count digits, heights of rows points. */
export const DIGITS_PER_EM = 1.85;

const WIDTH = { least: 9, most: 50, padding: 4 };
const HEIGHT = { line: 15, padding: 6, most: 409 };

/** A column is as wide as its widest content, up to a limit; what is wider still wraps. */
export const widthFor = (widest: number): number =>
  Math.ceil(Math.min(WIDTH.most, Math.max(WIDTH.least, widest + WIDTH.padding)));

export const linesIn = (text: string, columnWidth: number): number =>
  countLines(text, Math.max(1, columnWidth - 3) / DIGITS_PER_EM);

/** Not every program makes room for wrapped lines by itself. */
export const heightFor = (lines: readonly number[]): number =>
  Math.min(HEIGHT.most, Math.max(1, ...lines) * HEIGHT.line + HEIGHT.padding);
