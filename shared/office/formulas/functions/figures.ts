import {
  CellError,
  divide,
  isArea,
  numberIn,
  power,
  subtract,
  UnknownResult,
  valuesIn,
  withoutNoise,
} from '../formulaValues.ts';
import {
  allValues,
  type Arguments,
  fail,
  type FormulaFunction,
  indexes,
  number,
  numbers,
  numbersIn,
  whole,
} from './arguments.ts';

/** What each step rounds off is added in the end: the shares of a long list make up 1. */
export function sum(list: readonly number[]): number {
  let [total, lost] = [0, 0];
  for (const value of list) {
    const next = total + value;
    const [large, small] = Math.abs(total) < Math.abs(value) ? [value, total] : [total, value];
    lost += large - next + small;
    total = next;
  }
  return total + lost;
}

export const average = (list: readonly number[]) =>
  list.length > 0 ? sum(list) / list.length : fail('#DIV/0!');

const sorted = (list: readonly number[]) => list.toSorted((a, b) => a - b);

export const least = (list: readonly number[]) =>
  list.reduce((a, b) => Math.min(a, b), list[0] ?? 0);

export const most = (list: readonly number[]) =>
  list.reduce((a, b) => Math.max(a, b), list[0] ?? 0);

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
  const kind = whole(given, 0);
  const work = works[kind % 100];
  if (!work) throw new UnknownResult();
  return work(
    indexes(given, 1).flatMap((index) => {
      const { leftOut, ...area } = given.area(index);
      if (!leftOut) throw new UnknownResult();
      const at = (row: number, column: number) => {
        const reason = leftOut(row, column);
        // Below 100, rows that were hidden by hand count.
        if (reason === 'filtered' && kind < 100) throw new UnknownResult();
        const isCounted = !reason || (reason === 'hidden' && kind < 100);
        return isCounted ? area.at(row, column) : null;
      };
      return numbersIn({ ...area, at });
    }),
  );
}

function sumOfProducts(given: Arguments): number {
  const areas = indexes(given).map((index) => given.area(index));
  const [{ height, width } = fail('#VALUE!')] = areas;
  if (areas.some((area) => area.height !== height || area.width !== width)) fail('#VALUE!');
  const usedHeight = most(areas.map((area) => area.usedHeight));
  const usedWidth = most(areas.map((area) => area.usedWidth));
  let total = 0;
  // The first row that is not used stands for all of them, as with the blanks that A1:A9="" finds.
  for (let row = 0; row < Math.min(height, usedHeight + 1); row++) {
    for (let at = 0; at < Math.min(width, usedWidth + 1); at++) {
      const rows = row < usedHeight ? 1 : height - usedHeight;
      const columns = at < usedWidth ? 1 : width - usedWidth;
      const product = areas.reduce((result, area) => {
        const value = area.at(row, at);
        if (value instanceof CellError) throw value;
        return result * (typeof value === 'number' ? value : 0);
      }, 1);
      total += product * rows * columns;
    }
  }
  return total;
}

/** The value of payments, each a period later than the one before. */
const presentValue = (rate: number, payments: readonly number[], first: number) =>
  sum(payments.map((payment, index) => payment && divide(payment, (1 + rate) ** (index + first))));

function payment(given: Arguments): number {
  const [rate, count, value] = [number(given, 0), number(given, 1), number(given, 2)];
  const [end, isEarly] = [number(given, 3), number(given, 4) !== 0];
  if (rate === 0) return -(value + end) / count;
  const growth = (1 + rate) ** count;
  return (-rate * (value * growth + end)) / ((growth - 1) * (isEarly ? 1 + rate : 1));
}

/** In ranges only numbers count, otherwise also what could be one. An error counts as nothing. */
function countNumbers(given: Arguments): number {
  const counts = indexes(given).map((index) => {
    try {
      const operand = given.operand(index);
      if (isArea(operand)) {
        return Array.from(valuesIn(operand)).filter((value) => typeof value === 'number').length;
      }
      return typeof operand !== 'string' || numberIn(operand) !== undefined ? 1 : 0;
    } catch (error) {
      if (error instanceof CellError) return 0;
      throw error;
    }
  });
  return sum(counts);
}

const ofOne =
  (work: (value: number) => number): FormulaFunction =>
  (given) =>
    work(number(given, 0));

const ofAll =
  (work: (list: number[]) => number): FormulaFunction =>
  (given) =>
    work(numbers(given));

const toMultiple =
  (work: (scaled: number) => number): FormulaFunction =>
  (given) => {
    const [value, step] = [number(given, 0), number(given, 1, 1)];
    if (step === 0) return value === 0 || work === Math.ceil ? 0 : fail('#DIV/0!');
    if (value > 0 && step < 0) fail('#NUM!');
    return work(Number((value / step).toPrecision(15))) * step;
  };

export const figureFunctions: Readonly<Record<string, FormulaFunction>> = {
  SUM: ofAll(sum),
  PRODUCT: ofAll((list) => (list.length > 0 ? list.reduce((a, b) => a * b, 1) : 0)),
  AVERAGE: ofAll(average),
  MIN: ofAll(least),
  MAX: ofAll(most),
  MEDIAN: ofAll((list) => percentile(list, 0.5)),
  COUNT: countNumbers,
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
  SUMPRODUCT: sumOfProducts,
  LARGE: (given) =>
    sorted(numbersIn(given.area(0))).toReversed()[whole(given, 1) - 1] ?? fail('#NUM!'),
  SMALL: (given) => sorted(numbersIn(given.area(0)))[whole(given, 1) - 1] ?? fail('#NUM!'),
  'RANK.EQ': rank,
  'PERCENTILE.INC': (given) => percentile(numbersIn(given.area(0)), number(given, 1)),
  'QUARTILE.INC': (given) => percentile(numbersIn(given.area(0)), whole(given, 1) / 4),
  ROUND: rounding(Math.round),
  ROUNDUP: rounding(Math.ceil),
  ROUNDDOWN: rounding(Math.floor),
  TRUNC: rounding(Math.floor),
  INT: ofOne((value) => Math.floor(withoutNoise(value))),
  ABS: ofOne(Math.abs),
  SIGN: ofOne(Math.sign),
  SQRT: ofOne(Math.sqrt),
  EXP: ofOne(Math.exp),
  LN: ofOne(Math.log),
  LOG10: ofOne(Math.log10),
  LOG: (given) => {
    const [value, base] = [number(given, 0), number(given, 1, 10)];
    return base > 0 ? divide(Math.log(value), Math.log(base)) : fail('#NUM!');
  },
  PI: () => Math.PI,
  POWER: (given) => power(number(given, 0), number(given, 1)),
  MOD: (given) => {
    const [value, divisor] = [number(given, 0), number(given, 1)];
    const quotient = divide(value, divisor);
    const isWhole = Number.isInteger(value) && Number.isInteger(divisor);
    return subtract(value, divisor * Math.floor(isWhole ? quotient : withoutNoise(quotient)));
  },
  CEILING: toMultiple(Math.ceil),
  FLOOR: toMultiple(Math.floor),
  PMT: payment,
  NPV: (given) => presentValue(number(given, 0), numbers(given, 1), 1),
};
