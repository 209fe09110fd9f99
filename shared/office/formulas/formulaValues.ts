import { type Meanings, readNumber } from './textNumbers.ts';

export class CellError extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

/** A formula ends with this where its result would be a guess. */
export class UnknownResult extends Error {}

/** A formula that is nested deeper, or grows longer, than anybody writes one is unknown, too. */
export const isUnknown = (error: unknown): boolean =>
  error instanceof UnknownResult || error instanceof RangeError;

/** Null stands for an empty cell. */
export type Value = string | number | boolean | null | CellError;

/** Why a subtotal may leave out a cell: it is one itself, or its row is hidden, maybe by a filter. */
export type LeftOut = 'subtotal' | 'hidden' | 'filtered';

/** The values of a range. Beyond what is used, all rows are alike, and so are all columns. */
export interface Area {
  readonly height: number;
  readonly width: number;
  readonly usedHeight: number;
  readonly usedWidth: number;
  /** Rows and columns count from 0 here. */
  readonly at: (row: number, column: number) => Value;
  readonly leftOut?: (row: number, column: number) => LeftOut | undefined;
}

export type Operand = Value | Area;

export const isArea = (operand: Operand): operand is Area =>
  typeof operand === 'object' && operand !== null && 'at' in operand;

export function areaOf(rows: readonly (readonly Value[])[]): Area {
  const width = rows[0]?.length ?? 0;
  return {
    height: rows.length,
    width,
    usedHeight: rows.length,
    usedWidth: width,
    at: (row, column) => rows[row]?.[column] ?? null,
  };
}

const MOST_CALCULATED = 100_000;

/** How far an area has values. A calculation such as `A1:A99=""` has them also beyond what is used. */
function extentOf(area: Area): { height: number; width: number } {
  const { height, width, usedHeight, usedWidth } = area;
  const goesOn =
    (usedHeight < height && area.at(usedHeight, 0) !== null) ||
    (usedWidth < width && area.at(0, usedWidth) !== null);
  if (!goesOn) return { height: usedHeight, width: usedWidth };
  if (height * width > MOST_CALCULATED) throw new UnknownResult();
  return { height, width };
}

export function* valuesIn(area: Area): Generator<Value> {
  const { height, width } = extentOf(area);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) yield area.at(row, column);
  }
}

const DAY_MS = 86_400_000;
const FIRST_DAY_MS = Date.UTC(1899, 11, 30);

export const toSerial = (date: Date): number => (date.getTime() - FIRST_DAY_MS) / DAY_MS;
export const toDate = (serial: number): Date =>
  new Date(Math.round(serial * DAY_MS) + FIRST_DAY_MS);

/** The answer is undefined where the text is no number, amount, date or time. */
export function numberIn(text: string): number | undefined {
  const { meanings } = readNumber(text);
  if (meanings.length > 1) throw new UnknownResult();
  return meanings[0];
}

export function toNumber(value: Value): number {
  if (value instanceof CellError) throw value;
  if (typeof value !== 'string') return Number(value);
  const number = numberIn(value);
  if (number === undefined) throw new CellError('#VALUE!');
  return number;
}

export function divide(dividend: number, divisor: number): number {
  if (divisor === 0) throw new CellError('#DIV/0!');
  return dividend / divisor;
}

export function power(base: number, exponent: number): number {
  if (base === 0 && exponent <= 0) throw new CellError(exponent ? '#DIV/0!' : '#NUM!');
  return base ** exponent;
}

/** A sum such as 0.1 + 0.2 has more digits than a spreadsheet counts. */
export const withoutNoise = (number: number): number => Number(number.toPrecision(15));

/**
 * A result as its cell keeps it. Only what turns into a short number has noise: a third of a day
 * that lost its last digits would be less than eight hours.
 */
export function settled(number: number): number {
  const short = Number(number.toPrecision(13));
  return short === withoutNoise(number) ? short : number;
}

export function toText(value: Value): string {
  if (value instanceof CellError) throw value;
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  return typeof value === 'number' ? String(withoutNoise(value)) : (value ?? '');
}

export function toTruth(value: Value): boolean {
  if (typeof value !== 'string') return toNumber(value) !== 0;
  if (/^(?:true|false)$/i.test(value)) return value.toLowerCase() === 'true';
  throw new CellError('#VALUE!');
}

const isChinese = (text: string, at: number) => /^\p{Script=Han}/u.test(text.slice(at, at + 2));

let collator: Intl.Collator | undefined;

/** Spreadsheets put Chinese characters behind all others, the platform before them. */
function compareTexts(one: string, other: string): number {
  let at = 0;
  while (at < one.length && one[at] === other[at]) at += 1;
  const difference = Number(isChinese(one, at)) - Number(isChinese(other, at));
  if (difference !== 0) return difference;
  collator ??= new Intl.Collator('zh-CN');
  return collator.compare(one, other) || (one < other ? -1 : 1);
}

const ranks = { number: 0, string: 1, boolean: 2 };
type Filled = number | string | boolean;

