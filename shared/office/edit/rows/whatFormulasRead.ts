/** How a formula reads once rows have come or gone. */
import { findCellPlace, LAST_ROW } from '../../cells/cellRefs.ts';
import { findReferences, replaceReferences } from '../../formulas/formulaSyntax.ts';
import { type RowChange, rowsAfter } from './rowNumbers.ts';
import { GONE, withoutGone } from './sumsOfCells.ts';

/** Where a formula stands. */
export interface Home {
  /** That of references without one. */
  readonly sheet: string | undefined;
  /** Its row before, if it stands in a cell of the changed sheet. */
  readonly row?: number | undefined;
  /** That of such a cell. */
  readonly column?: number | undefined;
  /** Whether its column is filled with it. */
  readonly isFilled?: boolean | undefined;
  /** The new number of a row that `$` has not fixed, where it doesn't move with its cell. */
  readonly rowOf?: ((row: number) => number | undefined) | undefined;
  /** An empty row would show there. */
  readonly isChart?: boolean;
  /** Of one cell, a name stays that of one. */
  readonly isName?: boolean;
}

export const isSameName = (one: string | undefined, other: string): boolean =>
  one?.toLowerCase() === other.toLowerCase();

/** Cells as they are referred to afterwards, such as `B$2:B9`. */
function movedCells(cells: string, change: RowChange, home: Home, isBeginning: boolean): string {
  const written = cells.match(/\$?\d+/g) ?? [];
  const [first, last = first] = written.map((row) => Number(row.replace('$', '')));
  if (!first || !last) return cells;
  const own = written.map((row) => (row.startsWith('$') ? undefined : home.rowOf?.(Number(row))));
  if (isBeginning && !cells.includes(':') && !own[0] && first !== home.row) {
    return cells.replace(/\d+/, String(rowsAfter(change, first, LAST_ROW, true)[0]));
  }
  const heir = cells.includes(':') || own[0] ? undefined : findHeir(cells, change, home);
  if (heir) return cells.replace(/\d+/, String(heir));
  // Of a list with one row, B2:B2 is all of a column, and B2:D2 is that row.
  const isColumn = /^\$?([A-Z]+)\$?\d+:\$?\1\$?\d+$/i.test(cells);
  // `SUM(B$2:B9)` in row 9 is the total so far. Beside the list, `SUM(B2:B9)` is that of all, and so
  // is one beside its first entry; beside the last, it may be that of a week.
  const isRunning = new Set(written.map((row) => row.startsWith('$'))).size > 1;
  const isInList = !home.column || !change.columns?.size || change.columns.has(home.column);
  const isSoFar =
    change.grows === 'below'
      ? written[0] === String(home.row) && (isRunning || home.isFilled !== false)
      : written.at(-1) === String(home.row) && (isRunning || isInList);
  const isBeside = home.isChart && !isOfList(cells, change);
  const mayGrow =
    (first < last || (isColumn && !home.isName)) && (!isSoFar || Boolean(home.rowOf)) && !isBeside;
  const places = rowsAfter(change, first, last, mayGrow);
  if (first <= last && places[0] > places[1] && !own.some(Boolean)) return GONE;
  const rows = own.map((row, at) => row ?? places[at]);
  return cells.replace(/\d+/g, () => String(rows.shift()));
}

function isOfList(cells: string, { columns }: RowChange): boolean {
  const [, column = 0] = findCellPlace(cells.replace(/:.*|\$/g, '')) ?? [];
  return !columns?.size || columns.has(column);
}

function findHeir(cell: string, { heirs }: RowChange, home: Home): number | undefined {
  const [row, column] = findCellPlace(cell.replaceAll('$', '').toUpperCase()) ?? [];
  return row === home.row ? undefined : heirs.get(`${column} ${row}`);
}

export function afterChange(formula: string, change: RowChange, home: Home): string {
  const moved = replaceReferences(formula, (cells, sheet = home.sheet, isBeginning) => {
    const isSeveral = sheet?.includes(':') && !sheet.startsWith('[');
    if (!isSeveral && !isSameName(sheet, change.sheet)) return cells;
    const places = movedCells(cells, change, home, isBeginning);
    if (isSeveral && places !== cells) {
      throw new Error(`No row can come or go there: a formula reads ${sheet}!${cells}.`);
    }
    return places;
  });
  if (!moved.includes(GONE) || formula.includes(GONE)) return moved;
  // `C5+$H$2` adds a fee rather than sums up a column.
  const columns = findReferences(formula).flatMap(({ first, last }) => [first.column, last.column]);
  return new Set(columns).size === 1 ? withoutGone(moved) : moved;
}

/** The formula of one row as another has it: what it reads there and up to `reach` rows away moves along. */
export function asInRow(
  formula: string,
  from: number,
  to: number,
  change: RowChange,
  reach = 1,
): string {
  const rowOf = (row: number) =>
    Math.abs(row - from) <= Math.max(1, reach) ? row + to - from : undefined;
  return afterChange(formula, change, { sheet: change.sheet, row: from, rowOf });
}
