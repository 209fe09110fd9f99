/** Works out formulas without a stored result, if certain: a wrong number is worse than none. */
import { formulaFunctions } from './formulaFunctions.ts';
import type { Arguments, FormulaFunction } from './functions/arguments.ts';
import { type Corner, type Expression, parseFormula, type Reference } from './formulaSyntax.ts';
import {
  type Area,
  areaOf,
  CellError,
  compare,
  divide,
  isArea,
  isUnknown,
  type LeftOut,
  type Operand,
  power,
  settled,
  subtract,
  toNumber,
  toText,
  UnknownResult,
  type Value,
} from './formulaValues.ts';

export interface CellRange {
  readonly top: number;
  readonly left: number;
  readonly bottom: number;
  readonly right: number;
}

export interface StoredFormula {
  readonly text: string;
  /** How far the formula lies from the cell for which its text was written. */
  readonly down: number;
  readonly right: number;
  /** The cells that its results filled when they were stored. */
  readonly filled?: FilledRange;
}

export interface FilledRange extends CellRange {
  /** Whether the range takes as many cells as there are results. */
  readonly isSpilled: boolean;
}

export type StoredCell = ({ readonly value: Value } | { readonly formula: StoredFormula }) & {
  readonly leftOut?: LeftOut | undefined;
};

