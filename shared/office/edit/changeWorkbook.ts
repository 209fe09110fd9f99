/**
 * Changes a workbook as an agent asks for it:
 * 1. Rows are put into a list or taken out, and all that names cells follows (`rows/insertAndRemove.ts`).
 * 2. Values are written as a person would type them. Tables grow, and results that are wrong now go
 *    (`officeDocument.ts`).
 * 3. The answer shows what stands there now, and names formulas that don't count it
 *    (`rows/changeRemarks.ts`).
 */
import { columnLetters, findCellPlace, parseCellRef } from '../cells/cellRefs.ts';
import { storedFormula } from '../make/sheets/formulaText.ts';
import { type OfficePackage, withOwnBudget } from '../officePackage.ts';
import { NOT_CALCULATED, readSheetRows } from '../officeText.ts';
import type { EditPage } from './editPage.ts';
import { editSheets, type OtherChanges } from './officeDocument.ts';
import type { ChangedCell } from './rows/alsoReadBy.ts';
import { DATE_OR_AMOUNT, describeChange } from './rows/changeRemarks.ts';
import { insertRows, removeRows } from './rows/insertAndRemove.ts';
import type { RowBlock } from './rows/rowNumbers.ts';
import { SheetCells } from './sheetCells.ts';
import { readWorkbook } from './rows/workbook.ts';

type Value = string | number | boolean | null;

export interface CellChange {
  readonly cell: string;
  readonly value: Value;
}

export type WorkbookChange =
  | { readonly cells: readonly CellChange[] }
  /** New rows of a list come right below one of its rows. */
  | { readonly below: number; readonly rows: readonly (readonly Value[])[] }
  /** Rows are named like "5-7, 12". */
  | { readonly removed: string };

interface Answer {
  readonly detail: string;
  readonly remarks: readonly string[];
}

const LONGEST_NAME = 500;

/** Hidden and protected ones are not among `sheets`. */
function findSheet(sheets: readonly EditPage[], name: string | undefined): EditPage {
  const only = sheets.length === 1 ? sheets[0] : undefined;
  const found = name === undefined ? only : sheets.find((sheet) => sheet.name === name);
  if (found) return found;
  const names = sheets.map((sheet) => JSON.stringify(sheet.name)).join(', ');
  throw new Error(
    `${names ? `Set sheet to one of ${names}` : 'No sheet can be changed'}. Hidden and protected ` +
      'sheets can only be changed once the user has shown or unprotected them in Excel.',
  );
}

/** Answers what a person would type into the cell. A spreadsheet would take 1e-7 for a text. */
function textOf(value: Value, cell: string): string {
  if (typeof value === 'boolean') return String(value).toUpperCase();
  if (typeof value === 'number') {
    return value.toLocaleString('en', { useGrouping: false, maximumSignificantDigits: 15 });
  }
  return value?.startsWith('=') ? `=${storedFormula(value, cell)}` : (value ?? '');
}

function checkCells({ fields, prefix }: EditPage, cells: readonly string[]): void {
  const unknown = cells.find((cell) => !findCellPlace(cell));
  if (unknown !== undefined) throw new Error(`${unknown} is not one cell, such as B2.`);
  const locked = new Set(fields.filter((field) => field.locked).map(({ id }) => id));
  const refused = cells.filter((cell) => locked.has(prefix + cell));
  if (refused.length === 0) return;
  throw new Error(
    `Leave out ${refused.join(', ')}. Array formulas, headers and totals of tables, cells covered ` +
      'by a merged one, and dates that count from 1904 cannot be changed.',
  );
}

/** Blocks come from the top and leave rows between them. */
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

const readSheets = (file: OfficePackage, withFormulas = true) =>
  readSheetRows(withOwnBudget(file), { characters: Infinity, withFormulas });

async function nameRows(file: OfficePackage, sheet: string, blocks: readonly RowBlock[]) {
  const found = (await readSheets(file, false)).find(({ name }) => name === sheet);
  const rows = found?.rows.filter((_, index) => {
    const row = found.rowNumbers[index]!;
    return blocks.some(({ first, last }) => first <= row && row <= last);
  });
  const lines = (rows ?? []).map((row) => row.filter(Boolean).join(' | ')).filter(Boolean);
  return lines.join('; ').slice(0, LONGEST_NAME) || 'empty rows';
}

