import type { Document, Element } from '@xmldom/xmldom';
import { format, getFormatFromId } from 'numfmt';
import {
  countsFrom1904,
  findDateStyles,
  readCellFormats,
  showDate,
  withoutSignLanguage,
} from './cells/cellDates.ts';
import { findCellPlace } from './cells/cellRefs.ts';
import { shownTime } from './cells/formatPlaces.ts';
import { Calculation } from './formulas/calculation.ts';
import { CellError, toText } from './formulas/formulaValues.ts';
import { findStoredValue, readDefinedNames, readStoredSheet } from './formulas/storedSheet.ts';
import { readNamedTables } from './formulas/tableNames.ts';
import {
  findMainPart,
  type OfficePackage,
  openTextPackage,
  readPartRelationships,
  readXmlPart,
  withOwnBudget,
} from './officePackage.ts';
import { readSheetComments } from './sheetComments.ts';
import {
  cellText,
  childElements,
  markedText,
  officeTextBudget,
  relationshipId,
  xmlElements,
  xmlParagraphs,
  xmlText,
} from './xmlParts.ts';
import { readWord } from './word/wordReading.ts';
import { spellStruck, STRUCK } from './struckText.ts';

const MOST_SHEETS = 30;
const GENERAL = 'General';
/** Stands where a formula has no result and none can be found. */
export const NOT_CALCULATED = '未计算';
const TOO_LONG = '提取文本过长，请拆分后再导入。';

export interface SheetReading {
  readonly xmlBytes: number;
  readonly characters: number;
  /** A formula then stands in brackets behind its result. */
  readonly withFormulas: boolean;
  /** Numbers are rounded as on the screen, and `STRUCK` stands round what is struck out. */
  readonly asShown: boolean;
}

const usualReading: SheetReading = {
  xmlBytes: officeTextBudget,
  characters: 96_000,
  withFormulas: false,
  asShown: false,
};

export interface SheetRows {
  readonly name: string;
  /** A row ends with its last cell; a gap before that is an empty text. */
  readonly rows: readonly (readonly string[])[];
  /** The numbers of `rows` on the sheet: empty rows are mostly not stored. */
  readonly rowNumbers: readonly number[];
  readonly comments: readonly string[];
}

/** The paragraphs of a DOCX file, or the visible sheets of an XLSX file as rows with tabs. */
export async function extractOfficeText(bytes: Uint8Array, isWord: boolean): Promise<string> {
  if (isWord) return extractWordText(bytes);
  const sheets = await extractSheetRows(bytes);
  return sheets
    .map(({ name, rows, comments }) =>
      [`工作表：${name}`, ...rows.map((row) => row.join('\t')), ...comments].join('\n'),
    )
    .join('\n\n');
}

export async function extractWordText(
  bytes: Uint8Array,
  xmlBytes = officeTextBudget,
): Promise<string> {
  const word = await readWord(await openTextPackage(bytes, xmlBytes));
  if (!word) throw new Error('无法读取 Word 正文。');
  const lines = xmlParagraphs(word.document).map((paragraph) => word.lineOf(paragraph));
  return spellStruck([...lines, ...word.notesIn(word.document), ...word.pageEdges].join('\n'));
}

/** The visible sheets of an XLSX file that hold anything. */
export async function extractSheetRows(
  bytes: Uint8Array,
  changes: Partial<SheetReading> = {},
): Promise<SheetRows[]> {
  const reading = { ...usualReading, ...changes };
  return readSheetRows(await openTextPackage(bytes, reading.xmlBytes), reading);
}

