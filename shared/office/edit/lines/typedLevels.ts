/** Gives typed lines the "#", the indents and the tabs with which the document is shown. */
import { readForm } from './lineForm.ts';

const ITEM = /^[ \t]+(?=[•*-]|\d+[.)])/;
const SHOWN_INDENT = 2;

const asBox = (_: string, indent: string, mark: string) => `${indent}${mark === ' ' ? '☐' : '☒'} `;

/**
 * Deeper items may stand behind three or four blanks, or a tab, for each level, and boxes to tick be
 * written as "- [ ]".
 */
export function withShownItems(before: string, typed: string): string {
  const after = typed.replace(/^(\s*)[-*] \[([ x])\] /gim, asBox);
  const widthOf = (line: string) => (ITEM.exec(line)?.[0] ?? '').replaceAll('\t', '    ').length;
  const lines = after.split('\n');
  const step = Math.min(...lines.map(widthOf).filter(Boolean));
  if (step <= SHOWN_INDENT || step > 4 || before.split('\n').some((line) => widthOf(line) > 0))
    return after;
  return lines
    .map((line) => line.replace(ITEM, ' '.repeat(Math.round(widthOf(line) / step) * SHOWN_INDENT)))
    .join('\n');
}

/** Where blanks were typed for tabs, the changed line gets its tabs back. */
export function withShownTabs(shown: string, before: string, after: string): string {
  const gaps = shown.trim().match(/\s+/g) ?? [];
  const [old, wanted] = [before, after].map((text) => text.trim().split(/\s+/)) as [
    string[],
    string[],
  ];
  const isOther = shown.includes('\t') && !before.includes('\t') && old.length === gaps.length + 1;
  if (!isOther || !after) return after;
  const same = old.findIndex((word, index) => word !== wanted[index]);
  const more = wanted.length - old.length;
  const gapAt = (index: number) => gaps[same < 0 || index < same ? index : index - more] ?? ' ';
  return wanted.map((word, index) => (index > 0 ? gapAt(index - 1) : '') + word).join('');
}

/** Items may be typed without the indent that is shown, or with a wider one. */
export const alignDepths = (lines: readonly string[], typed: number, shown: number) =>
  lines.map((line) => {
    const { label, depth } = readForm(line);
    const isShown = typed < shown && depth >= shown;
    if (!label || isShown || typed === shown) return line;
    return ' '.repeat(Math.max(0, depth + shown - typed) * SHOWN_INDENT) + line.trimStart();
  });

/** Gives headings more or less "#". */
export const shiftHeadings = (lines: readonly string[], by: number) =>
  lines.map((line) =>
    line.replace(/^#+(?= )/, ({ length }) => '#'.repeat(Math.max(1, length + by))),
  );
