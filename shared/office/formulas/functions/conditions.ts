import { type Area, CellError, condition, type Value } from '../formulaValues.ts';
import { type Arguments, fail, type FormulaFunction, indexes } from './arguments.ts';
import { sum, average, least, most } from './figures.ts';

interface Tested {
  readonly area: Area;
  readonly fits: (value: Value) => boolean;
}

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
  (given) => {
    const [values, pairs] = [given.area(0), conditions(given, 1)];
    const { height, width } = pairs[0]!.area;
    if (values.height !== height || values.width !== width) fail('#VALUE!');
    return work(numbersWhere(values, matches(pairs)));
  };

function countMatches(given: Arguments): number {
  const pairs = conditions(given, 0);
  const [height = 0, width = 0] = usedSize(pairs);
  const { area } = pairs[0]!;
  const unused = area.height * area.width - height * width;
  const isEmptyCounted = pairs.every(({ fits }) => fits(null));
  let count = isEmptyCounted ? unused : 0;
  for (const _place of matches(pairs)) count += 1;
  return count;
}

export const conditionFunctions: Readonly<Record<string, FormulaFunction>> = {
  SUMIF: ofOneCondition(sum),
  AVERAGEIF: ofOneCondition(average),
  SUMIFS: ofConditions(sum),
  AVERAGEIFS: ofConditions(average),
  MAXIFS: ofConditions(most),
  MINIFS: ofConditions(least),
  COUNTIF: countMatches,
  COUNTIFS: countMatches,
};
