/** Which numbers rows have once others have come or gone, and where ranges begin and end then. */
import { findCellPlace, LAST_ROW, parseCellRange } from '../../cells/cellRefs.ts';

export interface RowBlock {
  readonly first: number;
  readonly last: number;
}

export interface RowChange {
  readonly sheet: string;
  readonly isInsertion: boolean;
  /** The new number of a row. A row that goes has that of the next which stays. */
  readonly after: (row: number) => number;
  readonly isGone: (row: number) => boolean;
  /** New rows have their new numbers here, and rows that go their old ones. */
  readonly blocks: readonly RowBlock[];
  /** Whether ranges take in the new rows that end above them, or those that begin below them. */
  readonly grows?: 'above' | 'below' | undefined;
  /** The columns of the list that gets new rows: another list may lie beside it. */
  readonly columns?: ReadonlySet<number>;
  /** Who reads a last balance reads the new one now: its row, by column and row of the old one. */
  readonly heirs?: ReadonlyMap<string, number>;
}

export const insertion = (sheet: string, below: number, count: number): RowChange => ({
  sheet,
  isInsertion: true,
  after: (row) => (row > below ? Math.min(LAST_ROW, row + count) : row),
  isGone: () => false,
  blocks: [{ first: below + 1, last: below + count }],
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
});

/** A range of which nothing is left ends above its beginning. */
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

/** Where a range such as B2:D9 lies now. The answer is empty when nothing of it is left. */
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

/** Whether rows come between `top` and `bottom`, or some of these rows go. */
export const touches = ({ isInsertion, blocks }: RowChange, top: number, bottom: number): boolean =>
  top <= bottom &&
  blocks.some(({ first, last }) => first <= bottom && top <= (isInsertion ? first - 1 : last));
