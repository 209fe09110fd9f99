/**
 * Reads what was typed, once; from then on every character is text. A sign is more than that only
 * where reading the document shows the same sign again: "#" before a heading, "3." where the list
 * has come to three, "[注1]" in the line that has this note. All others stay, as in 138****1234.
 * Bold text alone is shown without a sign.
 */
import { spellNumber } from '../../word/countingNumbers.ts';
import { BOLD, withoutBold } from './boldText.ts';
import { BULLET, foldWidth, isTick, kindOf, type LineForm, readForm, wayOf } from './lineForm.ts';
import type { Room } from './newLine.ts';
import { MARK, type ShownLine } from './shownLines.ts';

const EDGE = String.raw`[\s"'“”„‘’«»()（）《》，。、；：,.;:!?！？|/]`;
const STRONG = String.raw`\*\*(?=[\p{L}\p{N}\p{S}"“(（《【[-])((?:(?!\*\*).)*[^\s*])\*\*(?!\*)`;
const APART = new RegExp(`(?<=^|${EDGE})${STRONG}(?=$|${EDGE})`, 'gmu');
/** Many words end like the others, such as 关于, 甲方 and 措施. */
const SURNAME =
  '[王李张刘陈杨黄赵吴周徐孙马朱胡郭何高林罗郑梁谢宋唐许邓韩冯曹彭曾肖萧田董潘袁蔡蒋杜叶魏苏吕丁卢姚沈姜崔谭陆汪廖石韦贾夏邹熊白孟秦邱侯尹薛闫雷龙黎陶贺毛郝顾龚邵覃武戴严莫孔汤乔赖洪樊殷颜倪庄]';
/**
 * In "张**和李**" stars hide names: a surname stands before each of them, or one character alone
 * behind "和" or a comma. In "**每周六、日**" and "**早、中、晚**" that belongs to a list.
 */
const ALONE = String.raw`\p{Script=Han}\*\*(?:[^*]*[^*、][^*、\w][\s，、；。](?![一二三四五六日])|[和与及或])\p{Script=Han}`;
const NAMES = String.raw`(?:${SURNAME}\*\*[^*]*${SURNAME}|${ALONE})\*\*`;
/** Chinese words stand without blanks. */
const WITHIN = new RegExp(
  String.raw`(?<=^|${EDGE}|\p{Script=Han})${STRONG}(?<!${NAMES})(?=$|${EDGE}|\p{Script=Han})`,
  'gmu',
);

/** In a document that shows such stars itself, they are text. */
export function readBold(typed: string, shown: string): string {
  if (shown.search(APART) >= 0) return typed;
  return typed.replace(/[^\s*]\*\*(?!\*)/.test(shown) ? APART : WITHIN, `${BOLD}$1${BOLD}`);
}

/** Markdown has such a line under the heading of a table. */
const RULE = /^\s*\|(?:\s*:?-{2,}:?\s*\|)+\s*$/;
const isNothing = (line: string) => !line.trim() || RULE.test(line);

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

const WAYS = [
  'decimal',
  'decimalZero',
  'lowerLetter',
  'lowerRoman',
  'chineseCounting',
  'decimalEnclosedCircle',
];
const PLACES = Array.from({ length: 200 }, (_, index) => index + 1);

const NUMBER = /\p{Nd}+|[一二三四五六七八九十百]+|[①-⑳]|(?<![\p{L}\p{N}])[a-z]+(?![\p{L}\p{N}])/giu;

/** A label may stand for several places in a list: "i)" is the first or the ninth. */
export function placesOf(label: string): number[] {
  const own = foldWidth(label).match(NUMBER)?.at(-1)?.toLowerCase();
  return PLACES.filter((place) => WAYS.some((way) => spellNumber(place, way) === own));
}

/** What stands round typed lines. */
interface Round extends Room {
  /** The old lines that give way to the typed ones. */
  readonly old: readonly ShownLine[];
  /** The line above the typed ones. */
  readonly above: ShownLine | undefined;
  /** Whether "#" surely begins a heading, or surely none. */
  readonly isHeading: boolean | undefined;
}

