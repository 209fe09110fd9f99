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
import type { Cell } from './sheetCells.ts';

type Grid = readonly (readonly Cell[])[];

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

/** The results that are certain, by their cell. */
export function workOutFormulas(
  sheets: ReadonlyMap<string, Grid>,
): ReadonlyMap<Cell, NonNullable<Value>> {
  const cells = new Map(Array.from(sheets, ([name, grid]) => [name, toSheetCells(grid)]));
  const calculation = new Calculation(cells, new Map());
  const results = new Map<Cell, NonNullable<Value>>();
  for (const [sheet, grid] of sheets) {
    for (const [row, cellsInRow] of grid.entries()) {
      for (const [column, cell] of cellsInRow.entries()) {
        if (cell.kind !== 'formula') continue;
        const result = calculation.resultAt({ sheet, row: row + 1, column: column + 1 });
        if (result !== undefined && result !== null) results.set(cell, result);
      }
    }
  }
  return results;
}
