/** What a workbook shows where it has changed, so that a model notices what is wrong there. */
import { columnLetters, parseCellRef } from '../../../../shared/office/cells/cellRefs.ts';
import { rowLine } from '../../../../shared/office/edit/lines/shownLines.ts';
import {
  findSummed,
  isOfRow,
  ownReferences,
  type SheetCells,
} from '../../../../shared/office/edit/rows/sheetCells.ts';
import { isSumOfCells } from '../../../../shared/office/edit/rows/sumsOfCells.ts';
import {
  findReferences,
  movedFormula,
  type Reference,
} from '../../../../shared/office/formulas/formulaSyntax.ts';
import type { SheetRows } from '../../../../shared/office/officeText.ts';

const LONGEST = 200;

/** A changed workbook. */
export interface ChangedBook {
  /** The changed sheet. */
  readonly cells: SheetCells;
  /** With those that may read it. */
  readonly sheets: readonly SheetCells[];
  /** As reading shows them. */
  readonly shown: readonly SheetRows[];
}

interface Place {
  readonly row: number;
  readonly column: number;
}

const placeOf = (cell: string): Place => {
  const [row, column] = parseCellRef(cell);
  return { row, column };
};

const shorten = (text: string) => (text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text);
/** The first and the last of many tell enough. */
const someOf = (all: readonly string[]) =>
  all.length > 3 ? [...all.slice(0, 1), '…', ...all.slice(-1)] : all;

const remark = (opening: string, found: readonly string[]) =>
  found.length > 0 ? [shorten(`${opening}: ${found.join(', ')}`)] : [];

const covers = ({ first, last }: Reference, { row, column }: Place) =>
  first.row <= row && row <= last.row && first.column <= column && column <= last.column;

/** `SUM(B2:D2)` goes on to the right, and all others downwards. */
const isAcross = ({ first, last }: Reference) =>
  first.row === last.row && first.column < last.column;

/** `SUMIF(B$2:B$9,G2,E$2:E$9)` reads the same rows wherever it is filled to. */
const isFixed = ({ first, last }: Reference) => first.isRowFixed && last.isRowFixed;

/** Formulas that read what stood beside new cells and is like them, but not these. */
function findOverlooking({ cells: own, sheets }: ChangedBook, added: readonly Place[]): string[] {
  const filled = added.filter(({ row, column }) => own.kinds(row).has(column) && !own.isTotal(row));
  const byRow = Map.groupBy(filled, ({ row }) => row);
  const leavesOut = (range: Reference) => {
    const { first, last } = range;
    const near = isAcross(range) ? [first.row] : [first.row - 1, last.row + 1];
    return near
      .flatMap((row) => byRow.get(row) ?? [])
      .some(({ row, column }) => {
        const beside = isAcross(range)
          ? { row, column: column < first.column ? column + 1 : column - 1 }
          : { row: row < first.row ? row + 1 : row - 1, column };
        const isNew = byRow.get(beside.row)?.some((one) => one.column === beside.column);
        // An amount may stand below or above a gap, where income and costs have columns of their own.
        const gap = isAcross(range) ? undefined : 'number';
        const isAlike =
          (own.kinds(beside.row).get(beside.column) ?? gap) === own.kinds(row).get(column);
        const isTotal = ownReferences(own.formula(row, column)).some((read) =>
          covers(read, beside),
        );
        return (
          covers(range, beside) && !covers(range, { row, column }) && isAlike && !isNew && !isTotal
        );
      });
  };
  return sheets.flatMap((cells) => {
    const found = Array.from(cells.formulas).flatMap(([cell, formula]) => {
      const { row, column } = placeOf(cell.getAttribute('r')!);
      const isSum = isSumOfCells(formula) && (cells !== own || !isOfRow(formula, row));
      if (!formula.includes(':') && !isSum) return [];
      // Those that fill a column read what belongs to their rows.
      const isFilled =
        cells === own && (cells.goesOn(row, column) || cells.goesOn(row + 1, column));
      const references = findReferences(formula);
      // `B2-B3` does not tell which of both a new amount is like.
      const leavesOutTerm = (read: Reference) =>
        !isFilled &&
        filled.some((one) => {
          const beside = { row: read.first.row, column: read.first.column };
          const isNear =
            one.column === beside.column &&
            (one.row === beside.row + 1 ||
              (one.row === beside.row - 1 && !own.formula(beside.row, beside.column)));
          return (
            isNear &&
            (cells !== own || one.row !== row) &&
            own.kinds(one.row).get(one.column) === 'number' &&
            !own.formula(one.row, one.column) &&
            !added.some((other) => references.some((range) => covers(range, other)))
          );
        });
      const overlooks = references.some(
        (read) =>
          (isSum &&
            !read.isRange &&
            (read.sheet ?? cells.name) === own.name &&
            leavesOutTerm(read)) ||
          (read.isRange &&
            (read.sheet ?? cells.name) === own.name &&
            (isAcross(read) || !isFilled || isFixed(read)) &&
            leavesOut(read)),
      );
      return overlooks ? [{ row, column, formula }] : [];
    });
    // Those that fill a column are named together.
    const goesOn = (row: number, column: number) =>
      cells.goesOn(row, column) &&
      [row - 1, row].every((one) =>
        found.some((each) => each.row === one && each.column === column),
      );
    return found.flatMap(({ row, column, formula }) => {
      if (goesOn(row, column)) return [];
      let last = row;
      while (goesOn(last + 1, column)) last += 1;
      const letters = columnLetters(column);
      const place = `${letters}${row}${last > row ? `:${letters}${last}` : ''}`;
      return [`${cells === own ? '' : `${cells.name}!`}${place} =${formula}`];
    });
  });
}

