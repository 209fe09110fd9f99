/** Where a list begins: a new row right above its first entry belongs to it. */
import { findSummed, ownReferences, type SheetCells } from '../sheetCells.ts';

type RowKinds = ReturnType<SheetCells['kinds']>;

const isAlike = (one: RowKinds, other: RowKinds) =>
  one.size === other.size && Array.from(one).every(([column, kind]) => other.get(column) === kind);

/** Whether a row is an entry like those above it. Of texts alone, so may be two rows of headings. */
function isNextEntry(cells: SheetCells, row: number): boolean {
  const own = cells.kinds(row);
  const before = [row - 1, row - 2];
  const alike = before.filter((one) => isAlike(own, cells.kinds(one)));
  if ([...own.values()].includes('number')) return alike[0] === row - 1;
  return own.size > 1 && alike.length === 2;
}

/** Whether a row sums up those below it, or names the columns that formulas fill there. */
const isOverFormulas = (cells: SheetCells, row: number) =>
  Array.from(cells.kinds(row)).some(([column, kind]) =>
    kind === 'text'
      ? !cells.formula(row - 1, column) && cells.goesOn(row + 2, column)
      : findSummed(cells.formula(row, column), column)?.first === row + 1 &&
        !cells.goesOn(row + 1, column),
  );

/** Whether a row is the heading of the list below, or the total of another. */
function isHeading(cells: SheetCells, row: number): boolean {
  const [own, next] = [cells.kinds(row), cells.kinds(row + 1)];
  const before = cells.kinds(row - 1).size;
  const holdsNumber = [...own.values()].includes('number');
  if (own.size === 0) return false;
  if (isOverFormulas(cells, row)) return true;
  // A list that has only its heading yet.
  if (next.size === 0) return !holdsNumber && before <= 1 && before < own.size;
  if (cells.isTotal(row + 1)) return false;
  const overNumbers = [...own.keys()].filter((column) => next.get(column) === 'number');
  const numbers = overNumbers.filter((column) => own.get(column) === 'number').length;
  // The heading of a column may be called total, too.
  if (cells.isTotal(row) && holdsNumber) return numbers > 0;
  // Below the last entry may stand anything.
  if (isNextEntry(cells, row)) return false;
  // The name of a group stands alone above its first entry.
  if (!holdsNumber && [...next.values()].includes('number')) return true;
  return overNumbers.length > 2 * numbers;
}

/** Whether totals and the like read a list that begins right below a row, such as one with weights. */
function isAboveRead(cells: SheetCells, row: number): boolean {
  const formulas = cells.formulas.map(({ text }) => text).filter((text) => text.includes(':'));
  // Thousands of formulas take long to read.
  if (!formulas.some((formula) => formula.includes(`${row + 1}:`))) return false;
  const ranges = formulas.flatMap(ownReferences).filter(({ first, last }) => first.row < last.row);
  const isRead = ranges.some(({ first, last }) => first.row <= row && row <= last.row);
  return !isRead && ranges.some(({ first }) => first.row === row + 1);
}

/** Whether an empty row parts an entry from what stands above it. */
const isGap = (cells: SheetCells, row: number) =>
  cells.kinds(row).size === 0 &&
  cells.kinds(row + 1).size > 0 &&
  !cells.isTotal(row + 1) &&
  !isHeading(cells, row + 1);

/** Whether the first entry of a list is to come right below a row. */
export const beginsBelow = (cells: SheetCells, row: number): boolean =>
  row === 0 || [isHeading, isGap, isAboveRead].some((test) => test(cells, row));