export const isSubtotal = (formula: string): boolean => /\b(?:SUBTOTAL|AGGREGATE)\(/i.test(formula);

/** Rows and columns count from 1, and gaps are no cells. */
export type SheetCells = readonly (readonly (StoredCell | undefined)[] | undefined)[];

export interface CalculatedSheet {
  readonly cells: SheetCells;
  /**
   * Where formulas may put results that are not stored, each beginning with the cell of the formula.
   * What looks empty there is so only if the formula fills the same cells as before. From top to bottom.
   */
  readonly unsettled?: readonly CellRange[];
}

export interface CellPosition {
  readonly sheet: string;
  readonly row: number;
  readonly column: number;
}

/** Deeper chains of formulas that wait for each other are taken up from their end. */
const DEEPEST_CHAIN = 100;
/** To read so many cells in ranges takes some seconds. */
const MOST_READINGS = 30_000_000;
/** A part of a formula takes as long as to read so many cells. */
const READINGS_PER_PART = 10;
/** A spreadsheet takes no more into a cell. */
const LONGEST_TEXT = 32_767;

class TooDeep extends Error {
  readonly position: CellPosition;

  constructor(position: CellPosition) {
    super();
    this.position = position;
  }
}

export const overlap = (one: CellRange, other: CellRange): boolean =>
  one.top <= other.bottom &&
  other.top <= one.bottom &&
  one.left <= other.right &&
  other.left <= one.right;

/** Whoever holds a range where one value is wanted means the one beside the formula. */
function besideFormula(area: Area, operand: Reference | undefined, at: CellPosition): Value {
  if (area.height === 1 && area.width === 1) return area.at(0, 0);
  const first = operand?.first;
  if (!first) throw new UnknownResult();
  const [row, column] = [at.row - first.row, at.column - first.column];
  if (area.width === 1 && row >= 0 && row < area.height) return area.at(row, 0);
  if (area.height === 1 && column >= 0 && column < area.width) return area.at(0, column);
  throw new CellError('#VALUE!');
}

/** A cell holds neither more text nor what is no number. */
function requireSound<Result extends Operand>(result: Result): Result {
  if (typeof result === 'string' && result.length > LONGEST_TEXT) throw new CellError('#VALUE!');
  if (typeof result === 'number' && !Number.isFinite(result)) throw new CellError('#NUM!');
  return result;
}

const calculations: Readonly<Record<string, (left: number, right: number) => number>> = {
  '+': (left, right) => subtract(left, -right),
  '-': subtract,
  '*': (left, right) => left * right,
  '/': divide,
  '^': power,
};

function operate(operator: string, left: Value, right: Value): Value {
  if (operator === '&') return requireSound(toText(left) + toText(right));
  if (/[<>=]/.test(operator)) {
    const order = compare(left, right);
    if (order === 0) return operator !== '<' && operator !== '>' && operator !== '<>';
    return operator === '<>' || operator.startsWith(order < 0 ? '<' : '>');
  }
  const [a, b] = [toNumber(left), toNumber(right)];
  return requireSound(calculations[operator]!(a, b));
}

/** A name can mean something else on one sheet, as on the copy of another: "sheet!name", in lower case. */
export function findNamed(
  names: ReadonlyMap<string, string>,
  name: string,
  sheet: string,
): string | undefined {
  return names.get(`${sheet}!${name}`.toLowerCase()) ?? names.get(name.toLowerCase());
}

export class Calculation {
  readonly #sheets: ReadonlyMap<string, CalculatedSheet>;
  readonly #unsettled = new Map<SheetCells, Set<CellRange>>();
  readonly #widths = new Map<SheetCells, number>();
  /** These ranges stay the same when a formula is filled down. */
  readonly #fixed = new Map<string, Area>();
  readonly #names: ReadonlyMap<string, string>;
  readonly #expressions = new Map<string, Expression | UnknownResult>();
  /** A result is undefined where it cannot be known, such as that of a formula that waits for itself. */
  readonly #results = new Map<StoredCell, Value | undefined>();
  readonly #filled = new Map<FilledRange, Area>();
  #depth = 0;
  #readings = 0;

  /** `names` stand for the formulas that the workbook gives them, as `findNamed` looks them up. */
  constructor(sheets: ReadonlyMap<string, CalculatedSheet>, names: ReadonlyMap<string, string>) {
    this.#sheets = new Map(Array.from(sheets, ([name, sheet]) => [name.toLowerCase(), sheet]));
    this.#names = names;
    for (const { cells, unsettled = [] } of sheets.values()) {
      if (unsettled.length > 0) this.#unsettled.set(cells, new Set(unsettled));
    }
  }

  /** The result is undefined where it would be a guess. */
  resultAt(position: CellPosition): Value | undefined {
    const waiting = [position];
    while (waiting.length > 0) {
      const current = waiting.at(-1)!;
      this.#depth = 0;
      try {
        this.#read(current);
        waiting.pop();
      } catch (error) {
        if (isUnknown(error)) waiting.pop();
        else if (!(error instanceof TooDeep)) throw error;
        else if (waiting.length > LONGEST_WAIT) return undefined;
        else waiting.push(error.position);
      }
    }
    const cell = this.#cellAt(position);
    if (!cell) return null;
    return 'value' in cell ? cell.value : this.#results.get(cell);
  }

  #sheet(name: string): SheetCells {
    const sheet = this.#sheets.get(name.toLowerCase());
    if (!sheet) throw new UnknownResult();
    return sheet.cells;
  }

  #cellAt({ sheet, row, column }: CellPosition): StoredCell | undefined {
    return this.#sheet(sheet)[row]?.[column];
  }

  #read(position: CellPosition): Value {
    const cell = this.#cellAt(position);
    if (!cell || ('value' in cell && cell.value === null)) return this.#readEmpty(position);
    if ('value' in cell) return cell.value;
    if (!this.#results.has(cell)) this.#workOut(cell, cell.formula, position);
    const result = this.#results.get(cell);
    if (result === undefined) throw new UnknownResult();
    return result;
  }

  #readEmpty({ sheet, row, column }: CellPosition): null {
    const unsettled = this.#unsettled.get(this.#sheet(sheet));
    const own = { top: row, left: column, bottom: row, right: column };
    for (const range of unsettled ?? []) {
      if (range.top > row) break;
      this.#count(1);
      if (!overlap(range, own)) continue;
      // That formula has no result when it fills other cells than before.
      this.#read({ sheet, row: range.top, column: range.left });
      unsettled?.delete(range);
    }
    return null;
  }

  #workOut(cell: StoredCell, formula: StoredFormula, position: CellPosition): void {
    if (this.#depth >= DEEPEST_CHAIN) throw new TooDeep(position);
    this.#depth += 1;
    this.#results.set(cell, undefined);
    try {
      const value = formula.filled
        ? this.#pickFilled(formula.text, formula.filled, position)
        : this.#single(this.#parse(formula.text), { ...position, formula });
      this.#results.set(cell, typeof value === 'number' ? settled(value) : (value ?? 0));
    } catch (error) {
      if (error instanceof CellError) this.#results.set(cell, error);
      if (error instanceof TooDeep) this.#results.delete(cell);
      if (!(error instanceof CellError || isUnknown(error))) throw error;
    } finally {
      this.#depth -= 1;
    }
  }

  #pickFilled(text: string, filled: FilledRange, { sheet, row, column }: CellPosition): Value {
    const { top, left, bottom, right, isSpilled } = filled;
    let area = this.#filled.get(filled);
    if (!area) {
      const at = { sheet, row: top, column: left, formula: { ...UNMOVED, filled } };
      const operand = valueOrError(() => this.#evaluate(this.#parse(text), at, true));
      area = isArea(operand) ? operand : areaOf([[operand]]);
      this.#filled.set(filled, area);
    }
    const isAsBefore = area.height === bottom - top + 1 && area.width === right - left + 1;
    if (isSpilled && !isAsBefore) throw new UnknownResult();
    return pick(area, row - top, column - left);
  }

  #parse(text: string): Expression {
    let parsed = this.#expressions.get(text);
    if (!parsed) {
      try {
        parsed = parseFormula(text);
      } catch (error) {
        if (!isUnknown(error)) throw error;
        parsed = new UnknownResult();
      }
      this.#expressions.set(text, parsed);
    }
    if (parsed instanceof UnknownResult) throw parsed;
    return parsed;
  }

  #single(expression: Expression, at: FormulaPlace): Value {
    const operand = this.#evaluate(expression, at, false);
    if (!isArea(operand)) return operand;
    const reference = expression.kind === 'reference' ? moved(expression, at.formula) : undefined;
    return besideFormula(operand, reference, at);
  }

  #count(readings: number): void {
    this.#readings += readings;
    if (this.#readings > MOST_READINGS) throw new UnknownResult();
  }

  #evaluate(expression: Expression, at: FormulaPlace, takesRanges: boolean): Operand {
    this.#count(READINGS_PER_PART);
    switch (expression.kind) {
      case 'value':
        if (expression.value instanceof CellError) throw expression.value;
        return expression.value;
      case 'reference':
        return this.#fixedArea(moved(expression, at.formula), at.sheet);
      case 'name':
        return this.#named(expression.name, at, takesRanges);
      case 'call':
        return this.#call(expression.name, expression.args, at, takesRanges);
      default: {
        const { operator } = expression;
        const sides = [expression.left, expression.right].map((side) =>
          takesRanges ? this.#evaluate(side, at, true) : this.#single(side, at),
        );
        return operateOnAll(operator, sides[0]!, sides[1]!);
      }
    }
  }

  #named(name: string, at: FormulaPlace, takesRanges: boolean): Operand {
    if (/^(?:true|false)$/i.test(name)) return name.toLowerCase() === 'true';
    const text = findNamed(this.#names, name, at.sheet);
    if (text === undefined || this.#depth >= DEEPEST_CHAIN) throw new UnknownResult();
    this.#depth += 1;
    try {
      return this.#evaluate(this.#parse(text), { ...at, formula: undefined }, takesRanges);
    } finally {
      this.#depth -= 1;
    }
  }

  /** Each fixed range has one object, so that what is found out about it can be kept. */
  #fixedArea(reference: Reference, own: string): Area {
    const { sheet = own, first, last } = reference;
    const isFixed = first.isRowFixed && last.isRowFixed && first.row !== last.row;
    if (!isFixed) return this.#areaOf(reference, own);
    const key = `${first.row},${first.column},${last.row},${last.column},${sheet}`;
    const area = this.#fixed.get(key) ?? this.#areaOf(reference, own);
    this.#fixed.set(key, area);
    return area;
  }

  #areaOf({ sheet = '', first, last }: Reference, own: string): Area {
    const name = sheet || own;
    const cells = this.#sheet(name);
    const [top, bottom] = [Math.min(first.row, last.row), Math.max(first.row, last.row)];
    const left = Math.min(first.column, last.column);
    const right = Math.max(first.column, last.column);
    if (top < 1 || left < 1) throw new CellError('#REF!');
    const [height, width] = [bottom - top + 1, right - left + 1];
    let usedHeight = Math.max(0, Math.min(height, cells.length - top));
    let usedWidth = Math.max(0, Math.min(width, this.#widthOf(cells) - left));
    // A single cell is read in any case.
    const unsettled = height * width > 1 ? this.#unsettled.get(cells) : undefined;
    for (const range of unsettled ?? []) {
      if (range.top > bottom) break;
      this.#count(1);
      if (!overlap(range, { top, left, bottom, right })) continue;
      // Whoever goes through the used cells is to meet one that may be filled.
      usedHeight = Math.max(usedHeight, range.top - top + 1);
      usedWidth = Math.max(usedWidth, range.left - left + 1);
    }
    return {
      height,
      width,
      usedHeight,
      usedWidth,
      leftOut: (row, column) => cells[top + row]?.[left + column]?.leftOut,
      at: (row, column) => {
        this.#count(1);
        return this.#read({ sheet: name, row: top + row, column: left + column });
      },
    };
  }

  #widthOf(cells: SheetCells): number {
    let width = this.#widths.get(cells);
    if (width === undefined) {
      width = cells.reduce((most, row) => Math.max(most, row?.length ?? 0), 0);
      this.#widths.set(cells, width);
    }
    return width;
  }

  #call(
    name: string,
    args: readonly (Expression | undefined)[],
    at: FormulaPlace,
    takesRanges: boolean,
  ): Operand {
    const work = formulaFunctions.get(name);
    if (!work) throw new UnknownResult();
    const evaluate = (index: number, isRange: boolean) => {
      const argument = args[index];
      return argument ? this.#evaluate(argument, at, isRange) : null;
    };
    const given: Arguments = {
      count: args.length,
      at,
      takesRanges,
      isGiven: (index) => args[index] !== undefined,
      value: (index) => {
        const argument = args[index];
        return argument ? this.#single(argument, at) : null;
      },
      operand: (index) => evaluate(index, takesRanges),
      area: (index) => {
        const operand = evaluate(index, true);
        return isArea(operand) ? operand : areaOf([[operand]]);
      },
      reference: (index) => {
        const argument = args[index];
        return argument?.kind === 'reference' ? moved(argument, at.formula) : undefined;
      },
    };
    const result = takesRanges
      ? workOnAll(name, work, given, at.formula?.filled !== undefined)
      : work(given);
    if (!isArea(result)) return requireSound(result);
    const read = (row: number, column: number) => {
      this.#count(1);
      return result.at(row, column);
    };
    return { ...result, at: read };
  }
}

