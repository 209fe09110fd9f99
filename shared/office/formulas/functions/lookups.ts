import {
  type Area,
  CellError,
  compare,
  type Operand,
  toTruth,
  UnknownResult,
  type Value,
  wildcardPattern,
} from '../formulaValues.ts';
import { type Arguments, fail, type FormulaFunction, whole } from './arguments.ts';

const turned = (area: Area): Area => ({
  height: area.width,
  width: area.height,
  usedHeight: area.usedWidth,
  usedWidth: area.usedHeight,
  at: (row, at) => area.at(at, row),
});

const asList = (area: Area): Area => (area.width > 1 && area.height === 1 ? turned(area) : area);

/** The cell stays one of its range, so that a sum passes over texts in it. */
const cellOf = (area: Area, row: number, at: number): Area => ({
  height: 1,
  width: 1,
  usedHeight: 1,
  usedWidth: 1,
  at: () => area.at(row, at),
});

function findSame(wanted: Value, list: Area, hasWildcards = true): number {
  if (wanted instanceof CellError) throw wanted;
  const pattern =
    hasWildcards && typeof wanted === 'string' && /[*?~]/.test(wanted) && wildcardPattern(wanted);
  // The first row that is not used stands for all of them.
  for (let row = 0; row < Math.min(list.height, list.usedHeight + 1); row++) {
    const value = list.at(row, 0);
    if (typeof value !== typeof (wanted ?? 0) || value instanceof CellError) continue;
    if (pattern ? pattern.test(String(value)) : compare(value, wanted) === 0) return row;
  }
  return fail('#N/A');
}

interface Ranking {
  readonly rows: readonly number[];
  /** The highest value up to each row, and the lowest from it on. In a list in order, both are its own. */
  readonly highest: readonly Value[];
  readonly lowest: readonly Value[];
}

function highestSoFar(values: readonly Value[], order: number): Value[] {
  let highest = values[0] ?? null;
  return values.map((value) => {
    if (compare(value, highest) * order > 0) highest = value;
    return highest;
  });
}

function rank(list: Area, type: string, order: number): Ranking {
  const { height, usedHeight } = list;
  const rows: number[] = [];
  const values: Value[] = [];
  for (let row = 0; row < Math.min(height, usedHeight + 1); row++) {
    const value = list.at(row, 0);
    if (typeof value !== type) continue;
    rows.push(row < usedHeight ? row : height - 1);
    values.push(value);
  }
  const highest = highestSoFar(values, order);
  return { rows, highest, lowest: highestSoFar(values.reverse(), -order).reverse() };
}

/** A formula that is filled down looks into the same list in each row. */
const rankings = new WeakMap<Area, Map<string, Ranking>>();

/** Finds the last value that is not larger, or with the order -1 the last that is not smaller. */
function findClose(wanted: Value, list: Area, order: number): number {
  if (wanted instanceof CellError) throw wanted;
  const type = typeof (wanted ?? 0);
  const known = rankings.get(list) ?? new Map<string, Ranking>();
  const ranking = known.get(type + order) ?? rank(list, type, order);
  rankings.set(list, known.set(type + order, ranking));

  const { rows, highest, lowest } = ranking;
  const countUpTo = (isBefore: (value: Value) => boolean): number => {
    let [from, to] = [0, rows.length];
    while (from < to) {
      const middle = Math.floor((from + to) / 2);
      if (isBefore(highest[middle]!)) from = middle + 1;
      else to = middle;
    }
    // In a list out of order, spreadsheets find whatever lies on their way.
    if (from < rows.length && isBefore(lowest[from]!)) throw new UnknownResult();
    return from;
  };
  // The way may also end at an equal value.
  countUpTo((value) => compare(value, wanted) * order < 0);
  const count = countUpTo((value) => compare(value, wanted) * order <= 0);
  return rows[count - 1] ?? fail('#N/A');
}

const findPlace = (wanted: Value, list: Area, order: number) =>
  order === 0 ? findSame(wanted, list) : findClose(wanted, list, order);

/** An empty cell of a looked-up table counts as 0 where it is shown. */
const lookUp =
  (turn: (area: Area) => Area): FormulaFunction =>
  (given) => {
    const table = turn(given.area(1));
    const at = whole(given, 2) - 1;
    if (at < 0) fail('#VALUE!');
    if (at >= table.width) fail('#REF!');
    const isClose = given.count < 4 || (given.isGiven(3) && toTruth(given.value(3)));
    return table.at(findPlace(given.value(0), table, isClose ? 1 : 0), at);
  };

function crossLookUp(given: Arguments): Operand {
  const [order, search] = [whole(given, 4), whole(given, 5, 1)];
  if (search !== 1 || ![0, 2].includes(order)) throw new UnknownResult();
  const [keys, values] = [asList(given.area(1)), asList(given.area(2))];
  if (values.width > 1) throw new UnknownResult();
  try {
    return cellOf(values, findSame(given.value(0), keys, order === 2), 0);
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
  return row > area.height || at > area.width ? fail('#REF!') : cellOf(area, row - 1, at - 1);
}

const placeOf =
  (side: 'row' | 'column'): FormulaFunction =>
  (given) => {
    if (!given.isGiven(0)) return given.at[side];
    const { first, last } = given.reference(0) ?? fail('#VALUE!');
    const height = last[side] - first[side] + 1;
    if (!given.takesRanges || height <= 1) return first[side];
    const at = (row: number) => first[side] + row;
    const places: Area = { height, width: 1, usedHeight: height, usedWidth: 1, at };
    return side === 'row' ? places : turned(places);
  };

export const lookupFunctions: Readonly<Record<string, FormulaFunction>> = {
  VLOOKUP: lookUp((area) => area),
  HLOOKUP: lookUp(turned),
  XLOOKUP: crossLookUp,
  INDEX: pickFrom,
  MATCH: (given) =>
    findPlace(given.value(0), asList(given.area(1)), Math.sign(whole(given, 2, 1))) + 1,
  ROW: placeOf('row'),
  COLUMN: placeOf('column'),
  ROWS: (given) => given.area(0).height,
  COLUMNS: (given) => given.area(0).width,
};
