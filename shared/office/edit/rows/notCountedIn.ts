/** The remark "Not counted in": which formulas count what stands beside new entries, but not these. */
import { columnLetters } from '../../cells/cellRefs.ts';
import { findReferences, type Reference } from '../../formulas/formulaSyntax.ts';
import { covers, findSummed, isOfRow, type Place, type SheetCells } from '../sheetCells.ts';
import { isSumOfCells } from './sumsOfCells.ts';

type Read = ReturnType<typeof findReferences>[number];

/** A formula that may count entries. */
interface Reader extends Place {
  readonly formula: string;
  /** What the formula reads on the sheet with the entries. */
  readonly reads: readonly Read[];
  /** Whether the cell above or below has the same formula, filled down. */
  readonly isFilled: boolean;
  readonly isSum: boolean;
}

/** Costs are taken off one by one, as in `1500-B2-B3`. */
const COSTS = /(-[A-Z]+)\d+\1\d/;

/** `SUM(B2:D2)` goes on to the right, and all others downwards. */
const isAcross = ({ first, last }: Reference) =>
  first.row === last.row && first.column < last.column;

/** The end of a range that a place lies right behind or before. */
function findNeighbour(range: Reference, { row, column }: Place): Place | undefined {
  const ends = [range.first, range.last];
  if (isAcross(range)) {
    return ends.find((end, at) => row === end.row && column === end.column + 2 * at - 1);
  }
  const end = ends.find((one, at) => row === one.row + 2 * at - 1);
  const isInside = ends[0]!.column <= column && column <= ends[1]!.column;
  return end && isInside ? { row: end.row, column } : undefined;
}

const findReaders = (cells: SheetCells, own: string): Reader[] =>
  cells.formulas.flatMap(({ row, column, text: formula }) => {
    const isFilled = cells.isFilled(row, column);
    const isOwn = own === cells.name;
    const reads = findReferences(formula).filter((read) => {
      const { sheet = cells.name, first, last, isRange } = read;
      const isFixed = first.isRowFixed && last.isRowFixed;
      // In a filled column, a fixed cell is a setting, and others on the sheet belong to their rows.
      const isApart = isFixed ? !isRange : isOwn && !isAcross(read);
      return sheet === own && !(isFilled && isApart);
    });
    // `B3-B2` tells in each row what has changed, and `A1+B3-C3` what is left.
    const isRest = isOwn && isOfRow(formula, row) && formula.includes('-') && !COSTS.test(formula);
    const isSum = isSumOfCells(formula) && !isRest;
    return reads.length > 0 ? [{ row, column, formula, reads, isFilled, isSum }] : [];
  });

class Entries {
  readonly #cells: SheetCells;
  readonly #byRow: ReadonlyMap<number, readonly Place[]>;

  constructor(cells: SheetCells, added: readonly Place[]) {
    this.#cells = cells;
    this.#byRow = Map.groupBy(added, ({ row }) => row);
  }

  #isNew(place: Place): boolean {
    return (this.#byRow.get(place.row) ?? []).some(({ column }) => column === place.column);
  }

