/** Where the lines that are to change stand, and what reads there afterwards. */
import { BULLET, foldWidth, type LineForm, readForm } from './lineForm.ts';
import { isWord } from './settings.ts';
import { MARK, type ShownLine } from './shownLines.ts';
import { pairLines } from './pairLines.ts';
import { alignDepths, shiftHeading, withShownTabs } from './typedLevels.ts';
import { numberLike, withoutBlankLines } from './typedLines.ts';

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
  /** The numbers of its items were typed as they stood before, or not at all. */
  readonly isMoved: boolean;
}

/** A line of text. A paragraph with line breaks reads as several. */
interface Piece {
  readonly line: ShownLine;
  readonly index: number;
  readonly text: string;
  readonly form: LineForm;
  readonly isCounted: boolean;
}

function piecesOf(line: ShownLine, index: number): Piece[] {
  return line.text.split('\n').map((text, place) => {
    const counted = place === 0 ? line.counted : undefined;
    const form = text === line.text ? line.form : readForm(text, counted, line.form.heading > 0);
    return { line, index, text, form, isCounted: !!counted };
  });
}

/** What reading puts before the text: "#", the indent, a number or a bullet. */
const marksOf = ({ text, form }: Piece) => text.slice(0, text.trimEnd().length - form.text.length);

/** What stands beside the typed text on its first and its last line. */
type Rest = readonly [head: string, tail: string];
type Match = (shown: readonly Piece[], typed: readonly string[]) => Rest | undefined;

const findExact: Match = (shown, typed) => {
  const [first, last] = [shown[0]!.text, shown.at(-1)!.text];
  const [start, end] = [typed[0]!, typed.at(-1)!];
  const isOne = typed.length === 1;
  const at = isOne ? first.indexOf(start) : first.length - start.length;
  const isHere =
    at >= 0 &&
    first.startsWith(start, at) &&
    (isOne || last.startsWith(end)) &&
    typed.slice(1, -1).every((text, index) => text === shown[index + 1]!.text);
  // "# A" stands in "## A" too, but means another line.
  if (!isHere || first.slice(0, at).endsWith('#')) return undefined;
  return [first.slice(0, at), last.slice(isOne ? at + end.length : end.length)];
};

const plain = (text: string) =>
  foldWidth(text).replace(MARK, '').replaceAll('**', '').replace(/\s+/g, ' ').trim();

/** Finds whole lines, however their numbers, bullets and blanks were written. */
const findAlike: Match = (shown, typed) => {
  const isAlike = ({ form: own, isCounted }: Piece, other: LineForm) => {
    if (own.cells || other.cells)
      return own.cells?.map(plain).join('|') === other.cells?.map(plain).join('|');
    const isFree = isCounted || [own.kind, other.kind].some((kind) => !kind || kind === BULLET);
    const [whole, typed] = [own, other].map(({ label, text }) => plain(`${label} ${text}`));
    return whole === typed || (isFree && plain(own.text) === plain(other.text));
  };
  return shown.every((piece, at) => isAlike(piece, readForm(typed[at]!))) ? ['', ''] : undefined;
};

/** Finds a piece of an item, though its number has moved since it was read. */
const findMoved: Match = (shown, [start, ...others]) => {
  const { label, text } = readForm(start!);
  const rest = label && shown[0]!.isCounted && findExact(shown, [text, ...others]);
  return rest && rest[0] === marksOf(shown[0]!) ? ['', rest[1]] : undefined;
};

export const matches = [findExact, findAlike, findMoved];

/** What stood beside the old text goes back to the lines that go on with it. */
function withRest(lines: readonly string[], old: readonly string[], [head, tail]: Rest): string[] {
  const own = lines[0] ? lines.findIndex((text) => text.startsWith(old[0]!)) : 0;
  const end = lines.at(-1) ? lines.findLastIndex((text) => text.endsWith(old.at(-1)!)) : -1;
  const all = [...lines];
  all[end < 0 ? all.length - 1 : end] += tail;
  all[Math.max(0, own)] = head + all[Math.max(0, own)]!;
  return all;
}

const isBare = ({ heading, label, cells }: LineForm) => !heading && !label && !cells;
const isItem = ({ form, isCounted }: Piece) => !form.heading && (isCounted || form.kind === BULLET);

/** Whether a line was typed with the marks of the shown one, or with another number of its kind. */
function hasMarks(line: string, shown: Piece): boolean {
  const marks = marksOf(shown);
  if (!marks.trim()) return line.startsWith(marks);
  const text = line.trim();
  return text.startsWith(marks.trim()) || !!numberLike(text, shown.form.label.trim());
}

/** A line that was typed further in lies deeper. */
function withMarks(line: string, marks: string): string {
  const [typed, shown] = [line, marks].map((text) => text.slice(0, text.search(/\S|$/)));
  return (typed!.length > shown!.length ? typed! : shown!) + marks.trimStart() + line.trimStart();
}

/** Tells for each new line which old one it was made from; -1 stands for none. */
function findOrigins(old: readonly string[], wanted: readonly string[]): number[] {
  const origins = wanted.map(() => -1);
  for (const [at, text] of old.entries()) {
    const place = wanted.findIndex((line, index) => origins[index]! < 0 && line.startsWith(text));
    if (place >= 0) origins[place] = at;
  }
  // A line that was written anew keeps its place.
  const isFree = (at: number) => at < old.length && !origins.includes(at);
  return origins.map((at, index) => (at < 0 && isFree(index) ? index : at));
}

