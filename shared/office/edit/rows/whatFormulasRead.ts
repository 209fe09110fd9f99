/** Which cells a formula reads once rows have come or gone, and whether a total takes new ones in. */
import { findCellPlace, LAST_ROW } from '../../cells/cellRefs.ts';
import { findReferences, replaceReferences } from '../../formulas/formulaSyntax.ts';
import { type RowChange, rowsAfter } from './rowNumbers.ts';
import { GONE, withoutGone } from './sumsOfCells.ts';

/** Where a formula stands. */
export interface Home {
  /** The sheet of references that name none. */
  readonly sheet: string | undefined;
  /** The old row of a formula in a cell of the changed sheet. */
  readonly row?: number | undefined;
  readonly column?: number | undefined;
  /** Whether the cell above or below has the same formula, filled down. */
  readonly isFilled?: boolean | undefined;
  /** The new number of a row that `$` has not fixed, where it doesn't move with its cell. */
  readonly rowOf?: ((row: number) => number | undefined) | undefined;
  /** A chart would show an empty row. */
  readonly isChart?: boolean;
  /** The name of a single cell never grows. */
  readonly isName?: boolean;
}

export const isSameName = (one: string | undefined, other: string): boolean =>
  one?.toLowerCase() === other.toLowerCase();

/** Whether a range such as `B$2:B9` takes in the new rows beside it. */
function takesNewRowsIn(cells: string, change: RowChange, home: Home): boolean {
  const written = cells.match(/\$?\d+/g) ?? [];
  const [first = 0, last = first] = written.map((row) => Number(row.replace('$', '')));
  // B2:B2 is a column of a list that has one row so far, but B2:D2 is that row.
  const isColumn = !home.isName && /^\$?([A-Z]+)\$?\d+:\$?\1\$?\d+$/i.test(cells);
  if (first >= last && !isColumn) return false;
  const isOfList = (column = 0) => !change.columns?.size || change.columns.has(column);
  if (home.isChart && !isOfList(findCellPlace(cells.replace(/:.*|\$/g, ''))?.[1])) return false;
  // `SUM(B$2:B9)` in row 9 is the total so far. Beside the list, `SUM(B2:B9)` is that of all, and so
  // is one beside its first entry; beside the last, it may be that of a week.
  const isRunning = new Set(written.map((row) => row.startsWith('$'))).size > 1;
  const isInList = !home.column || isOfList(home.column);
  const isSoFar =
    change.grows === 'below'
      ? written[0] === String(home.row) && (isRunning || home.isFilled !== false)
      : written.at(-1) === String(home.row) && (isRunning || isInList);
  return !isSoFar;
}

function referenceAfter(
  cells: string,
  change: RowChange,
  home: Home,
  isBeginning: boolean,
): string {
  const written = cells.match(/\$?\d+/g) ?? [];
  const [first, last = first] = written.map((row) => Number(row.replace('$', '')));
  if (!first || !last) return cells;
  const own = written.map((row) => (row.startsWith('$') ? undefined : home.rowOf?.(Number(row))));
  if (isBeginning && !cells.includes(':') && !own[0] && first !== home.row) {
    return cells.replace(/\d+/, String(rowsAfter(change, first, LAST_ROW, true)[0]));
  }
  const heir = own[0] ? undefined : findHeir(cells, change, home);
  if (heir) return cells.replace(/\d+/, String(heir));
  const [top, bottom] = rowsAfter(change, first, last, takesNewRowsIn(cells, change, home));
  // A merged cell moves down from a row that goes: ranges still end with it, or begin right below it.
  const heirOf = (row: number) =>
    cells.includes(':') &&
    change.isGone(row) &&
    findHeir(cells.replace(/\$?\d.*/, String(row)), change, home);
  const places = [(heirOf(first - 1) || top - 1) + 1, heirOf(last) || bottom] as const;
  if (first <= last && places[0] > places[1] && !own.some(Boolean)) return GONE;
  const rows = own.map((row, at) => row ?? places[at]);
  return cells.replace(/\d+/g, () => String(rows.shift()));
}

function findHeir(cell: string, { heirs, isGone }: RowChange, home: Home): number | undefined {
  const [row = 0, column] = findCellPlace(cell.replaceAll('$', '').toUpperCase()) ?? [];
  return row === home.row && !isGone(row) ? undefined : heirs?.get(`${column} ${row}`);
}

export function formulaAfter(formula: string, change: RowChange, home: Home): string {
  const moved = replaceReferences(formula, (cells, sheet = home.sheet, isBeginning) => {
    const isSeveral = sheet?.includes(':') && !sheet.startsWith('[');
    if (!isSeveral && !isSameName(sheet, change.sheet)) return cells;
    const places = referenceAfter(cells, change, home, isBeginning);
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

/** Gives a row the formula of another: what this reads up to `reach` rows away moves along. */
export function formulaInRow(
  formula: string,
  from: number,
  to: number,
  change: RowChange,
  reach = 1,
): string {
  const rowOf = (row: number) => (Math.abs(row - from) <= reach ? row + to - from : undefined);
  return formulaAfter(formula, change, { sheet: change.sheet, row: from, rowOf });
}