const LONGEST_WAIT = 20_000;
const UNMOVED = { down: 0, right: 0 };

interface FormulaPlace extends CellPosition {
  /** The formula is undefined within a name. */
  readonly formula: Pick<StoredFormula, 'down' | 'right' | 'filled'> | undefined;
}

/** In a name, what `$` does not fix hangs on the cell that uses the name, and is not followed. */
export function moved(
  reference: Reference,
  formula: Pick<StoredFormula, 'down' | 'right'> | undefined,
): Reference {
  if (!formula) {
    const corners = [reference.first, reference.last];
    if (corners.every((corner) => corner.isRowFixed && corner.isColumnFixed)) return reference;
    throw new UnknownResult();
  }
  const { down, right } = formula;
  if (down === 0 && right === 0) return reference;
  const move = (corner: Corner): Corner => ({
    ...corner,
    row: corner.row + (corner.isRowFixed ? 0 : down),
    column: corner.column + (corner.isColumnFixed ? 0 : right),
  });
  return { ...reference, first: move(reference.first), last: move(reference.last) };
}

/** The value of a single row or column stands for all. */
function pick(area: Area, row: number, column: number): Value {
  const [line, place] = [area.height === 1 ? 0 : row, area.width === 1 ? 0 : column];
  if (line >= area.height || place >= area.width) throw new CellError('#N/A');
  return area.at(line, place);
}

