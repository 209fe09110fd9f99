import {
  CellError,
  compare,
  isArea,
  type Operand,
  toTruth,
  type Value,
  valuesIn,
} from '../formulaValues.ts';
import { type Arguments, fail, type FormulaFunction, indexes, whole } from './arguments.ts';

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

/** Errors are values here, and do not end the formula. */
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

function firstThatHolds(given: Arguments): Operand {
  for (let index = 0; index + 1 < given.count; index += 2) {
    if (toTruth(given.value(index))) return given.operand(index + 1);
  }
  return fail('#N/A');
}

function switched(given: Arguments): Operand {
  const wanted = given.value(0);
  for (let index = 1; index + 1 < given.count; index += 2) {
    if (compare(wanted, given.value(index)) === 0) return given.operand(index + 1);
  }
  return given.count % 2 === 0 ? given.operand(given.count - 1) : fail('#N/A');
}

export const logicFunctions: Readonly<Record<string, FormulaFunction>> = {
  IF: (given) => {
    const index = toTruth(given.value(0)) ? 1 : 2;
    if (index >= given.count) return index === 2 ? false : true;
    return given.operand(index) ?? 0;
  },
  IFS: firstThatHolds,
  SWITCH: switched,
  CHOOSE: (given) => {
    const index = whole(given, 0);
    return index >= 1 && index < given.count ? given.operand(index) : fail('#VALUE!');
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
};