/**
 * How many cells change. Of few that were all filled, what gives way to what: the agent may have
 * named them by places that they no longer have.
 */
function nameChanged(cells: readonly ChangedCell[]): string {
  const replaced = cells.flatMap(({ row, column, text, old }) =>
    old ? `${columnLetters(column)}${row} ${old.slice(0, 50)} → ${text.slice(0, 50) || '""'}` : [],
  );
  const told = cells.length <= 3 && replaced.length === cells.length && replaced.join(', ');
  return told || `${cells.length} cell${cells.length === 1 ? '' : 's'}`;
}

/** Writes the texts into their cells. Where rows were removed, the answer begins with these. */
async function write(
  file: OfficePackage,
  sheet: EditPage,
  texts: ReadonlyMap<string, string>,
  changes?: OtherChanges,
  removed?: string,
): Promise<Answer> {
  const { name, prefix = '', fields } = sheet;
  const path = prefix.slice(0, -1);
  const before = new SheetCells(name, file.parts!.get(path)!, []);
  const values = new Map(fields.map(({ id, value }) => [id, value]));
  const places = Array.from(texts, ([cell, text]) => {
    const [row, column] = parseCellRef(cell);
    const formula = before.formula(row, column);
    const kind = before.kinds(row).get(column);
    const old = formula ? `=${formula}` : kind && values.get(prefix + cell);
    return { row, column, text, old, wasNumber: kind === 'number' && !formula };
  });
  const done = removed ?? nameChanged(places);
  const added = places.filter(({ row, column, text }) => text && !before.kinds(row).has(column));
  const edits = new Map(Array.from(texts, ([cell, text]) => [prefix + cell, text]));
  await editSheets(file, edits, true, changes);
  // A workbook that cannot be read can still have been changed.
  const shown = await readSheets(file).catch(() => []);
  const unknown = shown
    .flatMap(({ rows }) => rows.flat())
    .filter((cell) => cell.startsWith(`${NOT_CALCULATED} [=`)).length;
  const detail =
    unknown > 0 ? `${done}; formulas not recalculated until Excel opens it: ${unknown}` : done;
  const isPlain = places.every(
    ({ text, old }) => !text.startsWith('=') && !old?.startsWith('=') && !DATE_OR_AMOUNT.test(text),
  );
  if (added.length === 0 && isPlain) return { detail, remarks: [] };
  // What cannot be read besides keeps no change from being written.
  const remarks = await readWorkbook(file)
    .then((book) => describeChange(book, path, shown, { all: places, added }))
    .catch(() => []);
  return { detail, remarks };
}

/** Fails with a text for the agent, and has then changed nothing that is written. */
export async function changeWorkbook(
  opened: OfficePackage,
  sheetName: string | undefined,
  change: WorkbookChange,
): Promise<Answer> {
  // Several steps change its parts before these are written.
  const file = { ...opened, parts: new Map() };
  const sheet = findSheet(await editSheets(file, new Map(), true), sheetName);
  if ('cells' in change) {
    const texts = new Map(change.cells.map(({ cell, value }) => [cell, textOf(value, cell)]));
    checkCells(sheet, [...texts.keys()]);
    return write(file, sheet, texts);
  }
  const book = await readWorkbook(file);
  const path = sheet.prefix!.slice(0, -1);
  if ('removed' in change) {
    const blocks = readBlocks(change.removed);
    const done = `removed: ${await nameRows(file, sheet.name, blocks)}`;
    return write(file, sheet, new Map(), await removeRows(book, path, blocks), done);
  }
  const { below, rows } = change;
  const given = rows.flatMap((values, down) =>
    values.flatMap((value, index) => {
      const [row, column] = [below + down + 1, index + 1];
      const text = textOf(value, columnLetters(column) + row);
      return text ? { row, column, text } : [];
    }),
  );
  const { changes, texts } = await insertRows(book, path, { below, count: rows.length, given });
  return write(file, sheet, texts, changes);
}
