/** Who shows the last balance of a list elsewhere means whichever is the last. */
import { columnLetters } from '../../cells/cellRefs.ts';
import { findReferences } from '../../formulas/formulaSyntax.ts';
import type { RunningColumn } from './filledColumns.ts';
import { ownReferences, type SheetCells } from '../sheetCells.ts';

/** Whether a cell outside its list reads this one alone. */
function isReadAlone(sheets: readonly SheetCells[], own: SheetCells, row: number, column: number) {
  const place = new RegExp(String.raw`\$?\b${columnLetters(column)}\$?${row}\b`, 'i');
  const beside = [row - 1, row, row + 1].flatMap((at) => [...own.in(at).values()]);
  return sheets.some(({ name, formulas }) =>
    formulas.some(
      ({ cell, text }) =>
        place.test(text) &&
        !beside.includes(cell) &&
        findReferences(text).some(
          ({ sheet = name, isRange, first }) =>
            sheet === own.name && !isRange && first.row === row && first.column === column,
        ),
    ),
  );
}

/**
 * Where the last balance and the like stand afterwards, for whoever reads them. Who lists the entries
 * one by one means each for itself.
 */
export function findHeirs(
  sheets: readonly SheetCells[],
  cells: SheetCells,
  running: readonly RunningColumn[],
): Map<string, number> {
  const heirs = new Map<string, number>();
  const add = (column: number, row: number, before: number, place: number) => {
    const key = `${column} ${row}`;
    if (!heirs.has(key) && !isReadAlone(sheets, cells, before, column)) heirs.set(key, place);
  };
  for (const { column, first, last, start, end, isUpwards } of running) {
    const [row, place, before] = isUpwards ? [first, start, first + 1] : [last, end, last - 1];
    if (start > end) continue;
    const goingOn = ownReferences(cells.formula(row, column)).flatMap((read) => {
      const isBeside = !read.isRange && !read.first.isRowFixed && read.first.row === before;
      // `SUM(B$2:B9)` is the total so far.
      const isSoFar = read.isRange && read.first.isRowFixed !== read.last.isRowFixed;
      return isBeside ? [column, read.first.column] : isSoFar ? [column] : [];
    });
    for (const own of new Set(goingOn)) add(own, row, before, place);
    // Beside the total so far may stand what is left of a budget.
    for (const other of goingOn.length > 0 ? running : []) {
      const isReader = ownReferences(cells.formula(row, other.column)).some(
        (read) => !read.isRange && read.first.row === row && read.first.column === column,
      );
      if (isReader) add(other.column, row, before, place);
    }
  }
  return heirs;
}
