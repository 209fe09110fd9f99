import { format } from 'numfmt';
import type { Reference } from './formulaSyntax.ts';
import {
  type Area,
  CellError,
  compare,
  condition,
  isArea,
  numberIn,
  type Operand,
  toDate,
  toNumber,
  toSerial,
  toText,
  toTruth,
  UnknownResult,
  type Value,
  valuesIn,
  wildcardPattern,
} from './formulaValues.ts';

/** What a function is given. Nothing is worked out before it is asked for. */
export interface Arguments {
  readonly count: number;
  readonly at: { readonly row: number; readonly column: number };
  readonly isGiven: (index: number) => boolean;
  readonly value: (index: number) => Value;
  /** A range stays one. */
  readonly operand: (index: number) => Operand;
  /** A single value becomes a range, and a calculation with ranges gives one. */
  readonly area: (index: number) => Area;
  readonly reference: (index: number) => Reference | undefined;
}

type FormulaFunction = (given: Arguments) => Operand;

const fail = (code: string): never => {
  throw new CellError(code);
};
const number = (given: Arguments, index: number, missing = 0): number =>
  given.isGiven(index) ? toNumber(given.value(index)) : missing;
const whole = (given: Arguments, index: number, missing = 0) =>
  Math.trunc(number(given, index, missing));
const text = (given: Arguments, index: number): string => toText(given.value(index));

const indexes = ({ count }: Arguments, from = 0): number[] =>
  Array.from({ length: Math.max(0, count - from) }, (_, index) => index + from);

/** In ranges only numbers count; a value that is written into the formula is turned into one. */
function numbers(given: Arguments, from = 0): number[] {
  return indexes(given, from).flatMap((index) => {
    const operand = given.operand(index);
    return isArea(operand) ? numbersIn(operand) : toNumber(operand);
  });
}

function numbersIn(area: Area): number[] {
  const found: number[] = [];
  for (const value of valuesIn(area)) {
    if (value instanceof CellError) throw value;
    if (typeof value === 'number') found.push(value);
  }
  return found;
}

function allValues(given: Arguments, from = 0): Value[] {
  return indexes(given, from).flatMap((index) => {
    const operand = given.operand(index);
    return isArea(operand) ? [...valuesIn(operand)] : operand;
  });
}

const sum = (list: readonly number[]) => list.reduce((total, value) => total + value, 0);
const average = (list: readonly number[]) =>
  list.length > 0 ? sum(list) / list.length : fail('#DIV/0!');
const sorted = (list: readonly number[]) => list.toSorted((a, b) => a - b);
const least = (list: readonly number[]) => list.reduce((a, b) => Math.min(a, b), list[0] ?? 0);
const most = (list: readonly number[]) => list.reduce((a, b) => Math.max(a, b), list[0] ?? 0);

function variance(list: readonly number[], isSample: boolean): number {
  const divisor = list.length - (isSample ? 1 : 0);
  if (divisor <= 0) fail('#DIV/0!');
  const middle = average(list);
  return sum(list.map((value) => (value - middle) ** 2)) / divisor;
}

/** 1.005 is stored as a little less, yet a spreadsheet rounds it up. */
function rounded(value: number, digits: number, work: (scaled: number) => number): number {
  const scaled = Number((Math.abs(value) * 10 ** digits).toPrecision(15));
  return (Math.sign(value) * work(scaled)) / 10 ** digits;
}
const rounding =
  (work: (scaled: number) => number): FormulaFunction =>
  (given) =>
    rounded(number(given, 0), whole(given, 1), work);

interface Tested {
  readonly area: Area;
  readonly fits: (value: Value) => boolean;
}

/** Ranges of one size with the condition for each. */
function conditions(given: Arguments, from: number): Tested[] {
  const pairs = indexes(given, from)
    .filter((index) => (index - from) % 2 === 0)
    .map((index) => ({ area: given.area(index), fits: condition(given.value(index + 1)) }));
  const { height, width } = pairs[0]?.area ?? fail('#VALUE!');
  if (pairs.some(({ area }) => area.height !== height || area.width !== width)) fail('#VALUE!');
  return pairs;
}

const usedSize = (pairs: readonly Tested[]) => [
  most(pairs.map(({ area }) => area.usedHeight)),
  most(pairs.map(({ area }) => area.usedWidth)),
];