export async function readSheetRows(
  file: OfficePackage,
  changes: Partial<SheetReading>,
): Promise<SheetRows[]> {
  const reading = { ...usualReading, ...changes };
  const main = await findMainPart(file, 'xl/workbook.xml');
  const workbook = await readXmlPart(file, main);
  if (!workbook) throw new Error('无法读取 Excel 工作簿。');
  const stringTable = await readXmlPart(file, 'xl/sharedStrings.xml');
  const sheets = xmlElements(workbook, 'sheet');
  if (sheets.length > MOST_SHEETS) throw new Error('工作表数量超过 30 张，请拆分后再导入。');

  const targets = await readPartRelationships(file, main);
  const strings = stringTable ? xmlElements(stringTable, 'si').map(xmlText) : [];
  const hasStruck = stringTable && xmlElements(stringTable, 'strike').length > 0;
  const shown = hasStruck
    ? xmlElements(stringTable, 'si').map((text) => markedText(text))
    : strings;
  const cells = new CellReader(shown, await readStyles(file), countsFrom1904(workbook), reading);
  const extras = withOwnBudget(file);
  const found: SheetRows[] = [];
  const contents = new Map<Element, Document>();
  for (const sheet of sheets) {
    const path = isVisible(sheet) && sheetPath(sheet, targets);
    const content = path && (await readXmlPart(file, path));
    if (content) contents.set(sheet, content);
  }
  dropUnworkedResults(workbook, [...contents.values()]);
  if (Array.from(contents.values()).some(lacksResults)) {
    for (const sheet of sheets) {
      const path = !isVisible(sheet) && sheetPath(sheet, targets);
      const hidden = path && (await readXmlPart(file, path).catch(() => null));
      if (hidden) contents.set(sheet, hidden);
    }
    dropUnworkedResults(workbook, [...contents.values()]);
    const named = sheets.map((sheet) => {
      return [sheetPath(sheet, targets) ?? '', sheet.getAttribute('name') ?? ''] as const;
    });
    const tables = await readNamedTables(extras, named);
    const stored = new Map(
      Array.from(contents, ([sheet, content]) => {
        const name = sheet.getAttribute('name') ?? '';
        return [name, readStoredSheet(content, strings, tables)] as const;
      }),
    );
    for (const { formulas } of stored.values()) {
      for (const { elements } of formulas) for (const cell of elements) cells.results.add(cell);
    }
    // One that begins in 1904 counts its days from another one.
    if (!countsFrom1904(workbook)) {
      cells.calculation = new Calculation(stored, readDefinedNames(workbook));
    }
  }
  for (const [sheet, content] of contents) {
    if (!isVisible(sheet)) continue;
    const name = sheet.getAttribute('name') ?? '';
    const stored = xmlElements(content, 'row');
    const rows = stored.map((row) => cells.readRow(row, name));
    const rowNumbers = stored.map((row, index) => Number(row.getAttribute('r')) || index + 1);
    const hasText = rows.some((row) => row.some((cell) => cell.trim()));
    const path = sheetPath(sheet, targets)!;
    if (hasText) {
      const comments = await readSheetComments(extras, path);
      found.push({ name, rows, rowNumbers, comments });
    }
  }
  return found;
}

interface CellStyles {
  readonly dates: ReadonlySet<string>;
  readonly struckOut: ReadonlySet<string>;
  /** The number format of each style. */
  readonly formats: ReadonlyMap<string, string>;
}

/** Old workbooks hold more styles than text: they have a budget of their own and are not needed. */
async function readStyles(file: OfficePackage): Promise<CellStyles> {
  const styles = await readXmlPart(withOwnBudget(file), 'xl/styles.xml').catch(() => null);
  if (!styles) return { dates: new Set(), struckOut: new Set(), formats: new Map() };
  const formats = readCellFormats(styles, (id, code) =>
    withoutSignLanguage(code ?? getFormatFromId(Number(id)) ?? GENERAL),
  );
  return { dates: findDateStyles(styles), struckOut: findStruckStyles(styles), formats };
}

function findStruckStyles(styles: Document): Set<string> {
  const fonts = xmlElements(styles, 'fonts').flatMap((list) => childElements(list, 'font'));
  const struck = fonts.map((font) =>
    childElements(font, 'strike').some(
      (own) => !/^(?:0|false)$/.test(own.getAttribute('val') ?? ''),
    ),
  );
  const cells = xmlElements(styles, 'cellXfs').flatMap((list) => childElements(list, 'xf'));
  const found = cells.flatMap((style, index) =>
    struck[Number(style.getAttribute('fontId'))] ? [String(index)] : [],
  );
  return new Set(found);
}

const isVisible = (sheet: Element) => (sheet.getAttribute('state') || 'visible') === 'visible';

/** Nothing for what is no table of cells, such as a sheet of charts. */
function sheetPath(sheet: Element, targets: ReadonlyMap<string, string>): string | undefined {
  const path = targets.get(relationshipId(sheet));
  return path && /^xl\/worksheets\/[\w.-]+\.xml$/.test(path) ? path : undefined;
}

/** Some programs write 0 or nothing as each result, and leave the work to whoever opens the workbook. */
function dropUnworkedResults(workbook: Document, contents: readonly Document[]): void {
  const [settings] = xmlElements(workbook, 'calcPr');
  if (!/^(?:1|true)$/.test(settings?.getAttribute('fullCalcOnLoad') ?? '')) return;
  const results = contents
    .flatMap((content) => xmlElements(content, 'f'))
    .flatMap(({ parentNode }) => findStoredValue(parentNode as Element) ?? []);
  if (results.some(({ textContent }) => textContent && textContent !== '0')) return;
  for (const result of results) result.parentNode!.removeChild(result);
}

