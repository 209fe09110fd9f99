import { diffArrays } from 'diff';

export interface FileChange {
  readonly kind: 'create' | 'edit' | 'delete';
  /** The path as the tool gave it. */
  readonly path: string;
  /** Numbers of lines, when known. */
  readonly added?: number;
  readonly removed?: number;
  /** Lines beginning with a space (unchanged), `-` (removed) or `+` (added). */
  readonly diff?: string;
}

/** Beyond these a change is shown without counts: the comparison runs while a screen is drawn. */
const TEXT_LIMIT = 1_000_000;
const TIME_LIMIT_MS = 50;

export function splitLines(text: string): string[] {
  if (!text) return [];
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Adds the line counts and the changed lines; the change alone when the texts are too long. */
export function lineDiff(change: FileChange, before: string, after: string): FileChange {
  if (before.length + after.length > TEXT_LIMIT) return change;
  const old = splitLines(before);
  const next = splitLines(after);
  const shorter = Math.min(old.length, next.length);
  let start = 0;
  while (start < shorter && old[start] === next[start]) start++;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === next.at(-1 - end)) end++;
  const parts = diffArrays(
    old.slice(start, old.length - end),
    next.slice(start, next.length - end),
    { timeout: TIME_LIMIT_MS },
  );
  if (!parts) return change;
  let added = 0;
  let removed = 0;
  const lines: string[] = [];
  for (const part of parts) {
    if (part.added) added += part.count;
    if (part.removed) removed += part.count;
    const mark = part.added ? '+' : part.removed ? '-' : ' ';
    for (const line of part.value) lines.push(mark + line);
  }
  return { ...change, added, removed, diff: lines.join('\n') };
}