/** The places where all conditions hold, as far as the ranges are used. */
function* matches(pairs: readonly Tested[]): Generator<[row: number, column: number]> {
  const [height = 0, width = 0] = usedSize(pairs);
  for (let row = 0; row < height; row++) {
    for (let at = 0; at < width; at++) {
      if (pairs.every(({ area, fits }) => fits(area.at(row, at)))) yield [row, at];
    }
  }
}

function numbersWhere(values: Area, places: Iterable<readonly [number, number]>): number[] {
  const found: number[] = [];
  for (const [row, column] of places) {
    const value = values.at(row, column);
    if (value instanceof CellError) throw value;
    if (typeof value === 'number') found.push(value);
  }
  return found;
}

/** SUMIF(range, condition, values) and its like; without values the range itself counts. */
const ofOneCondition =
  (work: (list: number[]) => number): FormulaFunction =>
  (given) => {
    const pair = { ...given, count: 2 };
    return work(numbersWhere(given.area(given.isGiven(2) ? 2 : 0), matches(conditions(pair, 0))));
  };
const ofConditions =
  (work: (list: number[]) => number): FormulaFunction =>
  (given) =>
    work(numbersWhere(given.area(0), matches(conditions(given, 1))));

function countMatches(given: Arguments): number {
  const pairs = conditions(given, 0);
  const [height = 0, width = 0] = usedSize(pairs);
  const { area } = pairs[0]!;
  const unused = area.height * area.width - height * width;
  const isEmptyCounted = pairs.every(({ fits }) => fits(null));
  return Array.from(matches(pairs)).length + (isEmptyCounted ? unused : 0);
}

const column = (area: Area, at: number): Area => ({
  ...area,
  width: 1,
  usedWidth: Math.min(1, Math.max(0, area.usedWidth - at)),
  at: (row) => area.at(row, at),
});
const turned = (area: Area): Area => ({
  height: area.width,
  width: area.height,
  usedHeight: area.usedWidth,
  usedWidth: area.usedHeight,
  at: (row, at) => area.at(at, row),
});
/** As a column, whichever way it lies. */
const asList = (area: Area): Area => (area.width > 1 && area.height === 1 ? turned(area) : area);

/** 0 looks for the same value, 1 for the last that is not larger, -1 for the last not smaller. */
function findPlace(wanted: Value, list: Area, order: number, hasWildcards = true): number {
  if (wanted instanceof CellError) throw wanted;
  const pattern =
    hasWildcards && typeof wanted === 'string' && /[*?~]/.test(wanted) && wildcardPattern(wanted);
  let found = -1;
  for (let row = 0; row < list.usedHeight; row++) {
    const value = list.at(row, 0);
    if (typeof value !== typeof (wanted ?? 0) || value instanceof CellError) continue;
    if (order === 0) {
      if (pattern ? pattern.test(String(value)) : compare(value, wanted) === 0) return row;
    } else if (compare(value, wanted) * order <= 0) found = row;
    else break;
  }
  return found >= 0 ? found : fail('#N/A');
}

/** Shown empty cells of a looked-up table count as 0. */
const lookUp =
  (turn: (area: Area) => Area): FormulaFunction =>
  (given) => {
    const table = turn(given.area(1));
    const at = whole(given, 2) - 1;
    if (at < 0) fail('#VALUE!');
    if (at >= table.width) fail('#REF!');
    const isClose = given.count < 4 || (given.isGiven(3) && toTruth(given.value(3)));
    return table.at(findPlace(given.value(0), column(table, 0), isClose ? 1 : 0), at);
  };

function crossLookUp(given: Arguments): Operand {
  const [order, search] = [whole(given, 4), whole(given, 5, 1)];
  if (search !== 1 || ![0, 2].includes(order)) throw new UnknownResult();
  const [keys, values] = [asList(given.area(1)), asList(given.area(2))];
  if (values.width > 1) throw new UnknownResult();
  try {
    return values.at(findPlace(given.value(0), keys, 0, order === 2), 0);
  } catch (error) {
    if (error instanceof CellError && error.code === '#N/A' && given.isGiven(3)) {
      return given.value(3);
    }
    throw error;
  }
}

function pickFrom(given: Arguments): Operand {
  const area = given.area(0);
  const isRow = area.height === 1 && !given.isGiven(2);
  const [row, at] = isRow ? [1, whole(given, 1)] : [whole(given, 1), whole(given, 2, 1)];
  if (row < 1 || at < 1) throw new UnknownResult();
  return row > area.height || at > area.width ? fail('#REF!') : area.at(row - 1, at - 1);
}

