import { findCellPlace } from '../../../../shared/office/cells/cellRefs.ts';
import type { EditPage } from '../../../../shared/office/edit/editPage.ts';
import { loadOfficeDocument } from '../../../../shared/office/edit/officeDocument.ts';
import { storedFormula } from '../../../../shared/office/make/sheets/formulaText.ts';
import { NOT_CALCULATED } from '../../../../shared/office/officeText.ts';
import { readSheets } from './officeLines.ts';
import { writable } from './writable.ts';

interface CellChange {
  cell: string;
  value: string | number | null;
}

function findSheet(sheets: readonly EditPage[], name: string | undefined): EditPage {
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
      'rows and columns (leave its other cells too), booleans, headers and totals of tables, cells ' +
      'covered by a merged one, and dates that count from 1904 cannot be changed.',
  );
}

/** A spreadsheet would take 1e-7 for a text. */
const inDigits = (number: number) =>
  number.toLocaleString('en', { useGrouping: false, maximumSignificantDigits: 15 });

/** How many formulas are without a result for whoever reads the workbook here. */
async function countUncalculated(bytes: Uint8Array): Promise<number> {
  // One that cannot be read can still have been changed.
  const sheets = await readSheets(bytes).catch(() => []);
  return sheets
    .flatMap(({ rows }) => rows.flat())
    .filter((cell) => cell.startsWith(`${NOT_CALCULATED} [=`)).length;
}

export async function setCells(
  bytes: Uint8Array,
  sheetName: string | undefined,
  changes: readonly CellChange[],
) {
  const { pages } = await loadOfficeDocument(bytes, 'xlsx', new Map(), true);
  const sheet = findSheet(pages, sheetName);
  const values = new Map(writable(changes).map(({ cell, value }) => [cell, value ?? '']));
  checkCells(sheet, [...values.keys()]);

  const edits = new Map<string, string>();
  for (const [cell, value] of values) {
    const text = typeof value === 'number' ? inDigits(value) : value;
    const isFormula = text.startsWith('=');
    edits.set((sheet.prefix ?? '') + cell, isFormula ? `=${storedFormula(text, cell)}` : text);
  }
  const { zip } = await loadOfficeDocument(bytes, 'xlsx', edits, true);
  const changed = await zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
  const unknown = await countUncalculated(changed);
  const remark = unknown > 0 ? `; formulas not recalculated until Excel opens it: ${unknown}` : '';
  return {
    bytes: changed,
    detail: `${values.size === 1 ? '1 cell' : `${values.size} cells`}${remark}`,
  };
}
