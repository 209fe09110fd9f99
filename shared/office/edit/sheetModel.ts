import type { Document, Element } from '@xmldom/xmldom';
import { showDate } from '../cells/cellDates.ts';
import { columnLetters, LAST_COLUMN, LAST_ROW, parseCellRef } from '../cells/cellRefs.ts';
import { shownTime } from '../cells/formatPlaces.ts';
import { cellText, childElements, xmlElements, xmlText } from '../xmlParts.ts';
import { dateInCell } from '../cells/typedDates.ts';
import { numberTyped } from '../cells/amounts.ts';
import { type CellStyles, styleOf } from './cellStyles.ts';
import {
  findCellAbove,
  findCellBelow,
  findOrCreateCell,
  isUntouched,
  listColumns,
  listNextCells,
  writeCell,
} from './cellWriting.ts';
import type { EditField, EditPage, Edits } from './editPage.ts';
import { spellOutFormulas } from './sharedFormulas.ts';
import { findLockedCells } from './lockedCells.ts';
import { SheetCells } from './sheetCells.ts';
import { takeLook } from './newCellLooks.ts';
import { formatResults } from './resultFormats.ts';

const LONGEST_CELL_TEXT = 32_767;

/** What the cells of all sheets refer to. */
export interface WorkbookTables {
  readonly strings: readonly string[];
  readonly styles: CellStyles;
  readonly startsIn1904: boolean;
  /** Edits may then replace formulas: "=" begins a new one, "'" what is to stay a text. */
  readonly takesFormulas: boolean;
}

export interface Sheet {
  readonly document: Document;
  readonly path: string;
  readonly name: string;
  /** The parts of the tables that lie on it. */
  readonly tables: readonly Document[];
}

type ReadCell = Pick<EditField, 'value' | 'isText' | 'result'> & { locked: boolean };

function isDate(cell: Element, { styles, startsIn1904 }: WorkbookTables): boolean {
  const style = styleOf(cell);
  return styles.showsDate(style) || (!startsIn1904 && !!shownTime(styles.formatOf(style)));
}

function readCell(cell: Element, workbook: WorkbookTables): ReadCell {
  const type = cell.getAttribute('t') || 'n';
  const stored = childElements(cell, 'v')[0]?.textContent ?? '';
  const [formula] = childElements(cell, 'f');
  if (formula) {
    const isPlain = /^(?:|normal|shared)$/.test(formula.getAttribute('t') ?? '');
    const locked = !(workbook.takesFormulas && isPlain);
    const isEmpty = type === 'str' && !stored;
    const isNumber = type === 'n' && !isDate(cell, workbook);
    const result = isEmpty ? 'nothing' : isNumber ? 'number' : 'text';
    return { value: `=${formula.textContent || stored}`, locked, result };
  }
  if (type === 'inlineStr') return { value: xmlText(cell), locked: false, isText: true };
  // What web pages export often holds its texts like the results of formulas.
  if (type === 'str') return { value: cellText(stored), locked: false, isText: true };
  if (type === 's') {
    const value = (stored && workbook.strings[Number(stored)]) ?? '';
    return { value, locked: false, isText: true };
  }
  if (type === 'n' && stored && isDate(cell, workbook)) {
    const { styles, startsIn1904 } = workbook;
    const value = showDate(stored, startsIn1904, styles.formatOf(styleOf(cell)));
    return { value, locked: startsIn1904 };
  }
  if (type === 'b' && workbook.takesFormulas) {
    return { value: stored === '1' ? 'TRUE' : 'FALSE', locked: false };
  }
  return { value: cellText(stored), locked: type !== 'n' };
}

/** A date or a time takes the format of the cell above where its own shows none. */
function findDate(cell: Element, text: string, { styles }: WorkbookTables): string | undefined {
  const own = dateInCell(text, styles.marksOf(styleOf(cell)));
  if (own !== undefined) return String(own);
  const above = findCellAbove(cell);
  const style = above && styleOf(above);
  const date = style && dateInCell(text, styles.marksOf(style));
  if (!style || date === undefined) return undefined;
  cell.setAttribute('s', styles.withFormat(styles.formatIdOf(style), styleOf(cell)));
  return String(date);
}

const DIGITS = /^\d+$/;

/** Whether digits belong to a column of article numbers and the like, which are stored as texts. */
function isAmongCodes(cell: Element, workbook: WorkbookTables): boolean {
  const [above = [], below = []] = [findCellAbove, findCellBelow].map((findNext) =>
    listNextCells(cell, findNext).map((one) => readCell(one, workbook)),
  );
  const nearest = [...above.slice(0, 2), ...below.slice(0, 2)];
  const digits = nearest.filter(({ value }) => DIGITS.test(value));
  // Below numbers, such texts were pasted. Above article numbers stands a heading.
  const start = above.find(({ value, isText }) => !isText || !DIGITS.test(value));
  const isBelowNumber = !start?.isText && Boolean(Number(start?.value));
  return digits.length > 1 && digits.every(({ isText }) => isText) && !isBelowNumber;
}