interface Typed extends Round {
  /** All that stands above a typed line, the other typed ones too. */
  readonly forms: readonly LineForm[];
  /** What stands right above and below it. */
  readonly beside: readonly (LineForm | undefined)[];
}

function isBullet(
  { label, heading, text }: LineForm,
  { beside, lines, isHeading }: Typed,
): boolean {
  if (heading > 0) return false;
  const sign = label.trim();
  const known = lines.filter(({ form }) => form.kind === BULLET).map(({ form }) => form.label);
  if (known.some((own) => own.trim() === sign || (isTick(sign) && isTick(own)))) return true;
  const isBeside = beside.some((one) => one?.kind === BULLET);
  // In a cell or a text box a single "-" is mostly a dash.
  const isList = isBeside || known.length > 0 || isHeading !== false;
  return !!text && (sign === '*' ? isBeside : isList && /^[•–-]$/.test(sign));
}

/** Whether the document will show this number here, where it counts such lines by itself. */
function isShownNumber(
  form: LineForm,
  { forms, above, beside, old, lines, part, isMoved }: Typed,
): boolean {
  const isAlike = (one: LineForm) => one.heading === form.heading && wayOf(one) === wayOf(form);
  const counted = lines.filter((line) => line.counted && isAlike(line.form));
  if (counted.length === 0 && !(part.isSlide && wayOf(form) === '0.')) return !part.isSlide;
  const rewritten = counted.filter((line) => old.includes(line)).map((line) => line.form);
  // Only its number is new, as where others come or go, or only its text.
  if (rewritten.some(({ text, label }) => text === form.text || label === form.label)) return true;
  // "Article 2 applies." is a sentence, unless items are written like this here.
  const isSmallSentence = ({ text, heading }: LineForm) =>
    !heading && /^\p{Ll}.*[.!?]$/u.test(text);
  const mayBeSentence = /\S\s+\S*[\p{L}\p{N}]\s*$/u.test(form.label) && isSmallSentence(form);
  if (mayBeSentence && !counted.some((line) => isSmallSentence(line.form))) return false;
  // "1.2" may have become "1.3" by now, but not "2.4". Each old item goes on in one line only.
  const startOf = ({ label }: LineForm) => label.replace(/[\p{L}\p{N}]+[^\p{L}\p{N}]*$/u, '');
  const typedAbove = forms.slice(above ? lines.indexOf(above) + 1 : 0).filter(isAlike);
  const hasMoved =
    typedAbove.length < rewritten.length && rewritten.some((one) => startOf(one) === startOf(form));
  // Only a very long list comes to "§ 551".
  const isLong = counted.length >= PLACES.length;
  const mayBeMoved = isMoved && (isLong || placesOf(form.label).length > 0);
  if (mayBeMoved || (hasMoved && wayOf(form) !== '0.')) return true;
  // A list ends with its section.
  const last = forms.findLast(
    (one) => isAlike(one) || (one.heading > 0 && (!form.heading || one.heading < form.heading)),
  );
  const next = placesOf(last && isAlike(last) ? last.label : '').map((place) => place + 1);
  // "1. Mai" alone is no list.
  const isDate = wayOf(form) === '0.' && !form.heading && !beside.some((one) => one?.label);
  return placesOf(form.label).some((place) => next.includes(place) || (place === 1 && !isDate));
}

/** Nobody types the blanks of a label as they are shown, and many put a sign behind it. */
const spellKind = (label: string) => kindOf(label).replace(/\s+/g, '').replace(/[–—]/g, '-');

/** Whether a label may end here. Chinese needs no blank, but "3个" is an amount. */
const isEnd = (label: string, rest: string) =>
  /^(?:\s|$)/.test(rest) ||
  (/^\p{Script=Han}/u.test(rest) && !/[\p{N}一二三四五六七八九十百]$/u.test(label));

