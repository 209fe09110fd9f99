/**
 * Previews, and Excel with a file from the internet, show only the results stored with formulas.
 * What cannot be worked out here stays without one until it is opened.
 */
import {
  Calculation,
  isSubtotal,
  type SheetCells,
  type StoredCell,
} from '../../formulas/calculation.ts';
import type { Value } from '../../formulas/formulaValues.ts';
import { findDatesAndTimes, type Grid } from './formulaKinds.ts';
import type { Cell } from './sheetCells.ts';

export interface FormulaResult {
  /** Undefined where it is not certain. */
  readonly value: NonNullable<Value> | undefined;
  readonly kind: 'date' | 'time' | undefined;
}

const toStoredCell = ({ kind, value }: Cell): StoredCell =>
  kind === 'formula'
    ? {
        formula: { text: value, down: 0, right: 0 },
        leftOut: isSubtotal(value) ? 'subtotal' : undefined,
      }
    : { value };

/** Rows and columns of a sheet count from 1. */
const toSheetCells = (grid: Grid): SheetCells => [
  [],
  ...grid.map((row) => [undefined, ...row.map(toStoredCell)]),
];

export function workOutFormulas(
  sheets: ReadonlyMap<string, Grid>,
): ReadonlyMap<Cell, FormulaResult> {
  const cells = new Map(
    Array.from(sheets, ([name, grid]) => [name, { cells: toSheetCells(grid) }] as const),
  );
  const calculation = new Calculation(cells, new Map());
  const kinds = findDatesAndTimes(sheets);
  const results = new Map<Cell, FormulaResult>();
  for (const [sheet, grid] of sheets) {
    for (const [row, cellsInRow] of grid.entries()) {
      for (const [column, cell] of cellsInRow.entries()) {
        if (cell.kind !== 'formula') continue;
        const value =
          calculation.resultAt({ sheet, row: row + 1, column: column + 1 }) ?? undefined;
        results.set(cell, { value, kind: kinds.get(cell) });
      }
    }
  }
  return results;
}
