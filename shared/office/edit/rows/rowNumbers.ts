/** Where a cell lies once rows have come or gone. */
import { findCellPlace, LAST_ROW, parseCellRange } from '../../cells/cellRefs.ts';

export interface RowBlock {
  readonly first: number;
  readonly last: number;
}

export interface RowChange {
  /** The name of the sheet. */
  readonly sheet: string;
  readonly isInsertion: boolean;
  /** The new place of a row. For one that goes, that of the next which stays. */
  readonly after: (row: number) => number;
  readonly isGone: (row: number) => boolean;
  /** The new rows, by their new numbers, or those that go. */
  readonly blocks: readonly RowBlock[];
  /** A range that ends above the new rows takes them in, or one that begins below them. */
  readonly grows?: 'above' | 'below' | undefined;
  /** Those of the list that gets new rows: another may lie beside it. */
  readonly columns?: ReadonlySet<number>;
  /** By column and row: where a cell lies afterwards that stands for one which doesn't itself. */
  readonly heirs: ReadonlyMap<string, number>;
}

const moved = (row: number, by: number) => Math.min(LAST_ROW, row + by);

export const insertion = (sheet: string, below: number, count: number): RowChange => ({
  sheet,
  isInsertion: true,
  after: (row) => (row > below ? moved(row, count) : row),
  isGone: () => false,
  blocks: [{ first: below + 1, last: below + count }],
  heirs: new Map(),
});

/** The blocks come from the top and leave rows between them. */
export const removal = (sheet: string, blocks: readonly RowBlock[]): RowChange => ({
  sheet,
  isInsertion: false,
  after: (row) =>
    blocks.reduce(
      (left, { first, last }) => left - Math.max(0, Math.min(row, last + 1) - first),
      row,
    ),
  isGone: (row) => blocks.some(({ first, last }) => first <= row && row <= last),
  blocks,
  heirs: new Map(),
});

/** One of which nothing is left ends above its beginning. */
export function rowsAfter(
  { after, blocks, grows }: RowChange,
  first: number,
  last: number,
  mayGrow = false,
): readonly [first: number, last: number] {
  const place = blocks[0]!.first;
  const growsAt = (side: 'above' | 'below') => mayGrow && grows === side;
  const top = growsAt('below') && first === place ? first : after(first);
  if (last >= LAST_ROW) return [top, LAST_ROW];
  const endsThere = last === place - 1 && !growsAt('above');
  return [top, endsThere ? last : after(last + 1) - 1];
}

/** A range such as B2:D9; empty when nothing of it is left. */
export function movedRange(range: string, change: RowChange, mayGrow = false): string {
  if (!range.split(':').every(findCellPlace)) return range;
  const [[first], [last]] = parseCellRange(range);
  const [top, bottom] = rowsAfter(change, first, last, mayGrow);
  if (top > bottom) return '';
  const [start = '', end = start] = range.split(':').map((cell) => cell.replace(/\d+/, ''));
  const isOne = start === end && top === bottom && first !== last;
  return (range.includes(':') && !isOne) || top < bottom
    ? `${start}${top}:${end}${bottom}`
    : `${start}${top}`;
}

/** Whether rows come within these, or some of these go. */
export const touches = ({ isInsertion, blocks }: RowChange, top: number, bottom: number): boolean =>
  top <= bottom &&
  blocks.some(({ first, last }) => first <= bottom && top <= (isInsertion ? first - 1 : last));