const caught =
  (isCaught: (error: CellError) => boolean): FormulaFunction =>
  (given) => {
    try {
      const value = given.value(0);
      if (!(value instanceof CellError)) return value;
      throw value;
    } catch (error) {
      if (error instanceof CellError && isCaught(error)) return given.value(1) ?? '';
      throw error;
    }
  };

/** Of the value itself, errors among them. */
const about =
  (holds: (value: Value) => boolean): FormulaFunction =>
  (given) => {
    try {
      return holds(given.value(0));
    } catch (error) {
      if (error instanceof CellError) return holds(error);
      throw error;
    }
  };

function truths(given: Arguments): boolean[] {
  const found = indexes(given).flatMap((index) => {
    const operand = given.operand(index);
    if (!isArea(operand)) return toTruth(operand);
    return [...valuesIn(operand)].flatMap((value) =>
      typeof value === 'boolean' || typeof value === 'number' ? toTruth(value) : [],
    );
  });
  return found.length > 0 ? found : fail('#VALUE!');
}

function firstThatHolds(given: Arguments): Value {
  for (let index = 0; index + 1 < given.count; index += 2) {
    if (toTruth(given.value(index))) return given.value(index + 1);
  }
  return fail('#N/A');
}

function switched(given: Arguments): Value {
  const wanted = given.value(0);
  for (let index = 1; index + 1 < given.count; index += 2) {
    if (compare(wanted, given.value(index)) === 0) return given.value(index + 1);
  }
  return given.count % 2 === 0 ? given.value(given.count - 1) : fail('#N/A');
}

function day(given: Arguments, index: number): Date {
  const serial = number(given, index);
  // Spreadsheets count a 29 February 1900.
  if (serial < 0) fail('#NUM!');
  if (serial < 61) throw new UnknownResult();
  return toDate(Math.floor(serial));
}

/** The same day some months later, or the last of a shorter month. */
function monthsLater(date: Date, months: number, isEnd = false): number {
  const [year, month] = [date.getUTCFullYear(), date.getUTCMonth() + months];
  const last = new Date(Date.UTC(year, month + 1, 0));
  if (!isEnd) last.setUTCDate(Math.min(date.getUTCDate(), last.getUTCDate()));
  return toSerial(last);
}

function wholeMonths(from: Date, to: Date): number {
  const months =
    (to.getUTCFullYear() - from.getUTCFullYear()) * 12 + to.getUTCMonth() - from.getUTCMonth();
  return to.getUTCDate() < from.getUTCDate() ? months - 1 : months;
}

function dateDifference(given: Arguments): number {
  const [from, to] = [day(given, 0), day(given, 1)];
  if (from > to) fail('#NUM!');
  const unit = text(given, 2).toUpperCase();
  if (unit === 'D') return toSerial(to) - toSerial(from);
  if (unit === 'M') return wholeMonths(from, to);
  if (unit === 'Y') return Math.floor(wholeMonths(from, to) / 12);
  if (unit === 'YM') return wholeMonths(from, to) % 12;
  throw new UnknownResult();
}

function workingDays(given: Arguments): number {
  const [one, other] = [toSerial(day(given, 0)), toSerial(day(given, 1))];
  const free = new Set(given.isGiven(2) ? numbersIn(given.area(2)) : []);
  const [first, last] = [Math.min(one, other), Math.max(one, other)];
  if (last - first > 100_000) throw new UnknownResult();
  let days = 0;
  for (let serial = first; serial <= last; serial++) {
    if (toDate(serial).getUTCDay() % 6 !== 0 && !free.has(serial)) days += 1;
  }
  return one <= other ? days : -days;
}

function weekday(given: Arguments): number {
  const sundayFirst = day(given, 0).getUTCDay();
  const kind = whole(given, 1, 1);
  if (kind === 1) return sundayFirst + 1;
  if (kind === 2) return sundayFirst || 7;
  if (kind === 3) return (sundayFirst + 6) % 7;
  throw new UnknownResult();
}

/** The clock on the wall, as a spreadsheet counts. */
function now(): number {
  const date = new Date();
  return toSerial(new Date(date.getTime() - date.getTimezoneOffset() * 60_000));
}