  /** Whether the list of a cell has a total in that row. Another list may go on beside it. */
  #isTotal(place: Place): boolean {
    return this.#cells.isTotal(place.row, this.#cells.listColumns(place.row, [place]));
  }

  /** Whether an entry goes on with the cells that a formula reads, of which the nearest is `beside` it. */
  #continues(entry: Place, beside: Place, isLast: boolean): boolean {
    const isTotal = this.#isTotal(beside);
    const functionIn = ({ row, column }: Place) =>
      this.#cells.formula(row, column).replace(/\(.*|\d/gs, '');
    // A new total belongs to a sum of totals alone, and an average to none.
    const isAlike = isTotal && functionIn(entry) === functionIn(beside);
    if (this.#isTotal(entry) && !isAlike) return false;
    const goesOn = this.#cells.reads(entry, beside);
    // A formula that shows the last balance is to show whichever is the last.
    if (isLast) return goesOn && this.#cells.goesOn(entry.row, entry.column);
    // What comes above a total belongs to it.
    const isSum = findSummed(this.#cells.formula(beside.row, beside.column), beside.column);
    if (entry.row < beside.row && (isTotal || isSum)) return false;
    const kind = this.#cells.kinds(beside.row).get(beside.column);
    // A formula that is still missing will give a number. Above or below a gap may stand anything.
    const own = this.#cells.kinds(entry.row).get(entry.column) ?? 'number';
    return !goesOn && (kind ? kind === own : own === 'number' && entry.row !== beside.row);
  }

  /** Whether a new row came under the total of the list that ends with `last`. Two cells may be a tax. */
  #isUnderTotal(row: number, last: number): boolean {
    const [own, other] = [this.#cells.kinds(row), this.#cells.kinds(last)];
    return (
      this.#byRow.has(row) &&
      own.size > 2 &&
      [...own.keys()].every((column) => other.has(column)) &&
      [...other.keys()].every((column) => own.has(column) || this.#cells.formula(last, column))
    );
  }

  /** New entries beside a range, each with the next cell in it, unless both are new. */
  #findBeside(range: Read, { row: total }: Place, isAlone: boolean) {
    const { first, last, isRange } = range;
    const end = last.row + 1;
    const found = [first.row - 1, first.row, end].flatMap((row) =>
      (this.#byRow.get(row) ?? []).flatMap((entry) => {
        const beside = findNeighbour(range, entry);
        return beside && !this.#isNew(beside) ? { entry, beside } : [];
      }),
    );
    const isUnder = isAlone && isRange && total === end && this.#isUnderTotal(end + 1, last.row);
    return isUnder ? [...found, { entry: { ...last, row: end + 1 }, beside: last }] : found;
  }

  /** Whether new entries belong to what a formula reads, but neither it nor one like it counts them. */
  areLeftOutBy(reader: Reader, alike: readonly Reader[] = [reader]): boolean {
    // A formula may read the total of a group. A new one is that of all new rows above it.
    const isInGroup = (entry: Place, total: Place) =>
      this.#cells.reads(total, entry) || (entry.row < total.row && this.#isNew(total));
    const isCounted = (entry: Place) =>
      alike
        .flatMap(({ reads }) => reads)
        .some((read) => covers(read, entry) || (!read.isRange && isInGroup(entry, read.first)));
    const { isFilled, isSum } = reader;
    return reader.reads.some((read) =>
      this.#findBeside(read, reader, alike.length === 1).some(({ entry, beside }) => {
        const inColumn = (isFilled ? alike : [reader])
          .flatMap(({ reads }) => reads)
          .filter(({ first }) => first.column === read.first.column);
        const isLast = !read.isRange && !((isFilled || isSum) && inColumn.length > 1);
        return this.#continues(entry, beside, isLast) && !isCounted(entry);
      }),
    );
  }
}

/** Formulas that fill a column are named together, such as `Sums!B2:B9 =…`. */
export function nameFormulas(found: readonly Place[], cells: SheetCells, own: SheetCells) {
  const sheet = cells === own ? '' : `${cells.name}!`;
  const keys = new Set(found.map(({ row, column }) => `${column} ${row}`));
  const goesOn = (row: number, column: number) =>
    keys.has(`${column} ${row}`) && keys.has(`${column} ${row - 1}`) && cells.goesOn(row, column);
  return found.flatMap(({ row, column }) => {
    if (goesOn(row, column)) return [];
    let last = row;
    while (goesOn(last + 1, column)) last += 1;
    const letters = columnLetters(column);
    return `${sheet}${letters}${row}${last > row ? `:${letters}${last}` : ''} =${cells.formula(row, column)}`;
  });
}

/** `added` are cells of the sheet `own`. Those of `sheets` may read them, and so may `names`. */
export function findOverlooking(
  own: SheetCells,
  { sheets, names }: { sheets: readonly SheetCells[]; names: ReadonlyMap<string, string> },
  added: readonly Place[],
): string[] {
  const entries = new Entries(own, added);
  const named = Array.from(names).filter(([name, formula]) => {
    const reads = findReferences(formula).filter(({ sheet }) => sheet === own.name);
    const reader = { row: 0, column: 0, formula, reads, isFilled: false, isSum: false };
    // Names that spreadsheets give themselves say what is printed or filtered.
    return !name.includes('_xlnm') && entries.areLeftOutBy(reader);
  });
  const found = sheets.flatMap((cells) => {
    // The totals of several weeks are alike, and an entry counts in one of them.
    const alike = Map.groupBy(
      findReaders(cells, own.name),
      ({ column, formula }) => column + formula.replace(/\d+/g, ''),
    );
    const overlooking = [...alike.values()].flatMap((readers) =>
      readers.filter((reader) => entries.areLeftOutBy(reader, readers)),
    );
    return nameFormulas(overlooking, cells, own);
  });
  return [...found, ...named.map(([name, formula]) => `${name} =${formula}`)];
}