/** The answer is below zero when `left` comes first. Numbers come before texts, and these before truths. */
export function compare(left: Value, right: Value): number {
  if (left instanceof CellError) throw left;
  if (right instanceof CellError) throw right;
  const empty = (other: Value): Filled =>
    typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0;
  const [a, b]: [Filled, Filled] = [left ?? empty(right), right ?? empty(left)];
  if (typeof a === 'string' && typeof b === 'string') {
    const [one, other] = [a.toLowerCase(), b.toLowerCase()];
    return one === other ? 0 : compareTexts(one, other);
  }
  if (typeof a !== typeof b) {
    return ranks[typeof a as keyof typeof ranks] - ranks[typeof b as keyof typeof ranks];
  }
  const difference = Number(a) - Number(b);
  // To round takes far longer, and only close numbers can turn out the same.
  const isClose = Math.abs(difference) <= Math.abs(Number(a)) * 1e-14;
  return isClose ? withoutNoise(Number(a)) - withoutNoise(Number(b)) : difference;
}

/** What is left of two equal sums is no difference. */
export const subtract = (from: number, number: number): number =>
  compare(from, number) === 0 ? 0 : from - number;

/** In a search, `*` and `?` stand for any signs, and `~` takes their meaning away. */
export function wildcardPattern(text: string): RegExp {
  const parts = [''];
  for (const [all, literal = all, wild] of text.matchAll(/~([*?~])|([*?])|[^]/gu)) {
    if (wild === '*') parts.push('');
    else parts.push(parts.pop() + (wild ? '.' : literal.replace(/[\\^$.|*+?()[\]{}]/, '\\$&')));
  }
  const [first = '', ...others] = parts;
  const last = others.pop();
  // Each star keeps the least that it can take: to try all ways could take for ever.
  const between = others.filter(Boolean).map((part, index) => `(?=(.*?${part}))\\${index + 1}`);
  const end = last === undefined ? '' : `.*${last}`;
  return new RegExp(`^${first}${between.join('')}${end}$`, 'isu');
}

/** This is a day in October 1954. A smaller number in a condition is hardly meant as a day. */
const FIRST_LIKELY_DAY = 20_000;

const signs: Readonly<Record<string, (order: number) => boolean>> = {
  '<': (order) => order < 0,
  '>': (order) => order > 0,
  '<=': (order) => order <= 0,
  '>=': (order) => order >= 0,
};

/** Whether a value meets a condition such as `>=60`, `华东*` or 5. */
export function condition(criterion: Value): (value: Value) => boolean {
  if (criterion === null) return condition(0);
  const text = criterion instanceof CellError ? criterion.code : toText(criterion);
  const [, sign = '', wanted = ''] = /^(<=|>=|<>|<|>|=)?(.*)$/s.exec(text) ?? [];
  const numbers = typeof criterion === 'number' ? [criterion] : readNumber(wanted).meanings;
  const holds = signs[sign];
  if (holds) {
    const tests = numbers.map((number) => {
      const limit = number ?? wanted;
      return (value: Value) => {
        if (typeof value === typeof limit) return holds(compare(value, limit));
        if (typeof value !== 'string' || typeof limit !== 'number') return false;
        // Spreadsheets pass over a typed "9:30" here, which looks like a wrong count to everybody.
        const { kind, meanings } = readNumber(value);
        const isMeant = kind === 'time' || (kind === 'date' && limit > FIRST_LIKELY_DAY);
        const fits = (meaning: number | undefined) =>
          meaning !== undefined && holds(compare(meaning, limit));
        if (isMeant && meanings.some(fits)) throw new UnknownResult();
        return false;
      };
    });
    return tests.length === 1
      ? tests[0]!
      : (value) => agreed(tests.length, (reader) => tests[reader]!(value));
  }
  const isWanted = equals(wanted, numbers, sign === '');
  if (sign !== '<>') return isWanted;
  const isNumber = numbers.some((number) => number !== undefined);
  return (value) => {
    const isFound = isWanted(value);
    // "=5" finds the text "5" too, but spreadsheets disagree on whether "<>5" passes over it.
    if (isFound && isNumber && typeof value === 'string') throw new UnknownResult();
    return !isFound;
  };
}

/** Answers what holds however a text is read. */
function agreed(readers: number, holds: (reader: number) => boolean): boolean {
  const first = holds(0);
  for (let reader = 1; reader < readers; reader++) {
    if (holds(reader) !== first) throw new UnknownResult();
  }
  return first;
}

function equals(wanted: string, numbers: Meanings, takesEmptyText: boolean) {
  if (wanted === '') {
    return (value: Value) => value === null || (takesEmptyText && value === '');
  }
  const isText = equalsText(wanted);
  const [only] = numbers;
  if (numbers.length === 1 && only === undefined) return isText;
  return (value: Value) => {
    if (typeof value === 'number') {
      return numbers.length === 1 ? compare(value, only!) === 0 : areSame([value], numbers);
    }
    if (typeof value !== 'string') return false;
    const { kind, meanings } = readNumber(value);
    if (kind === 'text') return false;
    if (isText(value)) return true;
    const isSame = areSame(meanings, numbers);
    // Not every program looks for dates and times in texts.
    if (isSame && kind !== 'number') throw new UnknownResult();
    return isSame;
  };
}

function areSame(one: Meanings, other: Meanings): boolean {
  return agreed(Math.max(one.length, other.length), (reader) => {
    const [left, right] = [one[one.length > 1 ? reader : 0], other[other.length > 1 ? reader : 0]];
    return left !== undefined && right !== undefined && compare(left, right) === 0;
  });
}

function equalsText(wanted: string): (value: Value) => boolean {
  if (/^(?:true|false)$/i.test(wanted)) {
    return (value) => value === (wanted.toLowerCase() === 'true');
  }
  const pattern = wildcardPattern(wanted);
  return (value) =>
    value instanceof CellError
      ? value.code === wanted
      : typeof value === 'string' && pattern.test(value);
}
