/** Which formulas read a result that has given way to something else, or stands in another cell now. */
import { findReferences, type Reference } from '../../formulas/formulaSyntax.ts';
import { nameFormulas } from './overlookedEntries.ts';
import { covers, ownReferences, type Place, type SheetCells } from '../sheetCells.ts';

export interface Replaced {
  /** The changed cells. */
  readonly all: readonly Place[];
  /** The formulas that were written over. */
  readonly replaced: readonly (Place & { readonly formula: string })[];
}

/** `sheets` may read the changed one, `own`. */
export function findMisled(
  own: SheetCells,
  sheets: readonly SheetCells[],
  { all, replaced }: Replaced,
): string[] {
  const readNow = ({ row, column }: Place) => ownReferences(own.formula(row, column));
  const isRead = (old: string, now: readonly Reference[]) =>
    ownReferences(old).some(({ first }) => now.some((read) => covers(read, first)));
  const gone = replaced.filter((place) => !isRead(place.formula, readNow(place)));
  if (gone.length === 0) return [];
  const now = all.flatMap(readNow);
  const moved = gone.filter(({ formula }) => isRead(formula, now));
  // The total of a column whose formulas stand in another one now.
  const totals = own.formulas.filter(({ column, text }) =>
    ownReferences(text).some(
      (read) =>
        read.isRange && moved.some((place) => place.column === column && covers(read, place)),
    ),
  );
  const changed = new Set(all.map(({ row, column }) => `${column} ${row}`));
  const left = own.formulas.filter(({ row, column }) => !changed.has(`${column} ${row}`));

  return sheets.flatMap((cells) => {
    // In its own list, a formula may well read what is typed there now.
    const misread = [...(cells === own ? moved : gone), ...totals];
    const misled = (cells === own ? left : cells.formulas).filter(({ row, text }) => {
      const reads = findReferences(text).filter(
        ({ isRange, sheet = cells.name }) => !isRange && sheet === own.name,
      );
      const isBeside = (place: Place) => cells === own && place.row === row;
      return misread.some((place) => !isBeside(place) && reads.some((read) => covers(read, place)));
    });
    return nameFormulas(misled, cells, own);
  });
}