function formatted(given: Arguments): string {
  const value = given.value(0);
  if (value instanceof CellError) throw value;
  const pattern = text(given, 1);
  const shown = typeof value === 'string' ? (numberIn(value) ?? value) : value;
  try {
    return format(pattern, shown, { locale: 'zh-CN' });
  } catch {
    throw new UnknownResult();
  }
}

function found(given: Arguments, pattern: RegExp | string, within: string): number {
  const start = whole(given, 2, 1) - 1;
  if (start < 0) fail('#VALUE!');
  const rest = within.slice(start);
  const at = typeof pattern === 'string' ? rest.indexOf(pattern) : rest.search(pattern);
  return at >= 0 ? at + start + 1 : fail('#VALUE!');
}

function substituted(given: Arguments): string {
  const [source, old, replacement] = [text(given, 0), text(given, 1), text(given, 2)];
  if (old === '') return source;
  if (!given.isGiven(3)) return source.replaceAll(old, () => replacement);
  const wanted = whole(given, 3);
  let count = 0;
  return source.replaceAll(old, (same) => (++count === wanted ? replacement : same));
}

function joined(given: Arguments): string {
  const [between, skipsEmpty] = [text(given, 0), toTruth(given.value(1))];
  const texts = allValues(given, 2).map(toText);
  return texts.filter((part) => part !== '' || !skipsEmpty).join(between);
}

/** The last of the sorted values at or below a share of the way, and what lies on to the next. */
function percentile(list: readonly number[], share: number): number {
  if (list.length === 0 || share < 0 || share > 1) fail('#NUM!');
  const ordered = sorted(list);
  const place = share * (ordered.length - 1);
  const low = ordered[Math.floor(place)]!;
  return low + (place % 1) * ((ordered[Math.ceil(place)] ?? low) - low);
}

function rank(given: Arguments): number {
  const wanted = number(given, 0);
  const list = numbersIn(given.area(1));
  if (!list.includes(wanted)) fail('#N/A');
  const isRising = whole(given, 2) !== 0;
  return 1 + list.filter((value) => (isRising ? value < wanted : value > wanted)).length;
}

function subtotal(given: Arguments): number {
  const works: Record<number, (list: number[]) => number> = {
    1: average,
    2: (list) => list.length,
    4: most,
    5: least,
    9: sum,
  };
  // Hidden rows and other subtotals would have to be left out.
  for (const index of indexes(given, 1)) if (!given.reference(index)) throw new UnknownResult();
  const work = works[whole(given, 0) % 100];
  if (!work) throw new UnknownResult();
  return work(numbers(given, 1));
}

/** The value of payments, each a period later than the one before. */
const presentValue = (rate: number, payments: readonly number[], first: number) =>
  sum(payments.map((payment, index) => payment / (1 + rate) ** (index + first)));

function payment(given: Arguments): number {
  const [rate, count, value] = [number(given, 0), number(given, 1), number(given, 2)];
  const [end, isEarly] = [number(given, 3), number(given, 4) !== 0];
  if (rate === 0) return -(value + end) / count;
  const growth = (1 + rate) ** count;
  return (-rate * (value * growth + end)) / ((growth - 1) * (isEarly ? 1 + rate : 1));
}

const truncated = (given: Arguments, from: (characters: string[], count: number) => string[]) => {
  const count = whole(given, 1, 1);
  return count < 0 ? fail('#VALUE!') : from(text(given, 0).split(''), count).join('');
};
const ofOne =
  (work: (value: number) => number): FormulaFunction =>
  (given) => {
    const result = work(number(given, 0));
    return Number.isFinite(result) ? result : fail('#NUM!');
  };
const ofAll =
  (work: (list: number[]) => number): FormulaFunction =>
  (given) =>
    work(numbers(given));
const ofText =
  (work: (value: string) => Value): FormulaFunction =>
  (given) =>
    work(text(given, 0));
const ofDay =
  (work: (date: Date) => number): FormulaFunction =>
  (given) =>
    work(day(given, 0));

/** Upwards or downwards to a multiple. */
const toMultiple =
  (work: (scaled: number) => number): FormulaFunction =>
  (given) => {
    const [value, step] = [number(given, 0), number(given, 1, 1)];
    if (step === 0) return 0;
    if (value > 0 && step < 0) fail('#NUM!');
    return work(Number((value / step).toPrecision(15))) * step;
  };