/** New cells that lack the formula of the row above, though what it would read is there. */
function findUnfilled(cells: SheetCells, rows: readonly number[]): string[] {
  let model = (rows[0] ?? 1) - 1;
  while (model > 1 && cells.kinds(model).size === 0) model -= 1;
  const found: Place[] = [];
  return Array.from(cells.in(model).keys()).flatMap((column) => {
    const formula = cells.formula(model, column);
    if (!isOfRow(formula, model)) return [];
    const lacking = rows.find((row) => {
      const columns = Array.from(cells.kinds(row).keys());
      if (columns.some((one) => findSummed(cells.formula(row, one), one))) return false;
      const read = ownReferences(movedFormula(formula, row - model, 0)).filter(
        ({ first, last }) => first.row === last.row,
      );
      // What is lacking too will be there, such as the net amount that the tax is worked out from.
      const places = [...columns.map((one) => ({ row, column: one })), ...found];
      const isThere =
        (/\[#This Row]/i.test(formula) && places.some((place) => place.column === column - 1)) ||
        places.some((place) => read.some((range) => covers(range, place)));
      return isThere && !columns.includes(column);
    });
    if (lacking) found.push({ row: lacking, column });
    const letters = columnLetters(column);
    return lacking ? [`${letters}${lacking} (${letters}${model} =${formula})`] : [];
  });
}

/** Formulas of other sheets that read one of `cells`, which may no longer hold what they are after. */
const findReaders = ({ cells: own, sheets }: ChangedBook, places: readonly Place[]): string[] =>
  sheets.flatMap((cells) =>
    Array.from(cells === own ? [] : cells.formulas).flatMap(([cell, formula]) => {
      const isRead = findReferences(formula).some(
        (read) =>
          !read.isRange && read.sheet === own.name && places.some((place) => covers(read, place)),
      );
      return isRead ? [`${cells.name}!${cell.getAttribute('r')} =${formula}`] : [];
    }),
  );

/** What reading shows in a cell, with its formula spelled out. */
function showCell({ cells, shown }: ChangedBook, { row, column }: Place): string {
  const sheet = shown.find(({ name }) => name === cells.name);
  const text = sheet?.rows[sheet.rowNumbers.indexOf(row)]?.[column - 1] ?? '';
  return text.replace('[=…]', `[=${cells.formula(row, column)}]`);
}

function showRows(book: ChangedBook, rows: readonly number[]): string[] {
  const lines = rows.flatMap((row) => {
    const width = Math.max(0, ...book.cells.kinds(row).keys());
    const texts = Array.from({ length: width }, (_, index) =>
      showCell(book, { row, column: index + 1 }),
    );
    return width > 0 ? [rowLine([String(row), ...texts])] : [];
  });
  return someOf(lines).map(shorten);
}

/**
 * New rows, the results of other formulas, and what belongs to new cells but does not count them.
 * `added` are those of the changed cells that were empty before, `formulas` those that held one.
 */
export function describeChange(
  book: ChangedBook,
  changed: readonly string[],
  added: readonly string[],
  formulas: readonly string[],
): string[] {
  const places = added.map(placeOf);
  const byRow = Map.groupBy(places, ({ row }) => row);
  const rows = Array.from(byRow.keys())
    .filter((row) => {
      const columns = byRow.get(row)!.map(({ column }) => column);
      return Array.from(book.cells.kinds(row).keys()).every((column) => columns.includes(column));
    })
    .toSorted((one, other) => one - other);
  const results = changed.flatMap((cell) => {
    const place = placeOf(cell);
    const text = showCell(book, place);
    if (!text.includes('[=') || rows.includes(place.row)) return [];
    return [`${cell} ${text.replace(/ ?\[=.*$/su, '') || '""'}`];
  });
  return [
    ...showRows(book, rows),
    ...remark('Results', someOf(results)),
    ...remark('Not counted in', findOverlooking(book, places)),
    ...remark('Without formula', findUnfilled(book.cells, rows)),
    ...remark('Also read by', findReaders(book, formulas.map(placeOf))),
  ];
}
