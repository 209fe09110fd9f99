/** Which formulas count what stands beside new entries, but not these. */
import { columnLetters, parseCellRef } from '../../cells/cellRefs.ts';
import { findReferences, type Reference } from '../../formulas/formulaSyntax.ts';
import { ownReferences, type SheetCells } from './sheetCells.ts';
import { isSumOfCells } from './sumsOfCells.ts';

export interface Place {
  readonly row: number;
  readonly column: number;
}

type Read = ReturnType<typeof findReferences>[number];

export const covers = (
  { first, last }: Pick<Reference, 'first' | 'last'>,
  { row, column }: Place,
): boolean =>
  first.row <= row && row <= last.row && first.column <= column && column <= last.column;

/** `SUM(B2:D2)` goes on to the right, and all others downwards. */
const isAcross = ({ first, last }: Reference) =>
  first.row === last.row && first.column < last.column;

const within = (place: number, first: number, last: number) =>
  Math.min(Math.max(place, first), last);

/** The cell of a range that a place lies right behind or before, if any. */
function findNeighbour(range: Reference, { row, column }: Place): Place | undefined {
  const { first, last } = range;
  const beside = {
    row: within(row, first.row, last.row),
    column: within(column, first.column, last.column),
  };
  const [down, right] = [Math.abs(row - beside.row), Math.abs(column - beside.column)];
  return (isAcross(range) ? down === 0 && right === 1 : down === 1 && right === 0)
    ? beside
    : undefined;
}

/** Formulas by their places, such as `Sums!B2:B9 =…` for those that fill a column. */
function nameFormulas(found: readonly Place[], cells: SheetCells, sheet: string): string[] {
  const keys = new Set(found.map(({ row, column }) => `${column} ${row}`));
  const goesOn = (row: number, column: number) =>
    keys.has(`${column} ${row}`) && keys.has(`${column} ${row - 1}`) && cells.goesOn(row, column);
  return found.flatMap(({ row, column }) => {
    if (goesOn(row, column)) return [];
    let last = row;
    while (goesOn(last + 1, column)) last += 1;
    const letters = columnLetters(column);
    const place = `${letters}${row}${last > row ? `:${letters}${last}` : ''}`;
    return `${sheet}${place} =${cells.formula(row, column)}`;
  });
}

/** `added` are the new cells of the sheet `own`, and `sheets` those that may read them. */
export function findOverlooking(
  own: SheetCells,
  sheets: readonly SheetCells[],
  added: readonly Place[],
): string[] {
  const entries = added.filter(
    ({ row, column }) => own.kinds(row).has(column) && !own.isTotal(row),
  );
  const byRow = Map.groupBy(entries, ({ row }) => row);
  const isNew = (place: Place) => byRow.get(place.row)?.some((one) => one.column === place.column);
  const reads = (reader: Place, place: Place) =>
    ownReferences(own.formula(reader.row, reader.column)).some((read) => covers(read, place));

  const leavesOut = (range: Read, all: readonly Read[]) =>
    [range.first.row - 1, range.first.row, range.last.row + 1]
      .flatMap((row) => byRow.get(row) ?? [])
      .some((entry) => {
        const beside = findNeighbour(range, entry);
        if (!beside || isNew(beside) || reads(entry, beside)) return false;
        // An amount may stand below a gap, where income and costs have columns of their own.
        const kind = own.kinds(beside.row).get(beside.column) ?? (!isAcross(range) && 'number');
        const isCounted = all.some(
          (read) => covers(read, entry) || (!read.isRange && reads(read.first, entry)),
        );
        return kind === own.kinds(entry.row).get(entry.column) && !isCounted;
      });

  return sheets.flatMap((cells) => {
    const found = Array.from(cells.formulas).flatMap(([cell, formula]) => {
      const [row, column] = parseCellRef(cell.getAttribute('r')!);
      const isSum = isSumOfCells(formula);
      if (!isSum && !formula.includes(':')) return [];
      const all = findReferences(formula).filter(({ sheet = cells.name }) => sheet === own.name);
      // Those that fill a column read what belongs to their rows, unless `$` fixes it.
      const isFilled =
        cells === own && (cells.goesOn(row, column) || cells.goesOn(row + 1, column));
      const overlooks = all.some((read) => {
        const isFixed = read.first.isRowFixed && read.last.isRowFixed;
        if (isFilled && !isFixed && !isAcross(read)) return false;
        // `A1+C2-D2` goes on from the last balance, and sums up no column.
        const isTerm =
          isSum && all.filter(({ first }) => first.column === read.first.column).length > 1;
        return (read.isRange || isTerm) && leavesOut(read, all);
      });
      return overlooks ? { row, column } : [];
    });
    return nameFormulas(found, cells, cells === own ? '' : `${cells.name}!`);
  });
}
