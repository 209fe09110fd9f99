/** A piece of code in one colour; without a class name it has the colour of plain text. */
export interface CodeRun {
  readonly length: number;
  readonly className: string;
}

const CHUNK_LINES = 40;

/** Cuts code after every so many lines. Code that only grows keeps its earlier chunks. */
export function splitCode(code: string): string[] {
  const chunks: string[] = [];
  let start = 0;
  let lines = 0;
  for (let end = code.indexOf('\n'); end >= 0; end = code.indexOf('\n', end + 1)) {
    lines += 1;
    if (lines % CHUNK_LINES > 0) continue;
    chunks.push(code.slice(start, end + 1));
    start = end + 1;
  }
  if (start < code.length) chunks.push(code.slice(start));
  return chunks;
}

/** The colours of each chunk as one text, quick to hand from thread to thread and to compare. */
export function writeRuns(code: string, runs: readonly CodeRun[]): string[] {
  const rest = runs.map((run) => ({ ...run }));
  let at = 0;
  return splitCode(code).map((chunk) => {
    const parts: string[] = [];
    for (let open = chunk.length; open > 0;) {
      const run = rest[at];
      if (!run) break;
      const length = Math.min(open, run.length);
      parts.push(`${length} ${run.className}`);
      open -= length;
      run.length -= length;
      if (run.length === 0) at += 1;
    }
    return parts.join(',');
  });
}

export function readRuns(colours: string): CodeRun[] {
  return colours.split(',').map((part) => {
    const space = part.indexOf(' ');
    return { length: Number(part.slice(0, space)), className: part.slice(space + 1) };
  });
}
