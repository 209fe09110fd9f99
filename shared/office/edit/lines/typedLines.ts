/**
 * Reads what was typed, once; from then on every character is text. A sign is more than that only
 * where reading the document shows the same sign again: "#" before a heading, "3." where the list
 * has come to three, "[注1]" in the line that has this note. All others stay, as in 138****1234.
 * Bold text alone is shown without a sign. There the stars must stand at the edges of words, in a
 * document that has no such stars of its own.
 */
import { spellNumber } from '../../word/countingNumbers.ts';
import { BOLD } from './boldText.ts';
import {
  BULLET,
  FIRST_WIDE,
  foldWidth,
  isTick,
  kindOf,
  LINE_END,
  type LineForm,
  readForm,
  TO_WIDE,
  wayOf,
} from './lineForm.ts';
import { MARK, type ShownLine, type ShownPart } from './shownLines.ts';

/** Without such signs, a text is nothing but text. */
export const mayMeanMore = (text: string) => /\*\*|<br/.test(text) || text.search(MARK) >= 0;

const EDGE = String.raw`[\s"'“”‘’()（）《》，。、；：,.;:!?！？|]`;
const STRONG = String.raw`(?<!\*)\*\*(?=[\p{L}\p{N}"“(（《[])((?:(?!\*\*).)*[^\s*])\*\*(?!\*)`;
const APART = new RegExp(`(?<=^|${EDGE})${STRONG}(?=$|${EDGE})`, 'gmu');

export const showsStars = (text: string) => text.search(APART) >= 0;

/** Where nothing else is new, the stars may stand anywhere. */
export const readBold = (before: string, after: string): string =>
  after.replace(
    after.replaceAll('**', '') === before ? new RegExp(STRONG, 'gu') : APART,
    `${BOLD}$1${BOLD}`,
  );

/** Rows read them by themselves. In a text with other tags, "<br>" is one of those it writes about. */
export const readLineEnds = (before: string, after: string): string =>
  /\||<br/.test(before)
    ? after
    : after
        .split('\n')
        .map((line) =>
          readForm(line).cells || /<(?!br ?\/?>)\/?\w/.test(line)
            ? line
            : line.replace(LINE_END, '\n'),
        )
        .join('\n');

/** The line under the heading of a table. */
const RULE = /^\s*\|(?:\s*:?-{2,}:?\s*\|)+\s*$/;
const isNothing = (line: string | undefined) => !line?.trim() || RULE.test(line);

/** Markdown parts paragraphs by blank lines. */
export const withoutBlankLines = (lines: readonly string[]) =>
  lines.filter((line) => !isNothing(line));

/**
 * Those that the document shows in the old line go on by themselves, and none can be added. People
 * write such signs, too: these stay.
 */
export function withoutMarks(text: string, old?: ShownLine): string {
  return text.replace(MARK, (mark) => {
    if (old?.marks.includes(mark)) return '';
    if (mark === '~~' || old?.text.includes(mark)) return mark;
    throw new Error(
      `${mark} stands for a note or a figure, which cannot be added or moved. Leave it out.`,
    );
  });
}

const WAYS = ['decimal', 'lowerLetter', 'lowerRoman', 'chineseCounting', 'decimalEnclosedCircle'];
const PLACES = Array.from({ length: 200 }, (_, index) => index + 1);

/** For which places in a list a label can stand: "i)" for the first and the ninth. */
function placesOf(label: string): number[] {
  const text = foldWidth(label).replace(/[第章节条部分]/g, '');
  const own = /(?:\p{N}+|\p{L}+)(?=[^\p{L}\p{N}]*$)/u.exec(text)?.[0].toLowerCase();
  return PLACES.filter((place) => WAYS.some((way) => spellNumber(place, way) === own));
}

interface Near {
  readonly part: ShownPart;
  readonly lines: readonly ShownLine[];
}

/** What stands round a typed line. */
interface Round extends Near {
  /** The typed ones too. */
  readonly above: readonly LineForm[];
  readonly next: string | undefined;
  readonly old: readonly ShownLine[];
  /** The numbers were typed as they stood before an earlier change. */
  readonly isMoved: boolean;
}

function isBullet({ label, heading, text }: LineForm, { above, next, lines }: Round): boolean {
  const sign = label.trim();
  const isKnown = lines.some(
    ({ form }) =>
      form.kind === BULLET && (form.label.trim() === sign || (isTick(sign) && isTick(form.label))),
  );
  if (isKnown || heading > 0 || !text) return isKnown;
  const isBeside = above.at(-1)?.kind === BULLET || !!next?.trim().startsWith('* ');
  return /^[•–-]\s/.test(label) || (/^\*\s/.test(label) && isBeside);
}

