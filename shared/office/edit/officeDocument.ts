/** Changes texts and cells inside an Office file. No document is ever built anew. */
import type { Document, Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { countsFrom1904 } from '../cells/cellDates.ts';
import {
  findMainPart,
  type OfficePackage,
  readPartRelationships,
  readWordPart,
  readXmlPart,
  SLIDE_PATH,
  withOwnBudget,
} from '../officePackage.ts';
import { readNamedTables } from '../formulas/tableNames.ts';
import { readSlideLooks } from '../slideLists.ts';
import { readWord } from '../word/wordReading.ts';
import { relationshipId, xmlAttributeByLocalName, xmlElements, xmlText } from '../xmlParts.ts';
import { dropFormulaOrder } from './formulaOrder.ts';
import { CellStyles } from './cellStyles.ts';
import {
  NO_CONTENT,
  NOTHING_TO_EDIT,
  openEditablePackage,
  readRequiredPart,
} from './editablePackage.ts';
import type { EditPage, Edits, OfficeKind } from './editPage.ts';
import { isProtected } from './lockedCells.ts';
import { readParagraphs } from './paragraphs.ts';
import { buildSheetModel, type WorkbookTables } from './sheetModel.ts';
import { askForCalculation, dropStaleResults } from './staleResults.ts';
import { growTables } from './tableGrowth.ts';
import { writeXmlPart } from './xmlWriting.ts';

const PRESENTATION = 'ppt/presentation.xml';
const WORKBOOK = 'xl/workbook.xml';
const STYLES = 'xl/styles.xml';
const SHEET_PATH = /^xl\/worksheets\/[\w.-]+\.xml$/;

const isEdited = (path: string, edits: Edits) =>
  Array.from(edits.keys()).some((id) => id.startsWith(`${path}#`));

function writeIfEdited({ zip }: OfficePackage, path: string, document: Document, edits: Edits) {
  if (isEdited(path, edits)) writeXmlPart(zip, path, document);
}

function isGuarded(settings: Document): boolean {
  const isEnforced = (protection: Element) =>
    !/^(?:false|0|off)$/.test(xmlAttributeByLocalName(protection, 'enforcement'));
  return (
    xmlElements(settings, 'documentProtection').some(isEnforced) ||
    xmlElements(settings, 'trackRevisions').length > 0
  );
}

export async function refuseGuarded(file: OfficePackage, body: string): Promise<void> {
  const targets = await readPartRelationships(file, body);
  const settings = await readWordPart(file, targets, 'settings');
  if (settings && isGuarded(settings)) throw new Error('请在 Word 中编辑受保护或开启修订的文档。');
}

async function editWord(file: OfficePackage, edits: Edits): Promise<EditPage[]> {
  const word = await readWord(file);
  if (!word) throw new Error(NO_CONTENT);
  const { document, path } = word;
  await refuseGuarded(file, path);
  const lookOf = (paragraph: Element) => word.lookOf(paragraph);
  const body = { document, path, name: 'Word 正文', isPresentation: false, lookOf };
  const page = readParagraphs(body, edits);
  writeIfEdited(file, path, document, edits);
  return [page];
}

/** The parts that `entries` of the part at `listPath` lead to, each once, with its entry. */
async function findListedParts(
  file: OfficePackage,
  listPath: string,
  entries: readonly Element[],
  allowed: RegExp,
): Promise<Map<string, Element>> {
  if (entries.length === 0) return new Map();
  const targets = await readPartRelationships(file, listPath);
  return new Map(
    entries
      .map((entry) => [targets.get(relationshipId(entry)) ?? '', entry] as const)
      .filter(([path]) => allowed.test(path)),
  );
}

async function editSlides(file: OfficePackage, edits: Edits): Promise<EditPage[]> {
  const main = await findMainPart(file, PRESENTATION);
  const entries = xmlElements(await readRequiredPart(file, main), 'sldId');
  const pages: EditPage[] = [];
  for (const [path] of await findListedParts(file, main, entries, SLIDE_PATH)) {
    const slide = await readRequiredPart(file, path);
    const name = `第 ${pages.length + 1} 页`;
    const looks = readSlideLooks(slide);
    const lookOf = (paragraph: Element) => looks.get(paragraph) ?? {};
    const content = { document: slide, path, name, isPresentation: true, lookOf };
    pages.push(readParagraphs(content, edits));
    writeIfEdited(file, path, slide, edits);
  }
  return pages;
}

async function readWorkbookTables(
  file: OfficePackage,
  book: Document,
  takesFormulas: boolean,
): Promise<WorkbookTables> {
  const strings = await readXmlPart(file, 'xl/sharedStrings.xml');
  // Old workbooks hold more styles than cells, so these have a budget of their own.
  const styles = await readXmlPart(withOwnBudget(file), STYLES);
  return {
    strings: strings ? xmlElements(strings, 'si').map(xmlText) : [],
    styles: new CellStyles(styles),
    startsIn1904: countsFrom1904(book),
    takesFormulas,
  };
}

async function readTables(
  file: OfficePackage,
  path: string,
  sheet: Document,
): Promise<Map<Document, string>> {
  const parts = await findListedParts(file, path, xmlElements(sheet, 'tablePart'), /./);
  const tables = new Map<Document, string>();
  for (const [tablePath] of parts) tables.set(await readRequiredPart(file, tablePath), tablePath);
  return tables;
}

/** What has changed in a workbook besides the edits. */
export interface OtherChanges {
  /** These parts are still to be written. */
  readonly parts: ReadonlyMap<string, Document>;
  /** What reads these cells has to be worked out anew. They are named as `dropStaleResults` takes them. */
  readonly cells: readonly string[];
}

/** Answers the cells of a workbook as they were, and makes the edits in it. */
export async function editSheets(
  file: OfficePackage,
  edits: Edits,
  takesFormulas = false,
  others?: OtherChanges,
): Promise<EditPage[]> {
  const main = await findMainPart(file, WORKBOOK);
  const book = await readRequiredPart(file, main);
  const shared = await readWorkbookTables(file, book, takesFormulas);
  const entries = xmlElements(book, 'sheet');
  const parts = await findListedParts(file, main, entries, SHEET_PATH);
  const sheets = new Map<string, Document>();
  const pages: EditPage[] = [];
  for (const [path, entry] of parts) {
    if ((entry.getAttribute('state') || 'visible') !== 'visible') continue;
    const document = await readRequiredPart(file, path);
    sheets.set(path, document);
    if (isProtected(document)) continue;
    const name = entry.getAttribute('name') ?? '';
    const tables = await readTables(file, path, document);
    const own = [...tables.keys()];
    pages.push(buildSheetModel({ document, path, name, tables: own }, shared, edits));
    if (!isEdited(path, edits)) continue;
    for (const grown of growTables(document, name, own, (cell) => edits.has(`${path}#${cell}`))) {
      writeXmlPart(file.zip, tables.get(grown)!, grown);
    }
  }
  if (edits.size === 0 && !others) return pages;

  const extras = withOwnBudget(file);
  if (shared.styles.changed) writeXmlPart(file.zip, STYLES, shared.styles.changed);
  const replacesFormula = pages.some(({ fields }) =>
    fields.some(({ id, value, isText }) => !isText && value.startsWith('=') && edits.has(id)),
  );
  if (replacesFormula || others) await dropFormulaOrder(extras, main);
  for (const path of parts.keys()) {
    if (sheets.has(path)) continue;
    // Nobody edits a hidden sheet, so one that cannot be read keeps no edit from being stored.
    const hidden = await readXmlPart(extras, path).catch(() => null);
    if (hidden) sheets.set(path, hidden);
  }
  const nameOf = (path: string) => parts.get(path)?.getAttribute('name') ?? '';
  const named = Array.from(sheets, ([path, document]) => {
    return [path, { document, name: nameOf(path) }] as const;
  });
  const tables = await readNamedTables(
    extras,
    Array.from(parts.keys(), (path) => [path, nameOf(path)]),
  );
  const edited = [...edits.keys(), ...(others?.cells ?? [])];
  const changed = dropStaleResults(book, new Map(named), shared.strings, tables, edited);
  askForCalculation(book);
  const written = new Map(others?.parts).set(main, book);
  for (const path of changed) written.set(path, sheets.get(path)!);
  for (const [path, document] of written) writeXmlPart(file.zip, path, document);
  return pages;
}

const editors = { docx: editWord, pptx: editSlides, xlsx: editSheets };

/**
 * The pages as they were read, and the package with the edits in it. Fails with a text for the user.
 * `takesFormulas` is what `WorkbookTables` says of it.
 */
export async function loadOfficeDocument(
  bytes: Uint8Array,
  kind: OfficeKind,
  edits: Edits = new Map(),
  takesFormulas = false,
): Promise<{ pages: EditPage[]; zip: JSZip }> {
  const file = await openEditablePackage(bytes);
  const pages = await editors[kind](file, edits, takesFormulas);
  if (!pages.some((page) => page.grid || page.fields.length > 0)) throw new Error(NOTHING_TO_EDIT);
  return { pages, zip: file.zip };
}

/** The whole file with the edits. Each part without one unpacks to the same bytes as before. */
export async function encodeOfficeDocument(
  bytes: Uint8Array,
  kind: OfficeKind,
  edits: Edits,
): Promise<Uint8Array> {
  const { zip } = await loadOfficeDocument(bytes, kind, edits);
  return zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
}
