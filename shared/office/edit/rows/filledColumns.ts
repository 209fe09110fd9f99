/**
 * The columns of a list that are filled with one formula, such as a balance. Their cells keep their
 * places while the entries beside them move.
 */
import { findReferences } from '../../formulas/formulaSyntax.ts';
import { styleOf } from '../cellStyles.ts';
import { type RowBlock, type RowChange, rowsAfter, touches } from './rowNumbers.ts';
import { isOfRow, ownReferences, type SheetCells } from '../sheetCells.ts';

interface FilledColumn {
  readonly column: number;
  /** The cells that keep their places. */
  readonly first: number;
  readonly last: number;
  /** The same cells with those that they read besides, such as an opening balance. */
  readonly top: number;
  readonly bottom: number;
  /** How far from its own row a formula reads. */
  readonly reach: number;
  /** Each goes on from the one below, since the newest entry stands on top. */
  readonly isUpwards: boolean;
  /** Whether they read others of the column one by one, and not only as a range. */
  readonly isChain: boolean;
}

export interface RunningColumn extends FilledColumn {
  /** Where its cells lie afterwards. */
  readonly start: number;
  readonly end: number;
}

/** Where a list is numbered, each cell adds 1 to the one before. */
const COUNTS = /\+ *1\b(?!\.)/;

const readsBeside = (formula: string, row: number, column: number) =>
  ownReferences(formula).some(
    ({ first, last }) =>
      first.column <= column && column <= last.column && Math.abs(first.row - row) === 1,
  );

/** How many of the cells before `row` belong to their places, and not to an entry like a balance does. */
function countFirstCells(cells: SheetCells, row: number, column: number, steps: number): number {
  const next = cells.formula(row, column);
  const at = (distance: number) => row + distance * Math.sign(steps);
  const kindAt = (distance: number) => cells.kinds(at(distance)).get(column);
  const isCount = COUNTS.test(next);
  const goesOn = !isCount && readsBeside(next, row, column);
  const isBalance = goesOn && isOfRow(next, row);
  const isTyped = kindAt(1) === 'number' && !cells.formula(at(1), column);
  // Of `B2*1.05` the typed beginning is the value of its own year, and so is one amid the others.
  const isOwn = (goesOn && !isBalance) || (!isCount && kindAt(2) === 'number');
  if (isTyped && isOwn) return 0;
  const isOfPlace = (distance: number) =>
    kindAt(distance) !== 'text' &&
    (!isBalance || isOfRow(cells.formula(at(distance), column), at(distance)));
  let count = 0;
  while (count < Math.abs(steps) && isOfPlace(count + 1)) count += 1;
  return count;
}

/** The cells round this one that are filled with its formula. */
function findRun(cells: SheetCells, row: number, column: number): RowBlock {
  let [first, last] = [row, row];
  while (cells.goesOn(first, column)) first -= 1;
  while (cells.goesOn(last + 1, column)) last += 1;
  return { first, last };
}

function findFilled(
  cells: SheetCells,
  column: number,
  { first, last }: RowBlock,
): FilledColumn | undefined {
  const row = first;
  const formula = cells.formula(row, column);
  const goesOn =
    readsBeside(formula, row, column) && (isOfRow(formula, row) || COUNTS.test(formula));
  if (first === last && !goesOn) return undefined;
  const steps = ownReferences(formula).flatMap((read) =>
    [read.first, read.last].flatMap((cell) => (cell.isRowFixed ? [] : cell.row - row)),
  );
  const isFar = (step: number) => Math.abs(step) > Math.max(1, last - first);
  // What is taken over from another list, as in `Members!A5`, belongs to its entry.
  const isTakenOver = findReferences(formula).some(
    (read) =>
      !read.isRange && !read.first.isRowFixed && (read.sheet || isFar(read.first.row - row)),
  );
  if (isTakenOver && steps.every((step) => step === 0 || isFar(step))) return undefined;
  const [up, down] = [Math.min(0, ...steps), Math.max(0, ...steps)];
  const isUpwards = up === 0 && down > 0;
  const more = countFirstCells(cells, isUpwards ? last : first, column, isUpwards ? down : up);
  const places = isUpwards
    ? { first, last: last + more, top: first, bottom: last + down }
    : { first: first - more, last, top: first + up, bottom: last };
  const isChain = ownReferences(formula).some(
    (read) => !read.isRange && read.first.column === column,
  );
  return { column, reach: Math.max(1, -up, down), isUpwards, isChain, ...places };
}

/** Whether rows come or go within a column, and what it begins with stays. */
function isWithin({ first, last, top, bottom }: FilledColumn, change: RowChange): boolean {
  const place = change.blocks[0]!.first;
  // What comes before the opening balance has none.
  if (change.grows === 'below') return first <= place && place <= bottom;
  if (change.isInsertion) return top < place && place <= last + 1;
  const loses = touches(change, top, first - 1) || touches(change, last + 1, bottom);
  return touches(change, first, last) && !loses;
}

/** Whether each is some days after the one before: then a gap between them stays one. */
export function isCalendar(
  { dates }: { dates: ReadonlySet<string> },
  cells: SheetCells,
  { column, first, last, isUpwards }: FilledColumn,
): boolean {
  const row = isUpwards ? first : last;
  const cell = cells.in(row).get(column);
  const read = ownReferences(cells.formula(row, column));
  return (
    cell !== undefined &&
    dates.has(styleOf(cell)) &&
    read.every((one) => one.first.column === column && one.last.row !== row)
  );
}

const NEAR = [0, 1, 2, 3, -1, -2, -3, -4];

/** Answers the running ones among `columns` in which rows come or go. */
export function findRunningColumns(
  cells: SheetCells,
  change: RowChange,
  columns: Iterable<number>,
): RunningColumn[] {
  const [{ first: place, last: end }] = change.blocks as [RowChange['blocks'][0]];
  const edges = change.blocks.flatMap((block) => [block.first, block.last]);
  const rows = new Set(edges.flatMap((edge) => NEAR.map((step) => edge + step)));
  return Array.from(columns).flatMap((column) => {
    const known: RowBlock[] = [];
    return Array.from(rows)
      .flatMap((row) => {
        const isKnown = known.some(({ first, last }) => first <= row && row <= last);
        if (isKnown || !cells.formula(row, column)) return [];
        const run = findRun(cells, row, column);
        const filled = findFilled(cells, column, run);
        known.push(filled ?? run);
        return filled ?? [];
      })
      .filter((filled) => isWithin(filled, change))
      .map((filled) => {
        const [start, bottom] = rowsAfter(change, filled.first, filled.last);
        if (!change.isInsertion) return { ...filled, start, end: bottom };
        return { ...filled, start: filled.first, end: filled.last + end - place + 1 };
      });
  });
}

/** The row whose contents a cell has afterwards. */
export const sourceOf = (
  { first, last, start, end, isUpwards }: RunningColumn,
  row: number,
): number => (isUpwards ? Math.max(first, row - end + last) : Math.min(last, row - start + first));