/** Whether the document will show this number here, where it counts such lines by itself. */
function isTurn(form: LineForm, { above, old, lines, part, isMoved }: Round): boolean {
  const isAlike = (one: LineForm) => one.heading === form.heading && wayOf(one) === wayOf(form);
  const isCounted = lines.some((line) => line.counted && isAlike(line.form));
  if (!isCounted && !(part.isSlide && wayOf(form) === '0.')) return !part.isSlide;
  // Only its number is new, as where others come or go.
  if (isMoved || old.some((line) => line.counted && line.form.text === form.text)) return true;
  const last = above.findLastIndex((one) => isAlike(one) && one.depth === form.depth);
  const before = last < 0 ? [] : placesOf(above[last]!.label);
  // Behind other lines, or below the next chapter, it may begin anew.
  const isNew = above
    .slice(last + 1)
    .some(({ heading }) => !form.heading || (heading > 0 && heading < form.heading));
  if (last < 0 || isNew) before.push(0);
  return placesOf(form.label).some((place) => before.includes(place - 1));
}

/** "4 Budget" has a number where others of its kind are "3 Costs". */
function withBareNumber(form: LineForm, { lines }: Round): LineForm {
  const model = lines.find(
    (line) =>
      line.counted && line.form.heading === form.heading && /[\p{L}\p{N}]$/u.test(line.counted),
  );
  if (form.label || !model) return form;
  const words = form.text.split(' ');
  const label = words.splice(0, model.counted!.split(' ').length).join(' ');
  const kind = kindOf(label);
  return kind === kindOf(model.counted!) && /\d|^[IVX]+$/.test(label)
    ? { ...form, label: `${label} `, kind, text: words.join(' ') }
    : form;
}

function readLine(line: string, isHeading: boolean | undefined, round: Round): LineForm {
  const form = readForm(line, undefined, isHeading);
  const numbered = withBareNumber(form, round);
  const { label, kind, text } = numbered;
  if (!label) return form;
  if (kind === BULLET ? isBullet(numbered, round) : isTurn(numbered, round)) return numbered;
  return { ...form, label: '', kind: '', text: label === form.label ? label + text : form.text };
}

/** `above` is the shown line above them, `old` are those that they replace. */
export function readTyped(
  typed: readonly string[],
  old: readonly ShownLine[],
  above: ShownLine | undefined,
  { part, lines }: Near,
  isMoved = false,
): LineForm[] {
  const forms = lines.slice(0, above ? lines.indexOf(above) + 1 : 0).map(({ form }) => form);
  const start = forms.length;
  const holder = (old[0] ?? above)?.holder.localName ?? '';
  const isHeading = /^(?:tc|txbxContent)$/.test(holder)
    ? false
    : old.some(({ form }) => form.heading > 0) || undefined;
  for (const [index, line] of typed.entries()) {
    if (isNothing(line)) continue;
    const isApart = index > 0 && isNothing(typed[index - 1]) && !isNothing(typed[index + 1]);
    const round = { above: forms, next: typed[index + 1], old, lines, part, isMoved };
    forms.push({ ...readLine(line, isHeading, round), isApart });
  }
  return forms.slice(start);
}

/** The label of a new line, written like another of its kind: "(3)" becomes "（3）" beside "（2）". */
function labelLike(label: string, model: string): string {
  // The "4" of "Article 4.", but all of "第四条".
  const number = /[\p{L}\p{N}.]*[\p{L}\p{N}](?=[^\p{L}\p{N}]*$)/u;
  const [own] = number.exec(foldWidth(label)) ?? [];
  const place = number.exec(foldWidth(model));
  if (!own || !place) return model;
  const [start, end] = [place.index, place.index + place[0].length];
  const isWide = model.charCodeAt(start) >= FIRST_WIDE;
  const written = isWide
    ? own.replace(/[!-~]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) + TO_WIDE))
    : own;
  return model.slice(0, start) + written + model.slice(end);
}

/** The text of a line beside another, which may have a label that the document works out by itself. */
export function textBeside(
  wanted: LineForm,
  model: ShownLine | undefined,
  isSlide: boolean,
): string {
  const { label, kind, text } = wanted;
  if (!label) return text;
  const sign = label.trim();
  if (model?.counted || (isSlide && kind === BULLET && !model?.form.label)) {
    const isShown =
      kind === BULLET
        ? /^[•*–-]$/.test(sign) || sign === model?.counted
        : isSlide || wayOf(wanted) === wayOf(model!.form);
    return isShown ? text : label + text;
  }
  // Each box is ticked or not by itself.
  const isOwn = /^[☑☒]|^☐ *[☑☒]/.test(label + model?.form.label);
  if (kind === model?.form.kind && !isOwn) return labelLike(label, model.form.label) + text;
  return (kind === BULLET ? label.replace(/^[*-]/, BULLET) : label) + text;
}