/** The new lines with the signs, indents and tabs that are shown where the old ones were typed. */
function withShownMarks(
  shown: readonly Piece[],
  before: readonly string[],
  after: readonly string[],
): string[] {
  const forms = before.map((text, at) =>
    readForm(text, undefined, shown[at]!.form.heading > 0 || undefined),
  );
  const heading = forms.findIndex((form) => form.heading > 0);
  // On a slide each text below the title is a point, though its bullet may not be shown.
  const isSlide = !isWord(shown[0]!.line.element);
  const isPoint = ({ heading, label, text }: LineForm) => !heading && !!(isSlide ? text : label);
  const item = shown.findIndex(({ form }) => isPoint(form));
  const by = heading < 0 ? 0 : shown[heading]!.form.heading - forms[heading]!.heading;
  const items = new Set([...before, ...after].filter((line) => isPoint(readForm(line))));
  const align = alignDepths(items, before[item], shown[item]?.form.depth);
  const [old, typed] = [before, after].map((lines) =>
    lines.map((line) => shiftHeading(align(line), by)),
  ) as [string[], string[]];
  const wanted =
    old.length === typed.length
      ? typed.map((text, at) => withShownTabs(shown[at]!.text, old[at]!, text))
      : typed;
  const origins = findOrigins(old, wanted);
  const isList = shown.every(isItem);
  return wanted.map((line, index) => {
    const origin = origins[index]!;
    if (line === old[origin]) return shown[origin]!.text;
    const at = origin < 0 ? Math.min(index, old.length - 1) : origin;
    const model = shown[at]!;
    // In "*only on Mondays" the star is typed below "* without VAT".
    const goesOn = origin >= 0 || (isList && !hasMarks(line, model));
    // Where the old line was typed without its marks, so are those that go on with it.
    const isBareToo = isBare(forms[at]!) && !hasMarks(old[at]!, model) && isBare(readForm(line));
    return goesOn && isBareToo && line.trim() ? withMarks(line, marksOf(model)) : line;
  });
}

/**
 * New lines in the place of several paragraphs: what stood behind a line break there still does. A new
 * line stands in a paragraph only where those on both its sides do, or where it is rewritten as a whole.
 */
function joinBroken(
  shown: readonly Piece[],
  wanted: readonly string[],
  [head, tail]: readonly [readonly Piece[], readonly Piece[]],
  near: readonly ShownLine[],
): string[] {
  const lines = shown.every(({ text }) => text) ? withoutBlankLines(wanted) : wanted;
  const old = shown.map(({ line, form }) => ({ ...line, form }));
  const typed = lines.map((line) => readForm(line));
  const origins = new Map(pairLines(old, typed, near).map((step) => [step.wanted, step.old]));
  const own = typed.map((form, at) => {
    const origin = origins.get(form);
    const isRewritten = !!origin?.text.includes('\n') && !form.text.startsWith(origin.form.text);
    return { text: lines[at]!, index: shown[old.indexOf(origin!)]?.index ?? -1, isRewritten };
  });
  const all: { text: string; index: number; isRewritten?: boolean }[] = [...head, ...own, ...tail];
  const joined: string[] = [];
  let above = { index: -1, isRewritten: false };
  for (const [at, { text, index, isRewritten = false }] of all.entries()) {
    const next = all.slice(at).find((line) => line.index >= 0);
    const goesOn = next?.index === above.index || (index < 0 && above.isRewritten);
    joined.push(goesOn ? `${joined.pop()}\n${text}` : text);
    if (!goesOn || index >= 0) above = { index, isRewritten };
  }
  return joined;
}

export function findPlaces(
  match: Match,
  lines: readonly ShownLine[],
  before: string,
  after: string,
): Place[] {
  const pieces = lines.flatMap(piecesOf);
  const typed = before.split('\n');
  const places: Place[] = [];
  for (let start = 0; start + typed.length <= pieces.length; start += 1) {
    const shown = pieces.slice(start, start + typed.length);
    const rest = match(shown, typed);
    if (!rest) continue;
    const [{ line, index: first }, last] = [shown[0]!, shown.at(-1)!.index];
    const times = typed.length === 1 ? line.text.split(before).length - 1 : 1;
    if (times > 1) {
      // A line that has the text several times changes only once.
      const wanted = line.text.replaceAll(before, () => after).split('\n');
      places.push({ first, last, wanted, isWhole: false, times, isMoved: false });
      while (pieces[start + 1]?.index === first) start += 1;
      continue;
    }
    const isMarked = !rest[0].trim() || rest[0] === marksOf(shown[0]!);
    const beside: Rest = [isMarked ? '' : rest[0], rest[1]];
    const old = withRest(typed, typed, beside);
    const head = pieces.slice(0, start).filter(({ index }) => index === first);
    const tail = pieces.slice(start + typed.length).filter(({ index }) => index === last);
    const all = withShownMarks(shown, old, withRest(after.split('\n'), typed, beside));
    const wanted = after ? all : all.filter(Boolean);
    const textOf = ({ text }: Piece) => text;
    places.push({
      first,
      last,
      wanted:
        first === last || !shown.some(({ line }) => line.text.includes('\n'))
          ? [...head.map(textOf), ...wanted, ...tail.map(textOf)]
          : joinBroken(shown, wanted, [head, tail], lines),
      isWhole: isMarked && !rest[1].trim(),
      times: 1,
      isMoved: shown.some(
        ({ form, isCounted, text }, at) =>
          isCounted && form.kind !== BULLET && text.trim() !== old[at]!.trim(),
      ),
    });
    start += typed.length - 1;
  }
  return places;
}