/** "Chapter 4:" and "4" are numbers where the document counts "Chapter 3" and "3". */
export function numberLike(text: string, counted: string): string {
  const kind = spellKind(counted);
  for (let end = Math.min(text.length, counted.length + 4); end > 0; end -= 1) {
    const [own, rest] = [text.slice(0, end), text.slice(end)];
    const isAlike = (label: string) => spellKind(label) === kind;
    if (!isEnd(own, rest) || !(isAlike(own) || isAlike(own.replace(/[.:：)、]$/, '')))) continue;
    if (placesOf(own).length > 0) return own + /^\s*/.exec(rest)![0];
  }
  return '';
}

function withKnownNumber(form: LineForm, { lines }: Round): LineForm {
  const whole = form.label + form.text;
  const alike = lines.filter((line) => line.counted && line.form.heading === form.heading);
  const known = new Map(alike.map((line) => [wayOf(line.form), line]));
  if (known.has(wayOf(form))) return form;
  for (const { counted, form: model } of known.values()) {
    const label = numberLike(whole, counted!);
    if (label && label.length >= form.label.length)
      return { ...form, label, kind: model.kind, text: whole.slice(label.length) };
  }
  return form;
}

function readLine(line: string, round: Typed): LineForm {
  const form = readForm(line, undefined, round.isHeading);
  const numbered = withKnownNumber(form, round);
  if (!numbered.label) return form;
  if (numbered.kind === BULLET ? isBullet(numbered, round) : isShownNumber(numbered, round))
    return numbered;
  return { ...form, label: '', kind: '', text: form.label + form.text };
}

/**
 * Markdown has one "#" for the title and two for chapters. Here chapters may have one, or be bold
 * lines in a document without headings.
 */
function withShownChapters(forms: readonly LineForm[], { lines, old, part }: Round) {
  const typed = forms.map(({ heading }) => heading).filter(Boolean);
  if (typed.length === 0) return forms;
  if (part.isSlide) return forms.map((form) => ({ ...form, heading: Math.min(1, form.heading) }));
  const headings = lines.filter(({ form }) => form.heading > 0);
  const levels = headings.flatMap(({ form, isTitle }) => (isTitle ? [] : form.heading));
  const styles = headings.length > 0 ? part.headingStyles!.keys() : [];
  const known = new Set([...levels, ...styles]);
  // Where nothing else is new, the other level is what was asked for.
  const isNew = forms.length > 1 || old[0]?.form.text !== forms[0]!.text;
  const by = isNew && typed.includes(2) && !typed.includes(1) && !levels.includes(2) ? 1 : 0;
  return forms.map((form) => {
    const heading = form.heading && Math.max(1, form.heading - by);
    if (!heading || known.has(heading)) return { ...form, heading };
    const text = BOLD + withoutBold(form.label + form.text) + BOLD;
    return { ...form, heading: 0, label: '', kind: '', text };
  });
}

export function readTyped(typed: readonly string[], round: Round): readonly LineForm[] {
  const { lines, above } = round;
  const start = above ? lines.indexOf(above) + 1 : 0;
  const forms = lines.slice(0, start).map(({ form }) => form);
  for (const [index, line] of typed.entries()) {
    if (isNothing(line)) continue;
    const next = typed.slice(index + 1).find((one) => !isNothing(one));
    const beside = [forms.at(-1), next === undefined ? lines[start]?.form : readForm(next)];
    forms.push(readLine(line, { ...round, forms, beside }));
  }
  return withShownChapters(forms.slice(start), round);
}

/** The text of a line beside another, which may have a label that the document works out by itself. */
export function withoutCountedLabel(
  { label, kind, text }: LineForm,
  model: ShownLine | undefined,
  isSlide: boolean,
): string {
  const sign = label.trim();
  const isShown =
    kind === BULLET
      ? (model?.counted && (/^[•*–-]$/.test(sign) || sign === model.counted)) ||
        (isSlide && !model?.form.label)
      : model?.counted && (isSlide || wayOf({ kind }) === wayOf(model.form));
  if (!label || isShown) return text;
  const alike = kind === model?.form.kind && !model.counted ? model.form.label : '';
  // Markdown has only these signs, whatever the document uses.
  if (/^[*-]$/.test(sign)) return (alike || `${BULLET} `) + text;
  return label.replace(/ $/, /[\t\u3000]*$/.exec(alike)![0] || ' ') + text;
}
