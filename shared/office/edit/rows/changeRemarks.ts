/** What an agent reads of a workbook after its change, so that it notices what is wrong there. */
import { columnLetters } from '../../cells/cellRefs.ts';
import { movedFormula } from '../../formulas/formulaSyntax.ts';
import type { SheetRows } from '../../officeText.ts';
import { rowLine } from '../lines/shownLines.ts';
import { findMisled, type Replaced } from './misledFormulas.ts';
import { findOverlooking } from './overlookedEntries.ts';
import { covers, isOfRow, ownReferences, type Place, type SheetCells } from '../sheetCells.ts';

const LONGEST_LINE = 200;
const LONGEST_LIST = 600;

/** A changed workbook. */
export interface ChangedBook {
  /** The changed sheet. */
  readonly cells: SheetCells;
  /** With those that may read it. */
  readonly sheets: readonly SheetCells[];
  /** The formulas that it has given a name. */
  readonly names: ReadonlyMap<string, string>;
  /** The changed sheet as reading shows it. */
  readonly shown: SheetRows | undefined;
}

export interface ChangedCells extends Replaced {
  /** Those that were empty before. */
  readonly added: readonly Place[];
}

const shorten = (text: string, longest: number) =>
  text.length > longest ? `${text.slice(0, longest)}…` : text;

/** The first and the last of many tell enough. */
const someOf = <T>(all: readonly T[], show: (one: T) => string) =>
  all.length > 3 ? [show(all[0]!), '…', show(all.at(-1)!)] : all.map(show);

const remark = (opening: string, found: readonly string[]) =>
  found.length > 0 ? [shorten(`${opening}: ${found.join(', ')}`, LONGEST_LIST)] : [];

interface Unfilled extends Place {
  readonly text: string;
}

/** The columns that new rows leave empty, though those above have a formula there that could go on. */
function findUnfilled(cells: SheetCells, rows: readonly number[]): Unfilled[] {
  let above = (rows[0] ?? 1) - 1;
  while (above > 1 && cells.kinds(above).size === 0) above -= 1;
  const entries = rows.filter((row) => !cells.isTotal(row));
  const missing = new Set<number>();
  return Array.from(cells.kinds(above).keys()).flatMap((column) => {
    let source = above;
    // In one entry, a number may have been typed instead.
    const isTyped = () =>
      cells.kinds(source).get(column) === 'number' && !cells.formula(source, column);
    while (isTyped()) source -= 1;
    const formula = cells.formula(source, column);
    // `SUM(A2:A5)` beside the last of them is the total of a week.
    const isSpan = ownReferences(formula).some(
      ({ first, last }) => first.row < last.row && !first.isRowFixed,
    );
    const goesOn = cells.goesOn(source, column) || (isOfRow(formula, source) && !isSpan);
    if (!goesOn || cells.takesTurns(source, column)) return [];
    // What is missing too will be there, such as the net amount that the tax is worked out from.
    const isFed = (row: number) => {
      const read = ownReferences(movedFormula(formula, row - source, 0));
      const inRow = read.filter(({ first, last }) => first.row === row && last.row === row);
      const filled = [...cells.kinds(row).keys(), ...missing];
      return (
        inRow.length === 0 ||
        filled.some((other) => inRow.some((one) => covers(one, { row, column: other })))
      );
    };
    const row = entries.find((one) => !cells.kinds(one).has(column) && isFed(one));
    if (row === undefined) return [];
    missing.add(column);
    const letters = columnLetters(column);
    return { row, column, text: `${letters}${row} (${letters}${source} =${formula})` };
  });
}

export function describeChange(book: ChangedBook, changed: ChangedCells): string[] {
  const { cells, shown } = book;
  const added = Map.groupBy(changed.added, ({ row }) => row);
  const newRows = Array.from(added.keys())
    .filter((row) => {
      const filled = Array.from(cells.kinds(row).keys());
      const isNew = (column: number) => added.get(row)!.some((cell) => cell.column === column);
      return filled.length > 0 && filled.every(isNew);
    })
    .toSorted((one, other) => one - other);
  const textsIn = (row: number) => shown?.rows[shown.rowNumbers.indexOf(row)] ?? [];
  const showRow = (row: number) => {
    const texts = textsIn(row).map((text, index) =>
      text.replace('[=…]', `[=${cells.formula(row, index + 1)}]`),
    );
    return shorten(rowLine([String(row), ...texts]), LONGEST_LINE);
  };
  const showResult = ({ row, column }: Place) => {
    const text = (textsIn(row)[column - 1] ?? '').replace(/ ?\[=.*$/su, '');
    return `${columnLetters(column)}${row} ${text || '""'}`;
  };
  const shownRows = new Set(newRows);
  const results = changed.all.filter(
    ({ row, column }) => cells.formula(row, column) && !shownRows.has(row),
  );
  const unfilled = findUnfilled(cells, newRows);
  const entries = [...changed.added, ...unfilled];
  return [
    ...someOf(newRows, showRow),
    ...remark('Results', someOf(results, showResult)),
    ...remark('Not counted in', findOverlooking(cells, book, entries)),
    ...remark(
      'Without formula',
      unfilled.map(({ text }) => text),
    ),
    ...remark('Also read by', findMisled(cells, book.sheets, changed)),
  ];
}