function writeText(cell: Element, text: string, workbook: WorkbookTables): void {
  if (workbook.takesFormulas && text.startsWith('=')) return writeCell(cell, 'f', text.slice(1));
  if (workbook.takesFormulas && text.startsWith("'")) return writeCell(cell, 'is', text.slice(1));
  const marks = workbook.styles.marksOf(styleOf(cell));
  if (workbook.takesFormulas && marks !== '@' && /^(?:TRUE|FALSE)$/.test(text)) {
    writeCell(cell, 'v', text === 'TRUE' ? '1' : '0');
    return cell.setAttribute('t', 'b');
  }
  const takesDates = marks !== '@' && !workbook.startsIn1904;
  const number =
    numberTyped(text, marks) ?? (takesDates ? findDate(cell, text, workbook) : undefined);
  writeCell(cell, number === undefined ? 'is' : 'v', number ?? text);
}

/** Some programs leave out the numbers of rows and cells that follow one another. */
function listCells(sheetData: Element): Element[] {
  let number = 0;
  return childElements(sheetData, 'row').flatMap((row) => {
    number = Number(row.getAttribute('r') ?? number + 1);
    row.setAttribute('r', String(number));
    const cells = childElements(row, 'c');
    for (const [index, cell] of cells.entries()) {
      if (cell.hasAttribute('r')) continue;
      const left = cells[index - 1]?.getAttribute('r');
      cell.setAttribute('r', columnLetters(left ? parseCellRef(left)[1] + 1 : 1) + number);
    }
    return cells;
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
    const marks = workbook.styles.marksOf(styleOf(cell));
    return {
      id: prefix + reference,
      ...content,
      locked: locked || lockedCells.has(reference),
      ...(marks && { marks }),
    };
  });
  for (const reference of notStored)
    fields.push({ id: prefix + reference, value: '', locked: true });

  const own = Array.from(edits)
    .filter(([id]) => id.startsWith(prefix))
    .map(([id, text]) => [id.slice(prefix.length), text] as const);
  /** New formulas, and whether their cells were untouched. */
  const written = new Map<Element, boolean>();
  let last: Element | undefined;
  // From the top, since a cell may take the format of the one above.
  for (const [reference, text] of own.sort(byRow)) {
    const refusal = new Error(`无法保存单元格 ${reference}`);
    if (lockedCells.has(reference) || !fitsSheet(reference, text)) throw refusal;
    const [cell, isNew] = findOrCreateCell(sheetData, reference, last);
    last = cell;
    if (readCell(cell, workbook).locked) {
      throw childElements(cell, 'f').length > 0 ? new Error('公式单元格只读。') : refusal;
    }
    const isBlank = isUntouched(cell);
    const isCode =
      workbook.takesFormulas &&
      DIGITS.test(text) &&
      !cell.hasChildNodes() &&
      isAmongCodes(cell, workbook);
    const content = isCode ? `'${text}` : text;
    // Who edits by hand changes the cells typed into, and no others.
    if (isBlank && text) takeLook(cell, content, workbook.styles, workbook.takesFormulas);
    if (childElements(cell, 'f')[0]?.hasAttribute('si')) spellOutFormulas(document);
    writeText(cell, content, workbook);
    if (childElements(cell, 'f').length > 0) written.set(cell, isBlank);
    reach(reference);
    if (isNew) dimension?.setAttribute('ref', `A1:${columnLetters(lastColumn)}${lastRow}`);
  }

  if (written.size > 0) {
    const cells = new SheetCells(name, document, workbook.strings);
    // Their results may show as something else in their cells.
    const unsure = Array.from(written).flatMap(([cell, isBlank]) => {
      const isPlain = workbook.styles.showsAnyNumber(styleOf(cell));
      const goesOn = cells.goesOn(...parseCellRef(cell.getAttribute('r') ?? ''));
      return isPlain || (isBlank && !goesOn) ? cell : [];
    });
    if (unsure.length > 0) formatResults(sheetData, new Set(unsure), workbook.styles);
  }

  const rows = Math.min(LAST_ROW, Math.max(30, lastRow + 5));
  const cols = Math.min(LAST_COLUMN, Math.max(8, lastColumn + 2));
  const columns = listColumns(sheetData).map((range) => ({
    min: Number(range.getAttribute('min')),
    max: Number(range.getAttribute('max')),
    marks: workbook.styles.marksOf(range.getAttribute('style') ?? '0'),
  }));
  return { name, fields, grid: { rows, cols }, columns, prefix };
}

const byRow = ([one]: readonly [string, string], [other]: readonly [string, string]) =>
  parseCellRef(one)[0] - parseCellRef(other)[0];

function fitsSheet(reference: string, text: string): boolean {
  const [row, column] = parseCellRef(reference);
  return text.length <= LONGEST_CELL_TEXT && row <= LAST_ROW && column <= LAST_COLUMN;
}