/** An edit here takes away the results that it has changed, and some programs store none. */
const lacksResults = (content: Document) =>
  xmlElements(content, 'f').some(({ parentNode }) => !findStoredValue(parentNode as Element));

/** A sum such as 0.1 + 0.2 is stored with all its digits; spreadsheets show the first fifteen. */
function withoutNoise(value: string): string {
  const isLong = value.length > 16 && /^-?\d+\.\d+(?:E[-+]?\d+)?$/i.test(value);
  return isLong ? String(Number(Number(value).toPrecision(15))) : value;
}

/** Nothing without a format that says more than the number itself. */
function showNumber(value: string, pattern = GENERAL): string | undefined {
  if (value === '' || !Number.isFinite(Number(value)) || /^(?:general|@)$/i.test(pattern)) {
    return undefined;
  }
  try {
    return format(pattern, Number(value)).trim();
  } catch {
    return undefined;
  }
}

/** Reads cells until they are too long together. */
class CellReader {
  readonly #strings: readonly string[];
  readonly #styles: CellStyles;
  readonly #startsIn1904: boolean;
  readonly #reading: SheetReading;
  #length = 0;
  /** The cells that formulas fill, as far as a stored result is missing anywhere. */
  readonly results = new Set<Element>();
  /** Works out the formulas without a stored result. */
  calculation: Calculation | undefined;

  constructor(
    strings: readonly string[],
    styles: CellStyles,
    startsIn1904: boolean,
    reading: SheetReading,
  ) {
    this.#reading = reading;
    this.#strings = strings;
    this.#styles = styles;
    this.#startsIn1904 = startsIn1904;
  }

  readRow(row: Element, sheet: string): string[] {
    const values: string[] = [];
    for (const cell of xmlElements(row, 'c')) {
      const column = findCellPlace(cell.getAttribute('r') ?? '')?.[1] ?? values.length + 1;
      const value = this.#markStruck(cell, this.#readValue(cell, sheet)) + this.#readFormula(cell);
      this.#length += Math.max(0, column - Math.max(1, values.length)) + value.length + 1;
      if (this.#length > this.#reading.characters) throw new Error(TOO_LONG);
      while (values.length < column) values.push('');
      values[column - 1] += value;
    }
    return values;
  }

  #markStruck(cell: Element, value: string): string {
    const isStruck = value.trim() && this.#styles.struckOut.has(cell.getAttribute('s') ?? '0');
    const marked = isStruck ? STRUCK + value.replaceAll(STRUCK, '') + STRUCK : value;
    return this.#reading.asShown ? marked : spellStruck(marked);
  }

  #readFormula(cell: Element): string {
    const [formula] = this.#reading.withFormulas ? xmlElements(cell, 'f') : [];
    // A formula that was filled down or across is spelled out only in its first cell.
    return formula ? ` [=${formula.textContent || '…'}]` : '';
  }

  #readValue(cell: Element, sheet: string): string {
    const type = cell.getAttribute('t');
    if (type === 'inlineStr') return markedText(cell);
    const stored = findStoredValue(cell);
    if (!stored && this.results.has(cell)) return this.#workOut(cell, sheet);
    const value = stored?.textContent ?? '';
    if (type === 's') return (value && this.#strings[Number(value)]) ?? '';
    if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
    return type && type !== 'n' ? cellText(value) : this.#showInFormat(value, cell);
  }

  #showInFormat(value: string, cell: Element): string {
    const style = cell.getAttribute('s') ?? '0';
    const pattern = this.#styles.formats.get(style);
    const { asShown } = this.#reading;
    if (this.#styles.dates.has(style) || (!asShown && pattern && shownTime(pattern))) {
      return showDate(value, this.#startsIn1904, pattern);
    }
    return showNumber(value, asShown ? pattern : undefined) ?? withoutNoise(value);
  }

  #workOut(cell: Element, sheet: string): string {
    const [row, column] = findCellPlace(cell.getAttribute('r') ?? '') ?? [];
    const result = row && column && this.calculation?.resultAt({ sheet, row, column });
    if (result === undefined) return NOT_CALCULATED;
    if (result instanceof CellError) return result.code;
    const text = toText(result);
    return typeof result === 'number' ? this.#showInFormat(text, cell) : text;
  }
}