const table: Readonly<Record<string, FormulaFunction>> = {
  SUM: ofAll(sum),
  PRODUCT: ofAll((list) => (list.length > 0 ? list.reduce((a, b) => a * b, 1) : 0)),
  AVERAGE: ofAll(average),
  MIN: ofAll(least),
  MAX: ofAll(most),
  MEDIAN: ofAll((list) => percentile(list, 0.5)),
  COUNT: (given) => allValues(given).filter((value) => typeof value === 'number').length,
  COUNTA: (given) => allValues(given).filter((value) => value !== null).length,
  COUNTBLANK: (given) => {
    const area = given.area(0);
    const filled = Array.from(valuesIn(area)).filter((value) => value !== null && value !== '');
    return area.height * area.width - filled.length;
  },
  'STDEV.S': ofAll((list) => Math.sqrt(variance(list, true))),
  'STDEV.P': ofAll((list) => Math.sqrt(variance(list, false))),
  'VAR.S': ofAll((list) => variance(list, true)),
  'VAR.P': ofAll((list) => variance(list, false)),
  SUBTOTAL: subtotal,
  SUMPRODUCT: (given) => {
    const areas = indexes(given).map((index) => given.area(index));
    const [{ height, width, usedHeight, usedWidth } = fail('#VALUE!')] = areas;
    if (areas.some((area) => area.height !== height || area.width !== width)) fail('#VALUE!');
    let total = 0;
    for (let row = 0; row < usedHeight; row++) {
      for (let at = 0; at < usedWidth; at++) {
        total += areas.reduce((product, area) => {
          const value = area.at(row, at);
          if (value instanceof CellError) throw value;
          return product * (typeof value === 'number' ? value : 0);
        }, 1);
      }
    }
    return total;
  },
  SUMIF: ofOneCondition(sum),
  AVERAGEIF: ofOneCondition(average),
  SUMIFS: ofConditions(sum),
  AVERAGEIFS: ofConditions(average),
  MAXIFS: ofConditions(most),
  MINIFS: ofConditions(least),
  COUNTIF: countMatches,
  COUNTIFS: countMatches,
  LARGE: (given) => sorted(numbersIn(given.area(0))).at(-whole(given, 1)) ?? fail('#NUM!'),
  SMALL: (given) => sorted(numbersIn(given.area(0)))[whole(given, 1) - 1] ?? fail('#NUM!'),
  'RANK.EQ': rank,
  'PERCENTILE.INC': (given) => percentile(numbersIn(given.area(0)), number(given, 1)),
  'QUARTILE.INC': (given) => percentile(numbersIn(given.area(0)), whole(given, 1) / 4),

  ROUND: rounding(Math.round),
  ROUNDUP: rounding(Math.ceil),
  ROUNDDOWN: rounding(Math.floor),
  TRUNC: rounding(Math.floor),
  INT: ofOne((value) => Math.floor(Number(value.toPrecision(15)))),
  ABS: ofOne(Math.abs),
  SIGN: ofOne(Math.sign),
  SQRT: ofOne(Math.sqrt),
  EXP: ofOne(Math.exp),
  LN: ofOne(Math.log),
  LOG10: ofOne(Math.log10),
  LOG: (given) => Math.log(number(given, 0)) / Math.log(number(given, 1, 10)),
  PI: () => Math.PI,
  POWER: (given) => number(given, 0) ** number(given, 1),
  MOD: (given) => {
    const [value, divisor] = [number(given, 0), number(given, 1)];
    return divisor === 0 ? fail('#DIV/0!') : value - divisor * Math.floor(value / divisor);
  },
  CEILING: toMultiple(Math.ceil),
  FLOOR: toMultiple(Math.floor),
  PMT: payment,
  NPV: (given) => presentValue(number(given, 0), numbers(given, 1), 1),

  IF: (given) => {
    const index = toTruth(given.value(0)) ? 1 : 2;
    if (index >= given.count) return index === 2 ? false : true;
    return given.operand(index) ?? 0;
  },
  IFS: firstThatHolds,
  SWITCH: switched,
  CHOOSE: (given) => {
    const index = whole(given, 0);
    return index >= 1 && index < given.count ? given.value(index) : fail('#VALUE!');
  },
  IFERROR: caught(() => true),
  IFNA: caught(({ code }) => code === '#N/A'),
  AND: (given) => truths(given).every(Boolean),
  OR: (given) => truths(given).some(Boolean),
  NOT: (given) => !toTruth(given.value(0)),
  TRUE: () => true,
  FALSE: () => false,
  NA: () => fail('#N/A'),
  ISBLANK: about((value) => value === null),
  ISNUMBER: about((value) => typeof value === 'number'),
  ISTEXT: about((value) => typeof value === 'string'),
  ISERROR: about((value) => value instanceof CellError),
  ISNA: about((value) => value instanceof CellError && value.code === '#N/A'),

  VLOOKUP: lookUp((area) => area),
  HLOOKUP: lookUp(turned),
  XLOOKUP: crossLookUp,
  INDEX: pickFrom,
  MATCH: (given) =>
    findPlace(given.value(0), asList(given.area(1)), Math.sign(whole(given, 2, 1))) + 1,
  ROW: (given) =>
    given.isGiven(0) ? (given.reference(0) ?? fail('#VALUE!')).first.row : given.at.row,
  COLUMN: (given) =>
    given.isGiven(0) ? (given.reference(0) ?? fail('#VALUE!')).first.column : given.at.column,
  ROWS: (given) => given.area(0).height,
  COLUMNS: (given) => given.area(0).width,

  CONCATENATE: (given) =>
    indexes(given)
      .map((index) => text(given, index))
      .join(''),
  CONCAT: (given) => allValues(given).map(toText).join(''),
  TEXTJOIN: joined,
  TEXT: formatted,
  VALUE: (given) => toNumber(given.value(0)),
  LEFT: (given) => truncated(given, (characters, count) => characters.slice(0, count)),
  RIGHT: (given) =>
    truncated(given, (characters, count) =>
      characters.slice(Math.max(0, characters.length - count)),
    ),
  MID: (given) => {
    const [start, count] = [whole(given, 1), whole(given, 2)];
    return start < 1 || count < 0
      ? fail('#VALUE!')
      : text(given, 0).slice(start - 1, start - 1 + count);
  },
  LEN: ofText((value) => value.length),
  TRIM: ofText((value) => value.replace(/ +/g, ' ').replace(/^ | $/g, '')),
  UPPER: ofText((value) => value.toUpperCase()),
  LOWER: ofText((value) => value.toLowerCase()),
  REPT: (given) => {
    const count = whole(given, 1);
    const repeated = text(given, 0);
    return count < 0 || repeated.length * count > 32_767 ? fail('#VALUE!') : repeated.repeat(count);
  },
  EXACT: (given) => text(given, 0) === text(given, 1),
  SUBSTITUTE: substituted,
  FIND: (given) => found(given, text(given, 0), text(given, 1)),
  SEARCH: (given) => {
    const { source } = wildcardPattern(text(given, 0));
    return found(given, new RegExp(source.slice(1, -1), 'isu'), text(given, 1));
  },

  TODAY: () => Math.floor(now()),
  NOW: now,
  DATE: (given) => {
    const year = whole(given, 0);
    return toSerial(
      new Date(Date.UTC(year < 1900 ? year + 1900 : year, whole(given, 1) - 1, whole(given, 2))),
    );
  },
  YEAR: ofDay((date) => date.getUTCFullYear()),
  MONTH: ofDay((date) => date.getUTCMonth() + 1),
  DAY: ofDay((date) => date.getUTCDate()),
  HOUR: (given) => toDate(number(given, 0)).getUTCHours(),
  MINUTE: (given) => toDate(number(given, 0)).getUTCMinutes(),
  WEEKDAY: weekday,
  EDATE: (given) => monthsLater(day(given, 0), whole(given, 1)),
  EOMONTH: (given) => monthsLater(day(given, 0), whole(given, 1), true),
  DAYS: (given) => toSerial(day(given, 0)) - toSerial(day(given, 1)),
  DATEDIF: dateDifference,
  NETWORKDAYS: workingDays,
};

const olderNames = {
  STDEV: 'STDEV.S',
  STDEVP: 'STDEV.P',
  VAR: 'VAR.S',
  VARP: 'VAR.P',
  RANK: 'RANK.EQ',
  PERCENTILE: 'PERCENTILE.INC',
  QUARTILE: 'QUARTILE.INC',
};

export const formulaFunctions: ReadonlyMap<string, FormulaFunction> = new Map([
  ...Object.entries(table),
  ...Object.entries(olderNames).map(([older, name]) => [older, table[name]!] as const),
]);
