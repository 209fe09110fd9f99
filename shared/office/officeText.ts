import type { Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { findDateStyles, showDate } from './cellDates.ts';
import {
  officeTextBudget,
  openOfficeFile,
  readZipXmlPart,
  relationshipTargets,
  xmlElements,
  xmlParagraphs,
  xmlText,
} from './xmlParts.ts';

const MOST_SHEETS = 30;
const LONGEST_WORKBOOK_TEXT = 96_000;
const TOO_LONG = '提取文本过长，请拆分后再导入。';

type Budget = { bytes: number };

/** The paragraphs of a DOCX file, or the visible sheets of an XLSX file as rows with tabs. */
export async function extractOfficeText(bytes: Uint8Array, isWord: boolean): Promise<string> {
  const zip = await openOfficeFile(bytes);
  const budget = { bytes: officeTextBudget };
  return isWord ? readWord(zip, budget) : readWorkbook(zip, budget);
}

async function readWord(zip: JSZip, budget: Budget): Promise<string> {
  const document = await readZipXmlPart(zip.file('word/document.xml'), budget);
  if (!document) throw new Error('无法读取 Word 正文。');
  return xmlParagraphs(document).map(xmlText).join('\n');
}

async function readWorkbook(zip: JSZip, budget: Budget): Promise<string> {
  const stringTable = await readZipXmlPart(zip.file('xl/sharedStrings.xml'), budget);
  const workbook = await readZipXmlPart(zip.file('xl/workbook.xml'), budget);
  const relationships = await readZipXmlPart(zip.file('xl/_rels/workbook.xml.rels'), budget);
  if (!workbook || !relationships) throw new Error('无法读取 Excel 工作簿。');
  const sheets = xmlElements(workbook, 'sheet');
  if (sheets.length > MOST_SHEETS) throw new Error('工作表数量超过 30 张，请拆分后再导入。');

  const targets = relationshipTargets(relationships);
  const startsIn1904 = /^(?:1|true)$/.test(
    xmlElements(workbook, 'workbookPr')[0]?.getAttribute('date1904') ?? '',
  );
  const cells = new CellReader(
    stringTable ? xmlElements(stringTable, 'si').map(xmlText) : [],
    await readDateStyles(zip),
    startsIn1904,
  );
  const texts: string[] = [];
  for (const sheet of sheets) {
    const path = visibleSheetPath(sheet, targets);
    const content = path && (await readZipXmlPart(zip.file(`xl/${path}`), budget));
    if (!content) continue;
    const text = xmlElements(content, 'row')
      .map((row) => cells.readRow(row))
      .join('\n');
    if (text.trim()) texts.push(`工作表：${sheet.getAttribute('name') ?? ''}\n${text}`);
  }
  return texts.join('\n\n');
}

/** Old workbooks hold more styles than text: they have a budget of their own and are not needed. */
async function readDateStyles(zip: JSZip): Promise<ReadonlySet<string>> {
  const budget = { bytes: officeTextBudget };
  const styles = await readZipXmlPart(zip.file('xl/styles.xml'), budget).catch(() => null);
  return styles ? findDateStyles(styles) : new Set();
}

/** Nothing for a hidden sheet, and for what is no table of cells, such as a sheet of charts. */
function visibleSheetPath(sheet: Element, targets: Map<string, string>): string | undefined {
  if ((sheet.getAttribute('state') || 'visible') !== 'visible') return undefined;
  const id = Array.from(sheet.attributes).find(({ localName }) => localName === 'id')?.value;
  const path = targets.get(id ?? '')?.replace(/^\/?xl\//, '');
  return path && /^worksheets\/[\w.-]+\.xml$/.test(path) ? path : undefined;
}

/** Reads cells until they are too long together. */
class CellReader {
  readonly #strings: readonly string[];
  readonly #dateStyles: ReadonlySet<string>;
  readonly #startsIn1904: boolean;
  #length = 0;

  constructor(strings: readonly string[], dateStyles: ReadonlySet<string>, startsIn1904: boolean) {
    this.#strings = strings;
    this.#dateStyles = dateStyles;
    this.#startsIn1904 = startsIn1904;
  }

  readRow(row: Element): string {
    let column = 0;
    let line = '';
    for (const cell of xmlElements(row, 'c')) {
      const next = columnOf(cell) ?? column + 1;
      const tabs = Math.max(0, next - Math.max(1, column));
      const value = this.#readValue(cell);
      this.#length += tabs + value.length + 1;
      if (this.#length > LONGEST_WORKBOOK_TEXT) throw new Error(TOO_LONG);
      line += '\t'.repeat(tabs) + value;
      column = next;
    }
    return line;
  }

  #readValue(cell: Element): string {
    const type = cell.getAttribute('t');
    if (type === 'inlineStr') return xmlText(cell);
    const value = xmlElements(cell, 'v')[0]?.textContent ?? '';
    if (type === 's') return (value && this.#strings[Number(value)]) ?? '';
    const isDate = (!type || type === 'n') && this.#dateStyles.has(cell.getAttribute('s') ?? '');
    return isDate ? showDate(value, this.#startsIn1904) : value;
  }
}

/** From 1, as the cell's address tells it: A1 stands in column 1, AA5 in column 27. */
function columnOf(cell: Element): number | undefined {
  const letters = /^([A-Z]{1,3})[1-9]\d*$/.exec(cell.getAttribute('r') ?? '')?.[1];
  if (!letters) return undefined;
  return letters.split('').reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
}
