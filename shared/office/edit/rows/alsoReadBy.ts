/** The remark "Also read by": which formulas read a result that gave way or stands elsewhere now. */
import { findReferences, type Reference } from '../../formulas/formulaSyntax.ts';
import { nameFormulas } from './notCountedIn.ts';
import { covers, ownReferences, type Place, type SheetCells } from '../sheetCells.ts';

export interface ChangedCell extends Place {
  readonly text: string;
  readonly old: string | undefined;
  /** Whether a number or a date stood there, and no formula. */
  readonly wasNumber: boolean;
}

/** The columns that have moved, as far as they are written. Their headings come from others, or go there. */
const findMovedColumns = (own: SheetCells, all: readonly ChangedCell[]) =>
  all.flatMap(({ row, column, text, old }) => {
    if (!old || text === old || own.kinds(row - 1).has(column)) return [];
    if (!all.some((one) => one.row === row && (one.text === old || one.old === text))) return [];
    const written = all.filter((one) => one.column === column);
    let last = Math.max(...written.map((one) => one.row));
    // A total below needs no change to sum up what stands there now.
    while (own.reads({ row: last + 1, column }, { row: last, column })) last += 1;
    return last > row ? { column, first: row + 1, last } : [];
  });

export function findMisled(
  own: SheetCells,
  sheets: readonly SheetCells[],
  all: readonly ChangedCell[],
): string[] {
  const changed = new Set(all.map(({ row, column }) => `${column} ${row}`));
  const readNow = ({ row, column }: Place) => ownReferences(own.formula(row, column));
  const isRead = (old: string, now: readonly Reference[]) =>
    ownReferences(old).some(({ first }) => now.some((read) => covers(read, first)));
  const gone = all.filter(
    (place) => place.old?.startsWith('=') && !isRead(place.old, readNow(place)),
  );
  const columns = findMovedColumns(own, all);
  if (gone.length + columns.length === 0) return [];
  const now = all.flatMap(readNow);
  const moved = gone.filter(({ old }) => isRead(old!, now));
  const left = own.formulas.filter(({ row, column }) => !changed.has(`${column} ${row}`));

  return sheets.flatMap((cells) => {
    const isOwn = cells === own;
    // In its own list, a formula may well read what is typed there now.
    const misread = isOwn ? moved : gone;
    const misled = (isOwn ? left : cells.formulas).filter(({ row, column, text }) =>
      findReferences(text).some((read) => {
        if ((read.sheet ?? cells.name) !== own.name) return false;
        const { first, last, isRange } = read;
        const isMisread = (place: Place) => covers(read, place) && !(isOwn && place.row === row);
        if (!isRange && misread.some(isMisread)) return true;
        // The total of the new column is right, and so is what the list works out in its rows.
        return columns.some(
          (moved) =>
            first.column <= moved.column &&
            moved.column <= last.column &&
            first.row <= moved.last &&
            moved.first <= last.row &&
            !(isOwn && (column === moved.column || first.row === row)),
        );
      }),
    );
    return nameFormulas(misled, cells, own);
  });
}
