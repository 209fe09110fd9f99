import type { Document, Element } from '@xmldom/xmldom';
import { parseCellRef } from '../cells/cellRefs.ts';
import {
  findReferences,
  goesOnFrom,
  movedFormula,
  type Reference,
} from '../formulas/formulaSyntax.ts';
import { sharedFormulaReader } from '../formulas/storedSheet.ts';
import { childElements, xmlElements, xmlText } from '../xmlParts.ts';
import { isTotal, rowCells } from './totalRows.ts';

export const rowNumber = (row: Element): number => Number(row.getAttribute('r'));

export interface Place {
  readonly row: number;
  readonly column: number;
}

/** The text of a formula is spelled out, also where the file only says that it was filled down. */
interface PlacedFormula extends Place {
  readonly cell: Element;
  readonly text: string;
}

export const covers = (
  { first, last }: Pick<Reference, 'first' | 'last'>,
  { row, column }: Place,
): boolean =>
  first.row <= row && row <= last.row && first.column <= column && column <= last.column;

export const ownReferences = (formula: string) =>
  findReferences(formula).filter(({ sheet }) => !sheet);

/** `SUM(B2:B4)` beside the last day of a week is not about that day, but `SUM(B$2:B4)` is. */
export const findReadInRow = (formula: string, row: number) =>
  ownReferences(formula).filter(
    ({ first, last }) =>
      !last.isRowFixed && last.row === row && (first.row === row || first.isRowFixed),
  );

export const isOfRow = (formula: string, row: number): boolean =>
  /\[#This Row]/i.test(formula) || findReadInRow(formula, row).length > 0;

/** The rows of its own column that a formula sums up or counts. */
export function findSummed(formula: string, column: number) {
  const range = ownReferences(formula).find(
    ({ first, last, isRange }) => isRange && first.column <= column && column <= last.column,
  );
  if (!range) return undefined;
  const { first, last } = range;
  const isRunning = first.isRowFixed && !last.isRowFixed;
  return { first: first.row, last: last.row, isRunning };
}

/** The cells of a sheet by their places, before rows come or go. */
export class SheetCells {
  readonly name: string;
  readonly rows: ReadonlyMap<number, Element>;
  readonly #cells = new Map<number, Map<number, Element>>();
  readonly #formulas = new Map<Element, PlacedFormula>();
  readonly #columnsTo = new Map<number, ReadonlySet<number>>();
  readonly #strings: readonly string[];

  constructor(name: string, sheet: Document, strings: readonly string[]) {
    this.name = name;
    this.#strings = strings;
    this.rows = new Map(xmlElements(sheet, 'row').map((row) => [rowNumber(row), row]));
    const read = sharedFormulaReader();
    for (const [number, element] of this.rows) {
      const cells = new Map<number, Element>();
      this.#cells.set(number, cells);
      for (const cell of childElements(element, 'c')) {
        const place = parseCellRef(cell.getAttribute('r') ?? '');
        const [row, column] = place;
        cells.set(column, cell);
        const [written] = childElements(cell, 'f');
        const formula = written && read(written, written.textContent ?? '', place);
        if (!formula) continue;
        const { down, right } = formula;
        const text = down || right ? movedFormula(formula.text, down, right) : formula.text;
        this.#formulas.set(cell, { cell, row, column, text });
      }
    }
  }

  get formulas(): readonly PlacedFormula[] {
    return [...this.#formulas.values()];
  }

  in(row: number): ReadonlyMap<number, Element> {
    return this.#cells.get(row) ?? new Map<number, Element>();
  }

  /** The answer is empty where no formula stands. */
  formula(row: number, column: number): string {
    const cell = this.in(row).get(column);
    return (cell && this.#formulas.get(cell)?.text) ?? '';
  }

  text(row: number, column: number): string {
    const cell = this.in(row).get(column);
    if (!cell) return '';
    const isShared = cell.getAttribute('t') === 's';
    return isShared ? (this.#strings[Number(cell.textContent)] ?? '') : xmlText(cell);
  }

  goesOn(row: number, column: number): boolean {
    return goesOnFrom(this.formula(row - 1, column), this.formula(row, column));
  }

  /** Whether the cell above or below has the same formula, filled down. */
  isFilled(row: number, column: number): boolean {
    return this.goesOn(row, column) || this.goesOn(row + 1, column);
  }

  /** Whether the formula in a cell reads another one of this sheet. */
  reads({ row, column }: Place, place: Place): boolean {
    return ownReferences(this.formula(row, column)).some((read) => covers(read, place));
  }

  /** Which columns of a row hold a text, and which a number, a date or a formula. */
  kinds(row: number): ReadonlyMap<number, 'text' | 'number'> {
    const filled = Array.from(this.in(row)).filter(([, cell]) => childElements(cell).length > 0);
    return new Map(
      filled.map(([column, cell]) => {
        const isText =
          /^(?:s|str|inlineStr)$/.test(cell.getAttribute('t') ?? '') &&
          childElements(cell, 'f').length === 0;
        return [column, isText ? 'text' : 'number'];
      }),
    );
  }

  /** Which columns are in use between the last empty row above and this one. */
  #findColumnsTo(row: number): ReadonlySet<number> {
    let start = row;
    while (!this.#columnsTo.has(start) && this.kinds(start).size > 0) start -= 1;
    let columns = this.#columnsTo.get(start) ?? new Set<number>();
    for (let at = start + 1; at <= row; at++) {
      const own = [...this.kinds(at).keys()];
      if (own.some((column) => !columns.has(column))) columns = new Set([...columns, ...own]);
      this.#columnsTo.set(at, columns);
    }
    return columns;
  }

  /** The columns of the list that some places of a row belong to. An empty one parts two lists. */
  listColumns(row: number, places: readonly Pick<Place, 'column'>[]): ReadonlySet<number> {
    const [above, below] = [this.#findColumnsTo(row), this.kinds(row + 1)];
    const columns = new Set(places.map(({ column }) => column));
    for (const column of columns) {
      for (const next of [column - 1, column + 1]) {
        if (above.has(next) || below.has(next)) columns.add(next);
      }
    }
    return columns;
  }

  /** Whether a row sums up those above it, or says so. Beside `columns` may stand another list. */
  isTotal(row: number, columns?: Iterable<number>): boolean {
    return isTotal(rowCells(this, row, columns), this.name);
  }
}
