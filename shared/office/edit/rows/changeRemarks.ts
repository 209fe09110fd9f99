/** What an agent reads of a workbook after its change, so that it notices what is wrong there. */
import { columnLetters, parseCellRef } from '../../cells/cellRefs.ts';
import { findReferences, movedFormula } from '../../formulas/formulaSyntax.ts';
import type { SheetRows } from '../../officeText.ts';
import { rowLine } from '../lines/shownLines.ts';
import { covers, findOverlooking, type Place } from './overlookedEntries.ts';
import { isOfRow, ownReferences, type SheetCells } from './sheetCells.ts';

const LONGEST_LINE = 200;
const LONGEST_LIST = 600;

/** A changed workbook. */
export interface ChangedBook {
  /** The changed sheet. */
  readonly cells: SheetCells;
  /** With those that may read it. */
  readonly sheets: readonly SheetCells[];
  /** The changed sheet as reading shows it. */
  readonly shown: SheetRows | undefined;
}

export interface ChangedCells {
  readonly all: readonly Place[];
  /** Those that were empty before. */
  readonly added: readonly Place[];
  /** The formulas that were written over. */
  readonly replaced: readonly (Place & { readonly formula: string })[];
}

const shorten = (text: string, longest: number) =>
  text.length > longest ? `${text.slice(0, longest)}…` : text;

/** The first and the last of many tell enough. */
const someOf = <T>(all: readonly T[], show: (one: T) => string) =>
  all.length > 3 ? [show(all[0]!), '…', show(all.at(-1)!)] : all.map(show);

const remark = (opening: string, found: readonly string[]) =>
  found.length > 0 ? [shorten(`${opening}: ${found.join(', ')}`, LONGEST_LIST)] : [];

/** Which columns new rows leave empty, though the row above has a formula there that could go on. */
function findUnfilled(cells: SheetCells, rows: readonly number[]): string[] {
  let model = (rows[0] ?? 1) - 1;
  while (model > 1 && cells.kinds(model).size === 0) model -= 1;
  const found = new Map<number, number>();
  return Array.from(cells.in(model).keys()).flatMap((column) => {
    const formula = cells.formula(model, column);
    if (!isOfRow(formula, model)) return [];
    const row = rows.find((one) => {
      const filled = cells.kinds(one);
      const read = ownReferences(movedFormula(formula, one - model, 0));
      // What is lacking too will be there, such as the net amount that the tax is worked out from.
      const isThere = [...filled.keys(), ...found.keys()].some(
        (other) =>
          /\[#This Row]/i.test(formula) ||
          read.some((range) => !range.isRange && covers(range, { row: one, column: other })),
      );
      return isThere && !filled.has(column) && !cells.isTotal(one);
    });
    if (row === undefined) return [];
    found.set(column, row);
    const letters = columnLetters(column);
    return `${letters}${row} (${letters}${model} =${formula})`;
  });
}

/** Formulas that read a result which has given way to something else, or stands in another cell now. */
function findMisled(
  { cells: own, sheets }: ChangedBook,
  { all, replaced }: ChangedCells,
): string[] {
  const readsOn = ({ row, column }: Place, old: string) =>
    ownReferences(own.formula(row, column)).some((read) =>
      ownReferences(old).some(({ first }) => covers(read, first)),
    );
  const gone = replaced.filter((place) => !readsOn(place, place.formula));
  if (gone.length === 0) return [];
  const moved = gone.filter(({ formula }) => all.some((place) => readsOn(place, formula)));
  const isChanged = (row: number, column: number) =>
    all.some((place) => place.row === row && place.column === column);
  return sheets.flatMap((cells) =>
    Array.from(cells.formulas).flatMap(([cell, formula]) => {
      const [row, column] = parseCellRef(cell.getAttribute('r')!);
      // In its own list, a formula may well read what is typed there now.
      const misread = cells === own ? moved.filter((place) => place.row !== row) : gone;
      const isMisled = findReferences(formula).some(
        ({ isRange, sheet = cells.name, ...read }) =>
          !isRange && sheet === own.name && misread.some((place) => covers(read, place)),
      );
      if (!isMisled || (cells === own && isChanged(row, column))) return [];
      return `${cells === own ? '' : `${cells.name}!`}${cell.getAttribute('r')} =${formula}`;
    }),
  );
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
  return [
    ...someOf(newRows, showRow),
    ...remark('Results', someOf(results, showResult)),
    ...remark('Not counted in', findOverlooking(cells, book.sheets, changed.added)),
    ...remark('Without formula', findUnfilled(cells, newRows)),
    ...remark('Also read by', findMisled(book, changed)),
  ];
}
