/** Where the lines that are to change stand, and what reads there afterwards. */
import { BOLD } from './boldText.ts';
import { BULLET, foldWidth, type LineForm, readForm } from './lineForm.ts';
import { alignDepths, shiftHeadings, withShownTabs } from './typedLevels.ts';
import { MARK, type ShownLine } from './shownLines.ts';
import { readBold } from './typedLines.ts';

export interface Place {
  /** The numbers of the first and the last line. */
  readonly first: number;
  readonly last: number;
  /** Whole lines. */
  readonly wanted: readonly string[];
  /** Nothing but marks such as "# " stands beside the found text. */
  readonly isWhole: boolean;
  /** How often the text stands there. */
  readonly times: number;
  /** Its numbers were typed as they stood before, or not at all. */
  readonly isMoved?: boolean;
}

/** What reading puts before the text: "#", the indent, a number or a bullet. */
const marksOf = ({ text, form }: ShownLine) => text.slice(0, text.length - form.text.length);

/** Where `before` was written without marks, so are the lines that go on with it. */
function addMarks(wanted: readonly string[], line: ShownLine, own: number): string[] {
  const isItem = line.form.heading === 0 && (line.counted || line.form.kind === BULLET);
  return wanted.map((text, index) => {
    const { heading, label, cells } = readForm(text);
    const isBare = text.trim() && !heading && !label && !cells;
    return isBare && (index === own || isItem) ? marksOf(line) + text : text;
  });
}

/** What is left of the old lines goes back to those of the new ones that go on with them. */
function joinRest(
  [head, tail]: readonly [string, string],
  line: ShownLine,
  [before, after]: readonly [string, string],
): string[] {
  const isIndent = !!head && !head.trim();
  const isBare = head === marksOf(line);
  const depth = isIndent || isBare ? line.form.depth : 0;
  const [old, wanted] = [before, after].map((text) => alignDepths(text.split('\n'), 0, depth)) as [
    string[],
    string[],
  ];
  const isFirst = !wanted[0] || head.endsWith('\n');
  const start = isFirst ? 0 : wanted.findIndex((text) => text.startsWith(old[0]!));
  const end = tail.startsWith('\n')
    ? -1
    : wanted.findLastIndex((text) => text && text.endsWith(old.at(-1)!));
  wanted[end < 0 ? wanted.length - 1 : end] += tail;
  const own = Math.max(0, start);
  if (head && isBare) return addMarks(wanted, line, own);
  if (!isIndent) wanted[own] = head + wanted[own]!;
  return wanted;
}

export function findExact(lines: readonly ShownLine[], before: string, after: string): Place[] {
  const text = lines.map((line) => line.text).join('\n');
  let next = 0;
  const starts = lines.map((line) => (next += line.text.length + 1) - line.text.length - 1);
  const lineAt = (place: number) => starts.findLastIndex((start) => start <= place);
  const places: Place[] = [];
  for (let at = text.indexOf(before); at >= 0; at = text.indexOf(before, at + before.length)) {
    const [first, last] = [lineAt(at), lineAt(at + before.length - 1)];
    const head = text.slice(starts[first], at);
    const tail = text.slice(at + before.length, starts[last]! + lines[last]!.text.length);
    // "# A" stands in "## A" too, but means another line.
    if (head.endsWith('#')) continue;
    const above = places.at(-1);
    if (above && above.last >= first) {
      // Several on one line change it together.
      const all = text.slice(starts[above.first], starts[last]! + lines[last]!.text.length);
      const wanted = all.replaceAll(before, () => after).split('\n');
      places.splice(-1, 1, { ...above, last, wanted, isWhole: false, times: above.times + 1 });
      continue;
    }
    const isWhole = !tail.trim() && (!head.trim() || head === marksOf(lines[first]!));
    const wanted = joinRest([head, tail], lines[first]!, [before, after]);
    const isMoved = !!head && head === marksOf(lines[first]!);
    places.push({ first, last, wanted, isWhole, times: 1, isMoved });
  }
  return places;
}

