import {
  columnLetters,
  findCellPlace,
  parseCellRef,
} from '../../../../shared/office/cells/cellRefs.ts';
import { openEditablePackage } from '../../../../shared/office/edit/editablePackage.ts';
import type { EditPage } from '../../../../shared/office/edit/editPage.ts';
import { loadSheets, type OtherChanges } from '../../../../shared/office/edit/officeDocument.ts';
import {
  insertRows as putRowsIn,
  removeRows as takeRowsOut,
} from '../../../../shared/office/edit/rows/changeRows.ts';
import type { RowBlock } from '../../../../shared/office/edit/rows/rowChange.ts';
import {
  findOpenSheets,
  readCells,
  readWorkbook,
  type Workbook,
} from '../../../../shared/office/edit/rows/workbook.ts';
import { storedFormula } from '../../../../shared/office/make/sheets/formulaText.ts';
import { type OfficePackage, withOwnBudget } from '../../../../shared/office/officePackage.ts';
import {
  NOT_CALCULATED,
  readSheetRows,
  type SheetRows,
} from '../../../../shared/office/officeText.ts';
import { describeChange } from './changedCells.ts';
import { writable } from './writable.ts';

interface CellChange {
  cell: string;
  value: string | number | boolean | null;
}

function findSheet<Sheet extends { name: string }>(
  sheets: readonly Sheet[],
  name: string | undefined,
): Sheet {
  const only = sheets.length === 1 ? sheets[0] : undefined;
  const found = name === undefined ? only : sheets.find((sheet) => sheet.name === name);
  if (found) return found;
  const names = sheets.map((sheet) => JSON.stringify(sheet.name)).join(', ');
  throw new Error(`Set sheet to one of ${names}. Hidden and protected sheets cannot be changed.`);
}

function checkCells({ fields, prefix }: EditPage, cells: readonly string[]): void {
  const unknown = cells.find((cell) => !findCellPlace(cell));
  if (unknown !== undefined) throw new Error(`${unknown} is not one cell, such as B2.`);
  const locked = new Set(fields.filter((field) => field.locked).map(({ id }) => id));
  const refused = cells.filter((cell) => locked.has(prefix + cell));
  if (refused.length === 0) return;
  throw new Error(
    `Leave out ${refused.join(', ')}. Array formulas, the first of a formula that fills several ` +
      'rows and columns (leave its other cells too), headers and totals of tables, cells ' +
      'covered by a merged one, and dates that count from 1904 cannot be changed.',
  );
}

/** A spreadsheet would take 1e-7 for a text. */
const inDigits = (number: number) =>
  number.toLocaleString('en', { useGrouping: false, maximumSignificantDigits: 15 });

const asTyped = (value: string | boolean | null) =>
  typeof value === 'boolean' ? String(value).toUpperCase() : (value ?? '');

const readOpenSheets = (file: OfficePackage, withFormulas = true) =>
  readSheetRows(withOwnBudget(file), { characters: Infinity, withFormulas });

/** How many formulas are without a result for whoever reads the workbook here. */
const countUncalculated = (sheets: readonly SheetRows[]): number =>
  sheets
    .flatMap(({ rows }) => rows.flat())
    .filter((cell) => cell.startsWith(`${NOT_CALCULATED} [=`)).length;

/** What stands in each cell, as a person would type it. */
const textsOf = (changes: readonly CellChange[]): Map<string, string> =>
  new Map(
    writable(changes).map(({ cell, value }) => {
      const text = typeof value === 'number' ? inDigits(value) : asTyped(value);
      return [cell, text.startsWith('=') ? `=${storedFormula(text, cell)}` : text];
    }),
  );

/** Several steps change its parts before these are written. */
const openWorkbook = async (bytes: Uint8Array): Promise<OfficePackage> => ({
  ...(await openEditablePackage(bytes)),
  parts: new Map(),
});