function valueOrError<Result extends Operand>(work: () => Result): Result | CellError {
  try {
    return work();
  } catch (error) {
    if (error instanceof CellError) return error;
    throw error;
  }
}

function joinAreas(areas: readonly Area[], work: (row: number, column: number) => Value): Area {
  const most = (size: (area: Area) => number) => Math.max(...areas.map(size));
  return {
    height: most(({ height }) => height),
    width: most(({ width }) => width),
    usedHeight: most(({ usedHeight }) => usedHeight),
    usedWidth: most(({ usedWidth }) => usedWidth),
    at: (row, column) => valueOrError(() => work(row, column)),
  };
}

/** Where one or both sides are ranges, each pair of values has its result. */
function operateOnAll(operator: string, left: Operand, right: Operand): Operand {
  if (!isArea(left) && !isArea(right)) return operate(operator, left, right);
  const [one, other] = [left, right].map((side) => (isArea(side) ? side : areaOf([[side]])));
  return joinAreas([one!, other!], (row, column) =>
    operate(operator, pick(one!, row, column), pick(other!, row, column)),
  );
}

/** Unless a formula may fill a range, spreadsheets disagree on what these make of a range. */
const CHOOSE_ONE = new Set(['IF', 'IFS', 'SWITCH', 'CHOOSE', 'IFERROR', 'IFNA']);

/** A function that wants a single value and is given a range works on each of its values. */
function workOnAll(
  name: string,
  work: FormulaFunction,
  given: Arguments,
  mayFillRange: boolean,
): Operand {
  const operands = new Map<number, Operand>();
  const ranges = new Set<Area>();
  const workAt = (row: number, column: number): Operand => {
    const value = (index: number): Value => {
      const operand = operands.get(index) ?? given.operand(index);
      operands.set(index, operand);
      if (!isArea(operand)) return operand;
      if (operand.height * operand.width > 1) ranges.add(operand);
      return pick(operand, row, column);
    };
    return work({ ...given, value });
  };
  try {
    const first = workAt(0, 0);
    if (ranges.size === 0) return first;
  } catch (error) {
    if (!(error instanceof CellError) || ranges.size === 0) throw error;
  }
  const choosesOne = CHOOSE_ONE.has(name);
  if (choosesOne && !mayFillRange) throw new UnknownResult();
  for (let index = 0; choosesOne && index < given.count; index++) {
    // The first place has not asked for what others choose.
    const operand = valueOrError(() => given.operand(index));
    if (isArea(operand)) ranges.add(operand);
  }
  return joinAreas([...ranges], (row, column) => {
    const result = workAt(row, column);
    const value = isArea(result) ? pick(result, row, column) : result;
    // Whether an empty cell that was chosen counts is not agreed either.
    if (choosesOne && value === null) throw new UnknownResult();
    return requireSound(value);
  });
}