/** A piece of an item, though its number has moved since it was read. */
export function findMoved(lines: readonly ShownLine[], before: string, after: string): Place[] {
  const [old, wanted] = [before, after].map((text) => {
    const { label } = readForm(text.split('\n')[0]!);
    return label && text.replace(label, '').trimStart();
  });
  if (!old || !wanted) return [];
  return findExact(lines, old, wanted).flatMap((place) => {
    const { counted, form } = lines[place.first]!;
    const isHere = counted && form.text.startsWith(old.split('\n')[0]!);
    return isHere ? { ...place, isMoved: true } : [];
  });
}

const plain = (text: string) =>
  foldWidth(readBold('', text)).replace(MARK, '').replaceAll(BOLD, '').replace(/\s+/g, ' ').trim();

/** Whether both can only mean the same line, however its number, bullet and blanks are written. */
function isAlike(shown: LineForm, typed: LineForm, isCounted: boolean): boolean {
  if (shown.cells || typed.cells) {
    return shown.cells?.map(plain).join('|') === typed.cells?.map(plain).join('|');
  }
  const isFree = isCounted || [shown.kind, typed.kind].some((kind) => !kind || kind === BULLET);
  return (
    plain(shown.text) === plain(typed.text) && (isFree || plain(shown.label) === plain(typed.label))
  );
}

/** A paragraph with line breaks reads as several lines. */
const piecesOf = (line: ShownLine, index: number) =>
  line.text.split('\n').map((text, place) => {
    const counted = place === 0 ? line.counted : undefined;
    return {
      line,
      index,
      text,
      form: readForm(text, counted, line.form.heading > 0),
      isCounted: !!counted,
    };
  });

/** Gives the lines of a text the "#" and the indents that `shown` has where `typed` was written. */
function spellLike(typed: readonly LineForm[], shown: readonly LineForm[]) {
  const heading = typed.findIndex((form) => form.heading > 0);
  const item = typed.findIndex((form) => form.label && !form.heading);
  return (text: string) => {
    const lines = text.split('\n');
    const by = heading < 0 ? 0 : shown[heading]!.heading - typed[heading]!.heading;
    const depths =
      item < 0 ? ([0, 0] as const) : ([typed[item]!.depth, shown[item]!.depth] as const);
    return shiftHeadings(alignDepths(lines, ...depths), by);
  };
}

/** Whole lines that were not written as they are shown. Numbers may have moved meanwhile. */
export function findAlike(lines: readonly ShownLine[], before: string, after: string): Place[] {
  const pieces = lines.flatMap(piecesOf);
  const old = before.split('\n').map((text) => readForm(text));
  return pieces.flatMap((_, start): Place[] => {
    const found = pieces.slice(start, start + old.length);
    const isHere =
      found.length === old.length &&
      found.every(({ form, isCounted }, at) => isAlike(form, old[at]!, isCounted));
    if (!isHere) return [];
    const [first, last] = [found[0]!.index, found.at(-1)!.index];
    const textOf = (some: typeof pieces) => some.map(({ text }) => text);
    const head = textOf(pieces.slice(0, start).filter(({ index }) => index === first));
    const tail = textOf(pieces.slice(start + old.length).filter(({ index }) => index === last));
    const asShown = spellLike(
      old,
      found.map(({ form }) => form),
    );
    const typed = asShown(before);
    let wanted = asShown(after);
    if (wanted.length === typed.length)
      wanted = wanted.map((text, at) => withShownTabs(found[at]!.text, typed[at]!, text));
    for (const [at, form] of old.entries()) {
      const text = typed[at]!;
      const own = wanted.findIndex((line) => line.startsWith(text));
      if (wanted[own] === text) wanted[own] = found[at]!.text;
      else if (!form.heading && !form.label) wanted = addMarks(wanted, found[at]!.line, own);
    }
    const isMoved = found.some(
      ({ form, isCounted }, at) => isCounted && !!old[at]!.label && form.label !== old[at]!.label,
    );
    wanted = [...head, ...wanted, ...tail];
    return [{ first, last, wanted, isWhole: true, times: 1, isMoved }];
  });
}
