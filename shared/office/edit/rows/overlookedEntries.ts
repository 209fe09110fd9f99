/** Which formulas count what stands beside new entries, but not these. */
import { columnLetters } from '../../cells/cellRefs.ts';
import { findReferences, type Reference } from '../../formulas/formulaSyntax.ts';
import {
  covers,
  findSummed,
  isOfRow,
  ownReferences,
  type Place,
  type SheetCells,
} from '../sheetCells.ts';
import { isSumOfCells } from './sumsOfCells.ts';

type Read = ReturnType<typeof findReferences>[number];

/** A formula that may count entries. */
interface Reader extends Place {
  readonly formula: string;
  /** What it reads on the sheet with the entries. */
  readonly reads: readonly Read[];
  /** Whether its column is filled with it. */
  readonly isFilled: boolean;
  /** Whether it sums up single cells. */
  readonly isSum: boolean;
}

/** `SUM(B2:D2)` goes on to the right, and all others downwards. */
const isAcross = ({ first, last }: Reference) =>
  first.row === last.row && first.column < last.column;

/** The cell of a range that a place lies right behind or before, if any. */
function findNeighbour(range: Reference, { row, column }: Place): Place | undefined {
  const ends = [range.first, range.last];
  if (isAcross(range)) {
    return ends.find((end, at) => row === end.row && column === end.column + 2 * at - 1);
  }
  const end = ends.find((one, at) => row === one.row + 2 * at - 1);
  const isInside = ends[0]!.column <= column && column <= ends[1]!.column;
  return end && isInside ? { row: end.row, column } : undefined;
}

/** Those that count cells of the sheet `read`, or name some of them. */
const findReaders = (cells: SheetCells, read: string): Reader[] =>
  cells.formulas.flatMap(({ row, column, text: formula }) => {
    const reads = findReferences(formula).filter(({ sheet = cells.name }) => sheet === read);
    if (reads.length === 0) return [];
    const isFilled = cells.goesOn(row, column) || cells.goesOn(row + 1, column);
    // `B3-B2` tells in each row what has changed, and `A1+B3-C3` what is left.
    const isOfEntry = read === cells.name && isOfRow(formula, row) && formula.includes('-');
    const isSum = isSumOfCells(formula) && !isOfEntry;
    return { row, column, formula, reads, isFilled, isSum };
  });

/** The same for formulas that do the same in other rows. */
const formOf = (formula: string) => formula.replace(/\d+/g, '');

/** Whether a row is an entry that came under the only total of its list. Of two cells, it may be a tax. */
function isUnderTotal(cells: SheetCells, row: number): boolean {
  const [own, entry] = [cells.kinds(row), cells.kinds(row - 2)];
  const isAlike = own.size === entry.size && [...own.keys()].every((column) => entry.has(column));
  if (own.size < 3 || !isAlike || !cells.isTotal(row - 1)) return false;
  const totals = cells.formulas.filter((formula) => formula.row === row - 1);
  return !cells.formulas.some((other) =>
    totals.some(
      ({ column, text }) =>
        other.row < row - 1 && other.column === column && formOf(other.text) === formOf(text),
    ),
  );
}

/** The new entries of a sheet. */
class Entries {
  readonly #cells: SheetCells;
  /** By the row in which their list goes on. */
  readonly #byRow: ReadonlyMap<number, readonly Place[]>;

  constructor(cells: SheetCells, added: readonly Place[]) {
    this.#cells = cells;
    const byRow = Map.groupBy(added, ({ row }) => row);
    const rows = [...byRow].filter(([row]) => !cells.isTotal(row));
    this.#byRow = new Map(
      rows.map(([row, entries]) => [isUnderTotal(cells, row) ? row - 1 : row, entries]),
    );
  }

  #reads(reader: Place, place: Place): boolean {
    const formula = this.#cells.formula(reader.row, reader.column);
    return ownReferences(formula).some((read) => covers(read, place));
  }

  /** Also through another formula, such as the total of a group. */
  #isCounted(entry: Place, { reads }: Reader): boolean {
    return reads.some(
      (read) => covers(read, entry) || (!read.isRange && this.#reads(read.first, entry)),
    );
  }

  /** Whether an entry is what the cells of `range` are, up to that `beside` it. */
  #continues(entry: Place, beside: Place, range: Read, isLast: boolean): boolean {
    const goesOn = this.#reads(entry, beside);
    // Who shows the last balance means whichever is the last.
    if (isLast) return goesOn && this.#cells.goesOn(entry.row, entry.column);
    // What comes above a total belongs to it.
    const isTotal = findSummed(this.#cells.formula(beside.row, beside.column), beside.column);
    if (entry.row < beside.row && isTotal) return false;
    // An amount may stand below a gap, where income and costs have columns of their own.
    const gap = isAcross(range) ? undefined : 'number';
    const kind = this.#cells.kinds(beside.row).get(beside.column) ?? gap;
    // A formula that is still missing will give a number.
    return !goesOn && kind === (this.#cells.kinds(entry.row).get(entry.column) ?? 'number');
  }

  /** Those beside a range, with its cell there. Who writes both knows what one is to the other. */
  #findBeside(range: Read) {
    return [range.first.row - 1, range.first.row, range.last.row + 1].flatMap((row) =>
      (this.#byRow.get(row) ?? []).flatMap((entry) => {
        const beside = findNeighbour(range, { row, column: entry.column });
        const others = beside && this.#byRow.get(beside.row);
        const isNew = others?.some(({ column }) => column === beside?.column);
        return beside && !isNew ? { entry, beside } : [];
      }),
    );
  }

  /** Those that belong to what a formula reads and are not counted. */
  leftOutBy(reader: Reader): Place[] {
    return reader.reads.flatMap((read) => {
      const { first, last, isRange } = read;
      // Those that fill a column read what belongs to their rows.
      const isFixed = first.isRowFixed && last.isRowFixed;
      if (reader.isFilled && !isFixed && !isAcross(read)) return [];
      const inColumn = reader.reads.filter((one) => one.first.column === first.column);
      const isLast = !isRange && !(reader.isSum && inColumn.length > 1);
      return this.#findBeside(read).flatMap(({ entry, beside }) =>
        this.#continues(entry, beside, read, isLast) && !this.#isCounted(entry, reader)
          ? entry
          : [],
      );
    });
  }
}

/** Whether an entry belongs to the next formula of its kind, as to the total of its week. */
const isOfOther = (entry: Place, { column, formula }: Reader, readers: readonly Reader[]) =>
  readers.some(
    (other) =>
      other.column === column &&
      other.formula !== formula &&
      formOf(other.formula) === formOf(formula) &&
      other.reads.some((read) => covers(read, entry)),
  );

/** By their places, such as `Sums!B2:B9 =…` for those that fill a column of another sheet than `own`. */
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
    // Such as what is printed.
    return !name.includes('_xlnm') && entries.leftOutBy(reader).length > 0;
  });
  const found = sheets.flatMap((cells) => {
    const readers = findReaders(cells, own.name);
    const found = readers.filter((reader) =>
      entries.leftOutBy(reader).some((entry) => !isOfOther(entry, reader, readers)),
    );
    return nameFormulas(found, cells, own);
  });
  return [...found, ...named.map(([name, formula]) => `${name} =${formula}`)];
}
