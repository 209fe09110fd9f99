/** What an agent is told of a workbook after its change, so that it notices what is wrong there. */
import { columnLetters } from '../../cells/cellRefs.ts';
import { movedFormula } from '../../formulas/formulaSyntax.ts';
import { readDefinedNames } from '../../formulas/storedSheet.ts';
import type { SheetRows } from '../../officeText.ts';
import { rowLine } from '../lines/shownLines.ts';
import { type ChangedCell, findMisled } from './alsoReadBy.ts';
import { findOverlooking } from './notCountedIn.ts';
import { covers, isOfRow, ownReferences, type Place, type SheetCells } from '../sheetCells.ts';
import { readCells, type Workbook } from './workbook.ts';

const LONGEST_LINE = 200;
const LONGEST_LIST = 600;

const someOf = <T>(all: readonly T[], show: (one: T) => string) =>
  all.length > 3 ? [show(all[0]!), '…', show(all.at(-1)!)] : all.map(show);

/** Many formulas are named by their places alone, since all of them have to be mended. */
function remark(opening: string, found: readonly string[]): string[] {
  const all = found.join(', ');
  const places = found.map((one) => one.replace(/ [=(].*$/su, '')).join(', ');
  const text = all.length > LONGEST_LIST ? places.slice(0, 5 * LONGEST_LIST) : all;
  return text ? [`${opening}: ${text}`] : [];
}

/** Whether a new row holds what an entry beside it holds. */
function isLike(cells: SheetCells, row: number, other: number): boolean {
  const [own, kinds] = [cells.kinds(row), cells.kinds(other)];
  const shared = [...own].filter(([column]) => kinds.has(column));
  const typed = [...kinds.keys()].filter((column) => !cells.formula(other, column));
  return (
    shared.length >= Math.min(2, typed.length || 1) &&
    shared.every(([column, kind]) => kind === 'number' || kinds.get(column) === 'text')
  );
}

/** The cells of new entries, by row. Beside their list another may go on. */
const findEntries = (cells: SheetCells, added: readonly Place[]) =>
  new Map(
    Array.from(Map.groupBy(added, ({ row }) => row))
      .filter(([row, own]) => {
        const columns = cells.listColumns(row, own);
        const filled = [...cells.kinds(row).keys()].filter((column) => columns.has(column));
        return filled.length === own.length && !cells.isTotal(row, columns);
      })
      .toSorted(([one], [other]) => one - other),
  );

/** The columns that new entries leave empty, though those beside have a formula there that could go on. */
function findUnfilled(cells: SheetCells, added: readonly Place[]) {
  const entries = findEntries(cells, added);
  const rows = [...entries.keys()];
  const [first = 0, last = first] = [rows[0], rows.at(-1)];
  const beside = [first - 1, last + 1].filter((row) => isLike(cells, first, row));
  const places = beside.flatMap((row) =>
    Array.from(cells.kinds(row).keys(), (column) => ({ row, column })),
  );
  const missing = new Set<number>();
  return places.flatMap(({ row: start, column }) => {
    let source = start;
    // In one entry, a number may have been typed instead.
    const isTyped = () =>
      cells.kinds(source).get(column) === 'number' && !cells.formula(source, column);
    while (isTyped()) source -= 1;
    const formula = cells.formula(source, column);
    if (!isOfRow(formula, source) && !cells.goesOn(source, column)) return [];
    // What is missing too will be there, such as the net amount that the tax is worked out from.
    const isFed = (row: number) => {
      const read = ownReferences(movedFormula(formula, row - source, 0));
      // The first entry has grown from nothing.
      const isOverText = read.some(
        ({ first }) => first.row === row - 1 && cells.kinds(first.row).get(first.column) === 'text',
      );
      const inRow = read.filter(({ last }) => last.row === row && !last.isRowFixed);
      const filled = [...entries.get(row)!.map((entry) => entry.column), ...missing];
      const isRead = filled.some((other) =>
        inRow.some((one) => covers(one, { row, column: other })),
      );
      return !isOverText && (inRow.length === 0 || isRead);
    };
    const hasOne = (row: number) => cells.kinds(row).has(column);
    // Each entry may fill two rows.
    const step = source < first && !hasOne(source - 1) && hasOne(source - 2) ? 2 : 1;
    const row = rows.find((one) => !hasOne(one) && isFed(one) && (one - source) % step === 0);
    if (row === undefined || missing.has(column)) return [];
    missing.add(column);
    const letters = columnLetters(column);
    return { row, column, text: `${letters}${row} (${letters}${source} =${formula})` };
  });
}

/** Such as 30.12.2026, 84,20 or $5: where no cell shows such, a spreadsheet takes them for texts. */
export const DATE_OR_AMOUNT =
  /^(?:\d{1,2}([./])\d{1,2}\1\d{2,4}|(?=.*[%¥￥$€£]|.*,\d\d?$)[-+]?[¥￥$€£]?\s?\d[\d\s.,'’]*[%¥￥$€£]?)$/;

/** Whether a date or an amount is a text, so that nothing counts it beside the others. */
function isUncounted(cells: SheetCells, { row, column, wasNumber }: ChangedCell): boolean {
  const kindAt = (one: number) => cells.kinds(one).get(column);
  if (kindAt(row) !== 'text' || !DATE_OR_AMOUNT.test(cells.text(row, column))) return false;
  let above = row - 1;
  while (above > 0 && !kindAt(above)) above -= 1;
  // What has nothing above it heads its column.
  if (above === 0) return false;
  // Below a heading, the first entry has only the next one to go by. Where a whole column is written
  // so, no number is left beside it.
  return wasNumber || [above, row + 1].some((one) => kindAt(one) === 'number');
}

/** `shown` are the sheets as reading shows them, and `path` leads to the changed one. */
export function describeChange(
  book: Workbook,
  path: string,
  shown: readonly SheetRows[],
  changed: { readonly all: readonly ChangedCell[]; readonly added: readonly Place[] },
): string[] {
  const byPath = readCells(book, path);
  const [cells, sheets] = [byPath.get(path)!, [...byPath.values()]];
  const names = readDefinedNames(book.parts.get(book.main)!);
  const newRows = Array.from(Map.groupBy(changed.added, ({ row }) => row))
    .flatMap(([row, added]) => (added.length === cells.kinds(row).size ? [row] : []))
    .toSorted((one, other) => one - other);
  const own = shown.find(({ name }) => name === cells.name);
  const textsIn = (row: number) => own?.rows[own.rowNumbers.indexOf(row)] ?? [];
  const showRow = (row: number) => {
    const texts = textsIn(row).map((text, index) =>
      text.replace('[=…]', `[=${cells.formula(row, index + 1)}]`),
    );
    const line = rowLine([String(row), ...texts]);
    return line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line;
  };
  const showResult = ({ row, column }: Place) => {
    const text = (textsIn(row)[column - 1] ?? '').replace(/ ?\[=.*$/su, '');
    return `${columnLetters(column)}${row} ${text || '""'}`;
  };
  const rows = new Set(newRows);
  const results = changed.all.filter(
    ({ row, column }) => cells.formula(row, column) && !rows.has(row),
  );
  const unfilled = findUnfilled(cells, changed.added);
  const texts = unfilled.map(({ text }) => text);
  return [
    ...someOf(newRows, showRow),
    ...remark('Results', someOf(results, showResult)),
    ...remark(
      'Not counted in',
      findOverlooking(cells, { sheets, names }, [...changed.added, ...unfilled]),
    ),
    ...remark('Without formula', texts),
    ...remark(
      'Text among numbers',
      changed.all.filter((place) => isUncounted(cells, place)).map(showResult),
    ),
    ...remark('Also read by', findMisled(cells, sheets, changed.all)),
  ];
}
