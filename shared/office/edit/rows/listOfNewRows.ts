/** Which list new rows belong to, whether its totals count them, and which row they take after. */
import { isTotal } from '../totalRows.ts';
import { findSummed, ownReferences, type SheetCells } from '../sheetCells.ts';

/** What will stand in a cell, as a person would type it. */
export interface NewCell {
  readonly row: number;
  readonly column: number;
  readonly text: string;
}

export interface NewRows {
  readonly below: number;
  readonly count: number;
  readonly given: readonly NewCell[];
}

export interface ListPlace {
  readonly cells: SheetCells;
  /** On which side of the new rows their list lies: above them may stand its heading, or another list. */
  readonly side: 'above' | 'below';
  /** Whether the totals of the list count the new rows, since these are no totals themselves. */
  readonly isCounted: boolean;
  /** New cells that sum up new rows above them, from `first` on. */
  readonly subtotals: readonly (NewCell & { readonly first: number })[];
  /** The row whose looks and formulas each of the new rows takes. */
  readonly modelOf: (row: number) => number;
  readonly columns: ReadonlySet<number>;
  /** Whether the formulas of the list go on in the new rows. */
  readonly goesOn: boolean;
}

/** A new group with its subtotal takes after the group above. Answers the row there for each new one. */
function findGroupAbove(cells: SheetCells, below: number, subtotals: ListPlace['subtotals']) {
  const summed = subtotals
    .map(({ column }) => findSummed(cells.formula(below, column), column))
    .find((rows) => rows?.last === below - 1);
  if (!summed) return undefined;
  return (row: number) => {
    const own = subtotals.find((subtotal) => row <= subtotal.row);
    if (own?.row === row) return below;
    return own && row < own.first ? summed.first - 1 : below - 1;
  };
}

/** Whether a row is the heading of the list below, or the total of another. */
function isHeading(cells: SheetCells, row: number): boolean {
  const [own, next] = [cells.kinds(row), cells.kinds(row + 1)];
  const before = cells.kinds(row - 1).size;
  const holdsNumber = [...own.values()].includes('number');
  if (own.size === 0) return false;
  // A list that has only its heading yet.
  if (next.size === 0) return !holdsNumber && before <= 1 && before < own.size;
  if (cells.isTotal(row + 1)) return false;
  // The heading of a column may be called total, too.
  if (holdsNumber && cells.isTotal(row)) {
    return [...own.keys()].some((column) => next.get(column) === 'number');
  }
  // Below a list of texts may stand a number.
  const isLike = (one: number) => [...cells.kinds(one)].join() === [...own].join();
  const isEntry = own.size > 1 && isLike(row - 1) && isLike(row - 2);
  // Behind the last entry of a merged group, the next one begins further left with its name.
  const isOfGroup =
    Math.min(...next.keys()) < Math.min(...own.keys()) &&
    [cells.kinds(row - 1), cells.kinds(row - 2)].every((above) =>
      [...own].every(([column, kind]) => above.get(column) === kind),
    );
  return !holdsNumber && !isEntry && !isOfGroup && [...next.values()].includes('number');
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

/** Whether the first entry of a list is to come right below a row. */
const beginsBelow = (cells: SheetCells, row: number): boolean =>
  row === 0 || isHeading(cells, row) || isAboveRead(cells, row);

export function findListPlace(cells: SheetCells, { below, count, given }: NewRows): ListPlace {
  const subtotals = given.flatMap((cell) => {
    const summed = findSummed(cell.text, cell.column);
    const isSubtotal = summed && below < summed.first && summed.last === cell.row - 1;
    return isSubtotal ? [{ ...cell, first: summed.first }] : [];
  });
  const inGroup = findGroupAbove(cells, below, subtotals);
  const isBelow = !inGroup && beginsBelow(cells, below);
  const model = isBelow ? below + 1 : below;
  const rows = Map.groupBy(given, ({ row }) => row);
  for (const { row } of subtotals) rows.set(row, []);
  const isCounted = ![...rows.values()].some((row) => {
    const filled = row.map(({ column, text }) => {
      const formula = text.startsWith('=') ? text.slice(1) : '';
      return { row: below + 1, column, text, formula, above: cells.formula(below, column) };
    });
    return isTotal(filled, cells.name);
  });
  // The next row of a plan that is all formulas needs nothing given.
  const filled = [...cells.kinds(model).keys()];
  const isPlan = given.length === 0 && filled.every((column) => cells.formula(model, column));
  const columns = isPlan ? new Set(filled) : cells.listColumns(model, given);
  const goesOn =
    isCounted &&
    (isPlan || rows.size === count) &&
    (inGroup !== undefined || !cells.isTotal(model, columns));
  return {
    cells,
    side: isBelow ? 'below' : 'above',
    isCounted,
    subtotals,
    modelOf: inGroup ?? (() => model),
    columns,
    goesOn,
  };
}
