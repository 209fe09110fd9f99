export interface FileChange {
  readonly kind: 'create' | 'edit' | 'delete';
  /** As the tool gave it. */
  readonly path: string;
  /** Numbers of lines, when known. */
  readonly added?: number;
  readonly removed?: number;
  /** Lines beginning with a space (unchanged), `-` (removed) or `+` (added). */
  readonly diff?: string;
}

/** Beyond these a change is shown without counts: the comparison runs while a screen is drawn. */
const TEXT_LIMIT = 1_000_000;
const CELL_LIMIT = 500_000;

export function splitLines(text: string): string[] {
  if (!text) return [];
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Adds the line counts and the changed lines; the change alone when the texts are too long. */
export function lineDiff(change: FileChange, before: string, after: string): FileChange {
  if (before.length + after.length > TEXT_LIMIT) return change;
  const allOld = splitLines(before);
  const allNew = splitLines(after);
  const shorter = Math.min(allOld.length, allNew.length);
  let start = 0;
  while (start < shorter && allOld[start] === allNew[start]) start++;
  let end = 0;
  while (end < shorter - start && allOld.at(-1 - end) === allNew.at(-1 - end)) end++;
  const old = allOld.slice(start, allOld.length - end);
  const next = allNew.slice(start, allNew.length - end);
  if ((old.length + 1) * (next.length + 1) > CELL_LIMIT) return change;

  // A new or emptied file may have far more lines than a table would ever be filled for.
  if (old.length === 0 || next.length === 0) {
    const diff = marked('-', old) + marked('+', next);
    return { ...change, added: next.length, removed: old.length, diff };
  }

  const common = commonLengths(old, next);
  const width = next.length + 1;
  const lines: string[] = [];
  let from = 0;
  let to = 0;
  while (from < old.length || to < next.length) {
    const cell = from * width + to;
    const removes = common[cell + width] ?? 0;
    const adds = common[cell + 1] ?? 0;
    if (from < old.length && to < next.length && old[from] === next[to]) {
      lines.push(` ${old[from++]}`);
      to++;
    } else if (to === next.length || (from < old.length && removes >= adds)) {
      lines.push(`-${old[from++]}`);
    } else {
      lines.push(`+${next[to++]}`);
    }
  }
  const kept = common[0] ?? 0;
  return {
    ...change,
    added: next.length - kept,
    removed: old.length - kept,
    diff: lines.join('\n'),
  };
}

function marked(mark: string, lines: readonly string[]): string {
  return lines.length > 0 ? mark + lines.join(`\n${mark}`) : '';
}

/** For each pair of positions, row by row: how many lines the rests of both sides share in order. */
function commonLengths(old: readonly string[], next: readonly string[]): Uint32Array {
  const width = next.length + 1;
  const table = new Uint32Array((old.length + 1) * width);
  // Numbers compare faster than lines, which may be long and alike.
  const numbers = new Map<string, number>();
  const numberOf = (line: string) => {
    const number = numbers.get(line) ?? numbers.size;
    numbers.set(line, number);
    return number;
  };
  const oldNumbers = Uint32Array.from(old, numberOf);
  const nextNumbers = Uint32Array.from(next, numberOf);
  for (let from = old.length - 1; from >= 0; from--) {
    for (let to = next.length - 1; to >= 0; to--) {
      const cell = from * width + to;
      table[cell] =
        oldNumbers[from] === nextNumbers[to]
          ? (table[cell + width + 1] ?? 0) + 1
          : Math.max(table[cell + width] ?? 0, table[cell + 1] ?? 0);
    }
  }
  return table;
}