/** Puts the texts into their cells, of which some were `empty`. `done` is for the model. */
async function finish(
  file: OfficePackage,
  path: string,
  texts: ReadonlyMap<string, string>,
  done: string,
  empty: readonly string[],
  others?: OtherChanges,
  formulas: readonly string[] = [],
) {
  const edits = new Map(Array.from(texts, ([cell, text]) => [`${path}#${cell}`, text]));
  await loadSheets(file, edits, true, others);
  const bytes = await file.zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
  const sheets = readCells(await readWorkbook(file), path);
  // One that cannot be read can still have been changed.
  const shown = await readOpenSheets(file).catch(() => []);
  const book = { cells: sheets.get(path)!, sheets: [...sheets.values()], shown };
  const unknown = countUncalculated(shown);
  const remark = unknown > 0 ? `; formulas not recalculated until Excel opens it: ${unknown}` : '';
  return {
    bytes,
    detail: done + remark,
    remarks: describeChange(book, [...texts.keys()], empty, formulas),
  };
}

const cellCount = (count: number) => (count === 1 ? '1 cell' : `${count} cells`);

export async function setCells(
  bytes: Uint8Array,
  sheetName: string | undefined,
  changes: readonly CellChange[],
) {
  const file = await openWorkbook(bytes);
  const sheet = findSheet(await loadSheets(file, new Map(), true), sheetName);
  const texts = textsOf(changes);
  const cells = [...texts.keys()];
  checkCells(sheet, cells);
  const { prefix = '', fields } = sheet;
  const known = new Map(fields.map(({ id, value }) => [id, value]));
  const empty = cells.filter((cell) => !known.get(prefix + cell));
  const formulas = cells.filter((cell) => known.get(prefix + cell)?.startsWith('='));
  return finish(
    file,
    prefix.slice(0, -1),
    texts,
    cellCount(texts.size),
    empty,
    undefined,
    formulas,
  );
}

/** Rows of a list, right below one of its rows. */
export async function insertRows(
  bytes: Uint8Array,
  sheetName: string | undefined,
  below: number,
  rows: readonly (readonly CellChange['value'][])[],
) {
  const book = await readWorkbook(await openWorkbook(bytes));
  const { path } = findSheet(findOpenSheets(book), sheetName);
  const given = textsOf(
    rows.flatMap((values, down) =>
      values.flatMap((value, right) => {
        const cell = `${columnLetters(right + 1)}${below + down + 1}`;
        return value === null || value === '' ? [] : [{ cell, value }];
      }),
    ),
  );
  const newCells = Array.from(given, ([cell, text]) => {
    const [row, column] = parseCellRef(cell);
    return { row, column, text };
  });
  const place = { below, count: rows.length, given: newCells };
  const { changes, texts } = await putRowsIn(book, path, place);
  return finish(book.file, path, texts, cellCount(texts.size), [...texts.keys()], changes);
}

/** Such as "5-7, 12". Names what went. */
export async function removeRows(bytes: Uint8Array, sheetName: string | undefined, rows: string) {
  const book = await readWorkbook(await openWorkbook(bytes));
  const { path, name } = findSheet(findOpenSheets(book), sheetName);
  const blocks = readBlocks(rows);
  const removed = await nameRows(book, name, blocks);
  const changes = await takeRowsOut(book, path, blocks);
  return finish(book.file, path, new Map(), `removed: ${removed}`, [], changes);
}

const LONGEST_NAME = 500;

/** What stands in rows, as reading shows it. */
async function nameRows({ file }: Workbook, sheet: string, blocks: readonly RowBlock[]) {
  const found = (await readOpenSheets(file, false)).find(({ name }) => name === sheet);
  const rows = found?.rows.filter((_, index) => {
    const row = found.rowNumbers[index]!;
    return blocks.some(({ first, last }) => first <= row && row <= last);
  });
  const lines = (rows ?? []).map((row) => row.filter(Boolean).join(' | ')).filter(Boolean);
  return lines.join('; ').slice(0, LONGEST_NAME) || 'empty rows';
}

/** From the top, with rows between them. */
function readBlocks(rows: string): RowBlock[] {
  const named = rows.split(',').map((block) => block.split(/[-:]/).map(Number));
  const sorted = named
    .map(([one = 0, other = one]) => ({ first: Math.min(one, other), last: Math.max(one, other) }))
    .toSorted((one, other) => one.first - other.first);
  const blocks: { first: number; last: number }[] = [];
  for (const block of sorted) {
    const before = blocks.at(-1);
    if (before && block.first <= before.last + 1) before.last = Math.max(before.last, block.last);
    else blocks.push(block);
  }
  return blocks;
}
