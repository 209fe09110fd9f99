import type { Document, Element } from '@xmldom/xmldom';
import { showDate } from '../cellDates.ts';
import { columnLetters, LAST_COLUMN, LAST_ROW, parseCellRef } from '../cellRefs.ts';
import { cellText, childElements, xmlElements, xmlText } from '../xmlParts.ts';
import { findOrCreateCell, writeCell } from './cellWriting.ts';
import type { EditField, EditPage, Edits } from './editPage.ts';
import { findLockedCells } from './lockedCells.ts';

const LONGEST_CELL_TEXT = 32_767;
const EDITABLE_TYPES = new Set(['s', 'inlineStr', 'n', 'str']);

/** What the cells of all sheets refer to. */
export interface WorkbookTables {
  readonly strings: readonly string[];
  readonly dateStyles: ReadonlySet<string>;
  /** By cell style: what `numberTyped` accepts besides digits. */
  readonly typedMarks: ReadonlyMap<string, string>;
  readonly startsIn1904: boolean;
}

export interface Sheet {
  readonly document: Document;
  readonly path: string;
  readonly name: string;
  /** The parts of the tables that lie on it. */
  readonly tables: readonly Document[];
}

type ReadCell = Pick<EditField, 'value' | 'isText'> & { locked: boolean };

const marksOf = (cell: Element, { typedMarks }: WorkbookTables) =>
  typedMarks.get(cell.getAttribute('s') ?? '0') ?? '';

function readCell(cell: Element, workbook: WorkbookTables): ReadCell {
  const type = cell.getAttribute('t') || 'n';
  const stored = childElements(cell, 'v')[0]?.textContent ?? '';
  const [formula] = childElements(cell, 'f');
  if (formula) return { value: `=${formula.textContent || stored}`, locked: true };
  if (type === 'inlineStr') return { value: xmlText(cell), locked: false, isText: true };
  if (type === 's') {
    const value = (stored && workbook.strings[Number(stored)]) ?? '';
    return { value, locked: false, isText: true };
  }
  if (type === 'n' && stored && workbook.dateStyles.has(cell.getAttribute('s') ?? '0')) {
    return { value: showDate(stored, workbook.startsIn1904), locked: true };
  }
  return { value: cellText(stored), locked: !EDITABLE_TYPES.has(type) };
}

function listCells(sheetData: Element): Element[] {
  return childElements(sheetData, 'row').flatMap((row) => {
    if (!Number(row.getAttribute('r'))) throw new Error('工作表行号缺失。');
    return childElements(row, 'c');
  });
}

/** The cells of a sheet as they were read. The edits are made in its document. */
export function buildSheetModel(sheet: Sheet, workbook: WorkbookTables, edits: Edits): EditPage {
  const { document, name } = sheet;
  const prefix = `${sheet.path}#`;
  const [sheetData] = xmlElements(document, 'sheetData');
  if (!sheetData) throw new Error('表格内容不完整。');

  let [lastRow, lastColumn] = [1, 1];
  const reach = (reference: string) => {
    const [row, column] = parseCellRef(reference);
    lastRow = Math.max(lastRow, row);
    lastColumn = Math.max(lastColumn, column);
  };
  const [dimension] = childElements(sheetData.parentNode!, 'dimension');
  if (dimension) reach(dimension.getAttribute('ref')?.split(':').at(-1) ?? '');

  const lockedCells = findLockedCells(document, sheet.tables);
  const notStored = new Set(lockedCells);
  const fields = listCells(sheetData).map((cell): EditField => {
    const reference = cell.getAttribute('r') ?? '';
    reach(reference);
    const { locked, ...content } = readCell(cell, workbook);
    notStored.delete(reference);
    const marks = marksOf(cell, workbook);
    return {
      id: prefix + reference,
      ...content,
      locked: locked || lockedCells.has(reference),
      ...(marks && { marks }),
    };
  });
  for (const reference of notStored)
    fields.push({ id: prefix + reference, value: '', locked: true });

  for (const [id, text] of edits) {
    if (!id.startsWith(prefix)) continue;
    const reference = id.slice(prefix.length);
    const refusal = new Error(`无法保存单元格 ${reference}`);
    if (lockedCells.has(reference) || !fitsSheet(reference, text)) throw refusal;
    const [cell, isNew] = findOrCreateCell(sheetData, reference);
    if (childElements(cell, 'f').length > 0) throw new Error('公式单元格只读。');
    if (readCell(cell, workbook).locked) throw refusal;
    writeCell(cell, text, marksOf(cell, workbook));
    reach(reference);
    if (isNew) dimension?.setAttribute('ref', `A1:${columnLetters(lastColumn)}${lastRow}`);
  }

  const rows = Math.min(LAST_ROW, Math.max(30, lastRow + 5));
  const cols = Math.min(LAST_COLUMN, Math.max(8, lastColumn + 2));
  return { name, fields, grid: { rows, cols }, prefix };
}

function fitsSheet(reference: string, text: string): boolean {
  const [row, column] = parseCellRef(reference);
  return text.length <= LONGEST_CELL_TEXT && row <= LAST_ROW && column <= LAST_COLUMN;
}
