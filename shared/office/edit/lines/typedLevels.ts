/** Gives typed lines the "#", the indents and the tabs with which the document is shown. */

const SHOWN_INDENT = 2;

/** Boxes to tick may be written as "- [ ]". */
export const withShownBoxes = (typed: string) =>
  typed.replace(
    /^(\s*)[-*] \[([ x])\] /gim,
    (_, indent: string, mark: string) => `${indent}${mark === ' ' ? '☐' : '☒'} `,
  );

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

/**
 * Items may be typed without the indent that is shown, or with three or four blanks or a tab for each
 * level. One that was typed as `typed` is shown at `depth`.
 */
export function alignDepths(items: ReadonlySet<string>, typed = '', depth = 0) {
  const widthOf = (line: string) => line.replaceAll('\t', '    ').search(/\S/);
  const known = typed ? [typed, ...items] : [...items];
  const widths = [...new Set(known.map(widthOf))].sort((one, other) => one - other);
  const own = Math.max(0, widths.indexOf(widthOf(typed)));
  const shownWidth = depth * SHOWN_INDENT;
  return (line: string) => {
    const isShown = own < depth && widthOf(typed) <= shownWidth && widthOf(line) >= shownWidth;
    if (!items.has(line) || isShown) return line;
    const level = widths.indexOf(widthOf(line)) + depth - own;
    return ' '.repeat(Math.max(0, level) * SHOWN_INDENT) + line.trimStart();
  };
}

/** Gives a heading more or less "#". */
export const shiftHeading = (line: string, by: number) =>
  line.replace(/^#+(?= )/, ({ length }) => '#'.repeat(Math.max(1, length + by)));
