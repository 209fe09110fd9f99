import type { Reference } from '../formulaSyntax.ts';
import {
  type Area,
  CellError,
  isArea,
  type Operand,
  toNumber,
  toText,
  type Value,
  valuesIn,
} from '../formulaValues.ts';

/** Nothing that a function is given is worked out before it asks for it. */
export interface Arguments {
  readonly count: number;
  readonly at: { readonly row: number; readonly column: number };
  /** Whether a range may come out, as within SUMPRODUCT. */
  readonly takesRanges: boolean;
  readonly isGiven: (index: number) => boolean;
  readonly value: (index: number) => Value;
  /** Here a range stays a range. */
  readonly operand: (index: number) => Operand;
  /** A single value becomes a range, and a calculation with ranges gives one. */
  readonly area: (index: number) => Area;
  readonly reference: (index: number) => Reference | undefined;
}

export type FormulaFunction = (given: Arguments) => Operand;

export const fail = (code: string): never => {
  throw new CellError(code);
};

export const number = (given: Arguments, index: number, missing = 0): number =>
  given.isGiven(index) ? toNumber(given.value(index)) : missing;

export const whole = (given: Arguments, index: number, missing = 0) =>
  Math.trunc(number(given, index, missing));

export const text = (given: Arguments, index: number): string => toText(given.value(index));

export const indexes = ({ count }: Arguments, from = 0): number[] =>
  Array.from({ length: Math.max(0, count - from) }, (_, index) => index + from);

/** In ranges only numbers count; a value that is written into the formula is turned into one. */
export function numbers(given: Arguments, from = 0): number[] {
  return indexes(given, from).flatMap((index) => {
    const operand = given.operand(index);
    return isArea(operand) ? numbersIn(operand) : toNumber(operand);
  });
}

export function numbersIn(area: Area): number[] {
  const found: number[] = [];
  for (const value of valuesIn(area)) {
    if (value instanceof CellError) throw value;
    if (typeof value === 'number') found.push(value);
  }
  return found;
}

export function allValues(given: Arguments, from = 0): Value[] {
  return indexes(given, from).flatMap((index) => {
    const operand = given.operand(index);
    return isArea(operand) ? [...valuesIn(operand)] : operand;
  });
}
