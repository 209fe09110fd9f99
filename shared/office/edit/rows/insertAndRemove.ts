/**
 * Puts rows into a sheet or takes some out, and moves what lies below, wherever the workbook names it.
 * Whoever finds something wrong afterwards finds its rule here:
 * - a row is refused: mostly `refusals.ts`
 * - a total misses a new row, or a formula reads wrong cells: `whatFormulasRead.ts`; a sum that names
 *   each cell, `sumsOfCells.ts`; all totals of a list, `listOfNewRows.ts`, which says if they count it
 * - a new row lacks a formula or has a wrong one: `formulasOfNewRows.ts`; in a column that is filled with
 *   one formula, `filledColumns.ts`
 * - a cell elsewhere that shows the last balance shows another one: `lastBalance.ts`
 * - merged cells end too early or too late: `mergedCells.ts`; around a row within them, `rowNumbers.ts`
 * - a name, chart, rule, filter or link is wrong: `namesChartsRules.ts`; a picture or note, `anchors.ts`
 * - a remark of the answer is untrue: `changeRemarks.ts`, `notCountedIn.ts`, `alsoReadBy.ts`
 */
import { columnLetters, LAST_COLUMN } from '../../cells/cellRefs.ts';
import { childElements } from '../../xmlParts.ts';
import type { OtherChanges } from '../officeDocument.ts';
import { moveShapes } from './anchors.ts';
import { moveCellFormulas } from './existingFormulas.ts';
import { writeArrays, continueFormulas } from './formulasOfNewRows.ts';
import { findHeirs } from './lastBalance.ts';
import { findGroupColumns, keepMerged, mergeNewRows } from './mergedCells.ts';
import { movePlaces } from './namesChartsRules.ts';
import { findListPlace, type ListPlace, type NewRows } from './listOfNewRows.ts';
import { checkGap, checkRemoval, checkTables, checkTotals } from './refusals.ts';
import { insertion, removal, type RowBlock, type RowChange } from './rowNumbers.ts';
import { findRunningColumns, isCalendar, type RunningColumn } from './filledColumns.ts';
import type { SheetCells } from '../sheetCells.ts';
import { moveRows } from './rowElements.ts';
import { readCells, type Workbook } from './workbook.ts';

/** Formulas that read new rows, or rows beside those that went, have other results now. */
const findRowsRead = ({ isInsertion, blocks, after }: RowChange) =>
  blocks.map(({ first, last }) => {
    const [top, bottom] = isInsertion ? [first, last] : [after(first) - 1 || 1, after(first)];
    return `A${top}:${columnLetters(LAST_COLUMN)}${bottom}`;
  });

async function applyChange(
  { file, parts, sheets: names, owners }: Workbook,
  path: string,
  sheets: ReadonlyMap<string, SheetCells>,
  change: RowChange,
  running: readonly RunningColumn[],
  place?: ListPlace,
): Promise<OtherChanges> {
  const changed = new Map([[path, parts.get(path)!]]);
  const read = findRowsRead(change).map((rows) => `${path}#${rows}`);
  const losers: string[] = [];
  for (const [sheet, cells] of sheets) {
    const formulas = moveCellFormulas(cells, change, running, place);
    losers.push(
      ...formulas.losers.map((cell) => (sheet === path ? cell : `${cells.name}!${cell}`)),
    );
    if (formulas.isChanged) changed.set(sheet, parts.get(sheet)!);
    if (sheet === path) moveRows(cells, change, place);
    for (const cell of formulas.stale) {
      for (const result of childElements(cell, 'v')) cell.removeChild(result);
      cell.removeAttribute('t');
      read.push(`${sheet}#${cell.getAttribute('r')}`);
    }
  }
  for (const [name, part] of parts) {
    const sheet = names.get(owners.get(name) ?? '');
    if (movePlaces(part, sheet, change, losers)) changed.set(name, part);
  }
  if (losers.length > 0) {
    throw new Error(
      `Nothing was removed: ${losers.slice(0, 20).join(', ')} would lose what it reads. Change or ` +
        'clear it first, or only empty the rows.',
    );
  }
  for (const [name, owner] of owners) {
    const shapes = owner === path && name.endsWith('.vml') ? file.zip.file(name) : null;
    if (!shapes) continue;
    const vml = await shapes.async('string');
    file.zip.file(name, moveShapes(vml, change), { createFolders: false });
  }
  return { parts: changed, cells: read };
}

/** `texts` are still to be written, by cell: what is given, and the formulas of the list. */
export async function insertRows(
  book: Workbook,
  path: string,
  rows: NewRows,
): Promise<{ changes: OtherChanges; texts: ReadonlyMap<string, string> }> {
  const sheet = book.parts.get(path)!;
  const sheets = readCells(book, path);
  const cells = sheets.get(path)!;
  const place = findListPlace(cells, rows);
  const grows = place.isCounted ? place.side : undefined;
  const { columns } = place;
  const change = { ...insertion(cells.name, rows.below, rows.count), grows, columns };
  checkTables(book, path, change);
  checkTotals(cells, rows);
  checkGap(cells, rows);
  const grouped = findGroupColumns(sheet, change);
  const given = new Set(rows.given.map(({ column }) => column));
  const running = findRunningColumns(cells, change, place.goesOn ? columns : []).filter(
    (one) => !grouped.has(one.column) && (!given.has(one.column) || !isCalendar(book, cells, one)),
  );
  const filled = continueFormulas(cells, rows, place, change, running);
  const heirs = findHeirs([...sheets.values()], cells, running);
  const changes = await applyChange(book, path, sheets, { ...change, heirs }, running, place);
  const texts = writeArrays(sheet, place, filled);
  for (const { row, column, text } of rows.given) texts.set(columnLetters(column) + row, text);
  mergeNewRows(sheet, rows, place, texts);
  return { changes, texts };
}

export async function removeRows(
  book: Workbook,
  path: string,
  blocks: readonly RowBlock[],
): Promise<OtherChanges> {
  const sheet = book.parts.get(path)!;
  const change = removal(book.sheets.get(path)!, blocks);
  checkTables(book, path, change);
  const sheets = readCells(book, path);
  const cells = sheets.get(path)!;
  checkRemoval(sheet, cells, change);
  const grouped = findGroupColumns(sheet, change);
  const merged = keepMerged(sheet, cells, change);
  const columns = new Set([...cells.rows.keys()].flatMap((row) => [...cells.in(row).keys()]));
  const running = findRunningColumns(cells, change, columns).filter(
    (one) => (one.isChain || !grouped.has(one.column)) && !isCalendar(book, cells, one),
  );
  const heirs = new Map([...findHeirs([...sheets.values()], cells, running), ...merged]);
  return applyChange(book, path, sheets, { ...change, heirs }, running);
}
