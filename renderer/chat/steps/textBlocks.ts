const BLOCK_LENGTH = 8_000;
/** A text without line breaks is cut all the same. */
const LONGEST_BLOCK = 4 * BLOCK_LENGTH;
const RUN_LINES = 200;

/**
 * Cuts a long text at line breaks into pieces that are drawn one by one. A text that only grows
 * keeps its earlier pieces, so that only its end is drawn again.
 */
export function splitTextBlocks(text: string): string[] {
  const blocks: string[] = [];
  let start = 0;
  while (text.length - start > BLOCK_LENGTH) {
    const lineEnd = text.indexOf('\n', start + BLOCK_LENGTH);
    const isTooLong =
      lineEnd < 0 ? text.length - start > LONGEST_BLOCK : lineEnd - start > LONGEST_BLOCK;
    if (!isTooLong && lineEnd < 0) break;
    const end = isTooLong ? start + LONGEST_BLOCK : lineEnd;
    blocks.push(text.slice(start, end));
    start = isTooLong ? end : end + 1;
  }
  blocks.push(text.slice(start));
  return blocks;
}

export interface DiffRun {
  /** The first character of its lines. */
  readonly sign: string;
  readonly lines: readonly string[];
}

/** Joins neighbouring lines of one kind: a large change takes few elements. */
export function splitDiffRuns(diff: string): DiffRun[] {
  const runs: { sign: string; lines: string[] }[] = [];
  for (const line of diff.split('\n')) {
    const sign = line.slice(0, 1);
    const last = runs.at(-1);
    if (last && last.sign === sign && last.lines.length < RUN_LINES) last.lines.push(line);
    else runs.push({ sign, lines: [line] });
  }
  return runs;
}
