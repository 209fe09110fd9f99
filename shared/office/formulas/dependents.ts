import { LAST_COLUMN } from '../cells/cellRefs.ts';
import { type CellRange, findNamed, moved, overlap, type StoredFormula } from './calculation.ts';
import { type Expression, parseFormula, type Reference } from './formulaSyntax.ts';
import { isUnknown } from './formulaValues.ts';
import type { FormulaCell, StoredSheet } from './storedSheet.ts';

/** The results of these functions hang on the time, on chance or on cells that are named in a text. */
const UNSTEADY = /^(?:CELL|INDIRECT|INFO|NOW|OFFSET|RAND|RANDARRAY|RANDBETWEEN|TODAY)$/;
const WIDEST_LISTED = 64;
/** So many comparisons take about a second. */
const MOST_COMPARISONS = 30_000_000;

interface Reader {
  readonly cell: FormulaCell;
  readonly sheet: string;
  isFound: boolean;
}

interface Range extends CellRange {
  readonly reader: Reader;
}

export interface SheetRange extends CellRange {
  readonly sheet: string;
}

/** SUMIF and AVERAGEIF take as many cells as the condition has, however few are named. */
function valuesOfCondition(
  [tested, , values]: readonly (Expression | undefined)[],
  formula: StoredFormula | undefined,
): Reference[] {
  if (tested?.kind !== 'reference' || values?.kind !== 'reference') return [];
  const { first, last } = moved(tested, formula);
  const taken = moved(values, formula);
  const row = taken.first.row + last.row - first.row;
  const column = taken.first.column + last.column - first.column;
  return [{ ...taken, last: { ...taken.first, row, column } }];
}

/** The answer is undefined when it cannot be told what a formula reads. */
function referencesIn(
  expression: Expression | undefined,
  formula: StoredFormula | undefined,
  names: ReadonlyMap<string, string>,
  sheet: string,
  depth = 0,
): Reference[] | undefined {
  const all = (parts: readonly (Expression | undefined)[]) => {
    const found = parts.map((part) => referencesIn(part, formula, names, sheet, depth));
    return found.some((part) => !part) ? undefined : found.flatMap((part) => part ?? []);
  };
  if (!expression) return [];
  switch (expression.kind) {
    case 'value':
      return [];
    case 'reference':
      return [moved(expression, formula)];
    case 'operation':
      return all([expression.left, expression.right]);
    case 'call': {
      const { name, args } = expression;
      const found = UNSTEADY.test(name) ? undefined : all(args);
      return /^(?:SUM|AVERAGE)IF$/.test(name)
        ? found?.concat(valuesOfCondition(args, formula))
        : found;
    }
    default: {
      if (/^(?:true|false)$/i.test(expression.name)) return [];
      const text = findNamed(names, expression.name, sheet);
      if (text === undefined || depth > 10) return undefined;
      return referencesIn(parseFormula(text), undefined, names, sheet, depth + 1);
    }
  }
}

function readReferences(
  { formula }: FormulaCell,
  names: ReadonlyMap<string, string>,
  sheet: string,
): Reference[] | undefined {
  try {
    return referencesIn(parseFormula(formula.text), formula, names, sheet);
  } catch (error) {
    if (isUnknown(error)) return undefined;
    throw error;
  }
}

/** Finds quickly which of the ranges that formulas read hold a cell. */
class RangeIndex {
  readonly #columns = new Map<string, Range[]>();
  #comparisons = 0;

  add(sheet: string, range: Range): void {
    const isWide = range.right - range.left >= WIDEST_LISTED;
    const [first, last] = isWide ? [0, 0] : [range.left, range.right];
    for (let column = first; column <= last; column++) {
      const key = `${sheet.toLowerCase()}!${column}`;
      const ranges = this.#columns.get(key);
      if (ranges) ranges.push(range);
      else this.#columns.set(key, [range]);
    }
  }

  /** The answer is undefined when it takes too long. */
  readersOf({ sheet, ...cells }: SheetRange): Reader[] | undefined {
    const found: Reader[] = [];
    const look = (column: number) => {
      const near = this.#columns.get(`${sheet.toLowerCase()}!${column}`) ?? [];
      this.#comparisons += near.length + 1;
      for (const range of near) if (overlap(range, cells)) found.push(range.reader);
    };
    look(0);
    for (let column = cells.left; column <= cells.right; column++) {
      if (this.#comparisons > MOST_COMPARISONS) return undefined;
      look(column);
    }
    return found;
  }
}

export function findDependents(
  sheets: ReadonlyMap<string, StoredSheet>,
  names: ReadonlyMap<string, string>,
  edited: readonly SheetRange[],
): FormulaCell[] {
  const index = new RangeIndex();
  const known = new Set(Array.from(sheets.keys(), (name) => name.toLowerCase()));
  const readers: Reader[] = [];
  const waiting = [...edited];
  const find = (reader: Reader) => {
    if (reader.isFound) return;
    reader.isFound = true;
    waiting.push({ sheet: reader.sheet, ...reader.cell.room });
  };
  for (const [sheet, { formulas }] of sheets) {
    for (const cell of formulas) {
      const reader = { cell, sheet, isFound: false };
      readers.push(reader);
      const references = readReferences(cell, names, sheet);
      const isClear = references?.every((one) => known.has((one.sheet ?? sheet).toLowerCase()));
      // A formula that finds no room shows an error until the cells in its way are empty.
      if (cell.formula.filled?.isSpilled && cell.elements[0]?.getAttribute('t') === 'e') {
        index.add(sheet, { ...cell.room, reader });
      }
      // What happens in a sheet that could not be read is not known.
      if (!isClear) find(reader);
      for (const { sheet: named, first, last } of references ?? []) {
        index.add(named ?? sheet, {
          top: Math.min(first.row, last.row),
          bottom: Math.max(first.row, last.row),
          left: Math.min(first.column, last.column),
          right: Math.min(LAST_COLUMN, Math.max(first.column, last.column)),
          reader,
        });
      }
    }
  }
  for (let at = 0; at < waiting.length; at++) {
    const found = index.readersOf(waiting[at]!);
    if (!found) return readers.map(({ cell }) => cell);
    for (const reader of found) find(reader);
  }
  return readers.flatMap(({ cell, isFound }) => (isFound ? cell : []));
}
