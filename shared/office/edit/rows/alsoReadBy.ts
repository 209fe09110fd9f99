/** The remark "Also read by": which formulas read a result that gave way or stands elsewhere now. */
import { findReferences, movedFormula, type Reference } from '../../formulas/formulaSyntax.ts';
import { nameFormulas } from './notCountedIn.ts';
import { covers, ownReferences, type Place, type SheetCells } from '../sheetCells.ts';

export interface ChangedCells {
  readonly all: readonly Place[];
  /** The cells that were empty before. */
  readonly added: readonly Place[];
  /** The formulas that were written over. */
  readonly replaced: readonly (Place & { readonly formula: string })[];
}

/** Formulas of all `sheets` may read the changed one, `own`. */
export function findMisled(
  own: SheetCells,
  sheets: readonly SheetCells[],
  { all, replaced }: ChangedCells,
): string[] {
  const changed = new Set(all.map(({ row, column }) => `${column} ${row}`));
  const readNow = ({ row, column }: Place) => ownReferences(own.formula(row, column));
  const isRead = (old: string, now: readonly Reference[]) =>
    ownReferences(old).some(({ first }) => now.some((read) => covers(read, first)));
  // A column that comes before others may read what they read.
  const isPushed = ({ row, column, formula }: ChangedCells['replaced'][0]) =>
    changed.has(`${column + 1} ${row}`) &&
    own.formula(row, column + 1) === movedFormula(formula, 0, 1);
  const gone = replaced.filter(
    (place) => isPushed(place) || !isRead(place.formula, readNow(place)),
  );
  if (gone.length === 0) return [];
  const now = all.flatMap(readNow);
  const moved = gone.filter(({ formula }) => isRead(formula, now));
  const left = own.formulas.filter(({ row, column }) => !changed.has(`${column} ${row}`));
  /** Whether another column has come where the formulas of a range stood. */
  const hasMoved = (range: Reference) =>
    moved.some((place) => covers(range, place)) && !left.some((place) => covers(range, place));
  const totals = own.formulas.filter(({ column, text }) =>
    ownReferences(text).some(
      (read) => read.isRange && read.last.column === column && hasMoved(read),
    ),
  );

  return sheets.flatMap((cells) => {
    const isOwn = cells === own;
    // In its own list, a formula may well read what is typed there now.
    const misread = [...(isOwn ? moved : gone), ...totals];
    const misled = (isOwn ? left : cells.formulas).filter(({ row, text }) =>
      findReferences(text).some((read) => {
        if ((read.sheet ?? cells.name) !== own.name) return false;
        if (read.isRange) return !isOwn && hasMoved(read);
        return misread.some((place) => covers(read, place) && !(isOwn && place.row === row));
      }),
    );
    return nameFormulas(misled, cells, own);
  });
}
