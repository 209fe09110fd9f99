/*
 * Describes a PPTX, DOCX or XLSX file as an object that can be read in pages. `readReferenceFile`
 * opens the package, reads the main part and the theme, and lets the reader for the kind turn a
 * range of slides, paragraph groups or sheets into `pages`. Parts are read through `withinLimits`,
 * which draws on one byte budget in the shared `file` object, so they have to be read one after
 * another.
 */
import type { Document, Element } from '@xmldom/xmldom';
import { cutText } from '../../../shared/cutText.ts';
import {
  type OfficePackage,
  readPartRelationships,
  readXmlPart,
} from '../../../shared/office/officePackage.ts';
import {
  readZipXmlText,
  relationshipId,
  xmlAttributeByLocalName,
  xmlElements,
  xmlParagraphs,
  xmlText,
} from '../../../shared/office/xmlParts.ts';
import {
  officeMainParts,
  openReferenceArchive,
  referenceFileLimit,
  referenceTexts,
} from './referenceArchive.ts';
import { XmlTable } from './xmlTable.ts';

const DOCUMENT_BYTES = 28 * 1024 * 1024;
const PART_BYTES = 12 * 1024 * 1024;
const MOST_PAGES = 10;
const GROUP_SIZE = 12;
const MOST_CELLS = 100;
const HEX_COLOUR = /^[\da-f]{6}$/i;

export interface ReferenceOptions {
  readonly offset?: number | undefined;
  readonly limit?: number | undefined;
  readonly entry?: string | undefined;
}

interface PageRange {
  readonly offset: number;
  readonly end: number;
}

interface ReferencePages {
  readonly total: number;
  readonly pages: readonly object[];
  /** Fields that only this kind of file has. */
  readonly more?: object;
}

/** Lets `read` unpack what is left for the document, but no more than one part may have. */
async function withinLimits<T>(
  file: OfficePackage,
  read: (file: OfficePackage) => Promise<T>,
): Promise<T> {
  // With 28 MiB left a part may take 12; if its reader leaves 10 of them, 2 are taken off the
  // budget of the document. The reader counts down a separate `xml` object, so the shared one
  // changes only after a read has succeeded.
  const allowed = Math.min(file.xml.bytes, PART_BYTES);
  const xml = { bytes: allowed };
  const found = await read({ ...file, xml });
  file.xml.bytes -= allowed - xml.bytes;
  return found;
}

const readPart = (file: OfficePackage, path: string): Promise<Document | null> =>
  withinLimits(file, (limited) => readXmlPart(limited, path));
const readSource = (file: OfficePackage, path: string): Promise<string | null> =>
  withinLimits(file, ({ zip, xml, texts }) => readZipXmlText(zip.file(path), xml, texts));

const valueOf = (element: Element | undefined, name = 'val') =>
  xmlAttributeByLocalName(element, name);
const distinct = (values: readonly string[], most: number) => [...new Set(values)].slice(0, most);
const textsOf = (paragraphs: readonly Element[]) =>
  paragraphs.map(xmlText).filter((text) => text.trim() !== '');

function readOfficeTheme(theme: Document | null): object {
  if (!theme) return {};
  const [scheme] = xmlElements(theme, 'clrScheme');
  const colours = ['dk1', 'lt1', 'accent1', 'accent2', 'accent3'].map((name) => {
    const [place] = scheme ? xmlElements(scheme, name) : [];
    const [own] = place ? xmlElements(place, 'srgbClr') : [];
    const [system] = place ? xmlElements(place, 'sysClr') : [];
    // A theme gives a colour as RGB or as a system colour with its last value in `lastClr`; what
    // is not six hex digits is left out of the palette below.
    return [name, own ? valueOf(own) : valueOf(system, 'lastClr')] as const;
  });
  const fontIn = (name: string) => {
    const [font] = xmlElements(theme, name);
    const typeface = font && valueOf(xmlElements(font, 'latin')[0], 'typeface');
    return typeface || undefined;
  };
  return {
    palette: Object.fromEntries(
      colours
        .filter(([, colour]) => HEX_COLOUR.test(colour))
        .map(([name, colour]) => [name, colour.toUpperCase()]),
    ),
    heading_font: fontIn('majorFont'),
    body_font: fontIn('minorFont'),
  };
}

function readWord(main: Document, { offset, end }: PageRange): ReferencePages {
  // Blank paragraphs are dropped before the groups are formed, so they shift no offset and fill no
  // group.
  const paragraphs = xmlParagraphs(main)
    .map((element) => ({ element, text: xmlText(element) }))
    .filter(({ text }) => text.trim() !== '');
  // The range counts groups: offset 1 and end 3 show the paragraphs 12 to 35, counted from 0, as
  // two groups.
  const shown = paragraphs.slice(offset * GROUP_SIZE, end * GROUP_SIZE).map(({ element, text }) => {
    const [style] = xmlElements(element, 'pStyle');
    return { style: style && valueOf(style), text: cutText(text, 400) };
  });
  const pages = Array.from({ length: Math.ceil(shown.length / GROUP_SIZE) }, (_, index) => ({
    paragraphs: shown.slice(index * GROUP_SIZE, (index + 1) * GROUP_SIZE),
  }));
  return {
    total: Math.ceil(paragraphs.length / GROUP_SIZE),
    pages,
    more: {
      tables: xmlElements(main, 'tbl').length,
      images: xmlElements(main, 'drawing').length,
      unit: `每组最多 ${GROUP_SIZE} 个段落`,
    },
  };
}

/** Finds where some entries of the main part lead. */
async function findListedParts(
  file: OfficePackage,
  mainPart: string,
  folder: string,
  entries: readonly Element[],
): Promise<string[]> {
  const targets = await withinLimits(file, (limited) => readPartRelationships(limited, mainPart));
  return entries.map((entry) => {
    const path = targets.get(relationshipId(entry));
    // An entry without a target, or with one outside the folder, ends the whole reading; callers
    // rely on one path for each entry, in the same order.
    if (!path?.startsWith(folder)) throw new Error('参考文件缺少页面关系。');
    return path;
  });
}

function present<T>(part: T | null): T {
  if (part === null) throw new Error('参考文件缺少页面内容。');
  return part;
}

function describeSlide(slide: Document, number: number, aspectRatio: number | undefined) {
  const count = (name: string) => xmlElements(slide, name).length;
  const [background] = xmlElements(slide, 'bg');
  // Finds only a colour written as RGB; a background without one leaves the field undefined.
  const [backgroundColour] = background ? xmlElements(background, 'srgbClr') : [];
  const fonts = xmlElements(slide, 'latin').map((font) => valueOf(font, 'typeface'));
  return {
    slide: number,
    text: textsOf(xmlParagraphs(slide))
      .slice(0, 20)
      .map((text) => cutText(text, 160)),
    appearance: {
      colors: distinct(
        xmlElements(slide, 'srgbClr').map((colour) => valueOf(colour)),
        8,
      ),
      // A name with a plus stands for a font of the theme.
      fonts: distinct(
        fonts.filter((font) => font && !font.startsWith('+')),
        5,
      ),
      background: backgroundColour && valueOf(backgroundColour),
      aspect_ratio: aspectRatio,
    },
    images: count('pic'),
    charts: count('chart'),
    tables: count('tbl'),
    shapes: count('sp'),
  };
}

async function readSlides(
  file: OfficePackage,
  main: Document,
  { offset, end }: PageRange,
): Promise<ReferencePages> {
  const entries = xmlElements(main, 'sldId');
  const [size] = xmlElements(main, 'sldSz');
  const [width, height] = [Number(valueOf(size, 'cx')), Number(valueOf(size, 'cy'))];
  // A size of 12192000 by 6858000 gives 1.78. Without a size the comparisons fail and there is no
  // ratio.
  const aspectRatio = width > 0 && height > 0 ? Number((width / height).toFixed(2)) : undefined;
  // Only slides of the range are looked up, so a broken relation of another slide does not matter.
  const shown = entries.slice(offset, end);
  const paths = await findListedParts(file, officeMainParts.pptx, 'ppt/slides/', shown);
  const pages: object[] = [];
  // One at a time, since reads side by side would each see the same budget as left.
  for (const [index, path] of paths.entries()) {
    const slide = present(await readPart(file, path));
    pages.push(describeSlide(slide, offset + index + 1, aspectRatio));
  }
  return { total: entries.length, pages };
}

/** Reads the first cells that hold anything. */
function readCells(sheet: XmlTable): Element[] {
  const found: string[] = [];
  // Works on the source text of the cells and parses just those that are kept, so a large sheet is
  // not turned into a document whole.
  for (const source of sheet.sources()) {
    // A value, a formula or an inline text makes a cell count, with or without a namespace prefix;
    // a cell that has only a style is passed over.
    if (/<(?:[\w.-]+:)?(?:v|f|is)[\s/>]/.test(source)) found.push(source);
    if (found.length === MOST_CELLS) break;
  }
  return found.length > 0 ? sheet.parse(found, referenceTexts.unreadable) : [];
}

function describeCell(cell: Element, textAt: (index: number) => string | undefined) {
  const stored = xmlElements(cell, 'v')[0]?.textContent ?? undefined;
  const type = valueOf(cell, 't');
  // The type decides where the text is: inline in the cell, among the shared strings, or in `v`
  // itself. With type `s`, a stored 3 means the fourth shared string.
  const value =
    type === 'inlineStr' ? xmlText(cell) : type === 's' ? textAt(Number(stored)) : stored;
  const formula = xmlElements(cell, 'f')[0]?.textContent;
  return {
    address: valueOf(cell, 'r'),
    value: value === undefined ? undefined : cutText(value, 120),
    ...(formula && { formula: cutText(formula, 200) }),
  };
}

async function readSheets(
  file: OfficePackage,
  main: Document,
  { offset, end }: PageRange,
): Promise<ReferencePages> {
  // Hidden sheets are taken out before anything is counted, so offset, total and names all refer
  // to the visible ones.
  const entries = xmlElements(main, 'sheet').filter(
    (sheet) => !/^(?:hidden|veryHidden)$/.test(valueOf(sheet, 'state')),
  );
  const names = entries.map((sheet) => valueOf(sheet, 'name'));
  // A missing part of shared strings is no error, unlike a missing sheet.
  const strings = new XmlTable((await readSource(file, 'xl/sharedStrings.xml')) ?? '', 'si');
  const texts = [...strings.sources()];
  // Parses a shared string only when a cell asks for it; an index outside the list, or NaN from a
  // cell without a value, gives nothing.
  const textAt = (index: number) => {
    const source = texts[index];
    if (source === undefined) return undefined;
    return strings.parse([source], referenceTexts.unreadable).map(xmlText).join('');
  };
  const paths = await findListedParts(
    file,
    officeMainParts.xlsx,
    'xl/worksheets/',
    entries.slice(offset, end),
  );
  const pages: object[] = [];
  for (const [index, path] of paths.entries()) {
    const cells = readCells(new XmlTable(present(await readSource(file, path)), 'c'));
    // `names` covers all visible sheets but `paths` only the range, hence the offset.
    pages.push({
      sheet: names[offset + index],
      cells: cells.map((cell) => describeCell(cell, textAt)),
    });
  }
  return { total: entries.length, pages, more: { sheets: names } };
}

/** Structure, colours and texts of a document that a new one is to resemble. */
export async function readReferenceFile(
  bytes: Uint8Array,
  fileName: string,
  { offset = 0, limit = 5, entry }: ReferenceOptions,
): Promise<object> {
  if (bytes.length === 0 || bytes.length > referenceFileLimit) {
    throw new Error('参考文件为空或超过读取上限。');
  }
  const { zip, kind, name } = await openReferenceArchive(bytes, fileName, entry);
  const file = { zip, xml: { bytes: DOCUMENT_BYTES }, texts: referenceTexts };
  const main = await readPart(file, officeMainParts[kind]);
  if (!main) throw new Error(referenceTexts.unreadable);
  // The range is checked after the main part was read, so an unreadable file is reported before a
  // wrong page.
  const isSound =
    Number.isSafeInteger(offset) && offset >= 0 && Number.isInteger(limit) && limit >= 1;
  if (!isSound || limit > MOST_PAGES) throw new Error('参考资料页码无效。');

  const [root] = officeMainParts[kind].split('/');
  const style = readOfficeTheme(await readPart(file, `${root}/theme/theme1.xml`));
  // Counts the charts of the whole file, not those of the pages shown.
  const charts = zip.file(new RegExp(`^${root}/charts/chart(?:Ex)?\\d+\\.xml$`)).length;
  const range = { offset, end: offset + limit };
  const { total, pages, more } =
    kind === 'docx'
      ? readWord(main, range)
      : await (kind === 'pptx' ? readSlides : readSheets)(file, main, range);
  // Offset 5 with 5 pages goes on at 10 if the total is 12, and ends with null if it is 10. An
  // offset behind the end gives no pages and null as well.
  const next = offset + pages.length;
  return {
    name,
    format: kind,
    style,
    charts,
    total,
    pages,
    ...more,
    next_offset: next < total && pages.length > 0 ? next : null,
    note: '以下是参考资料。提炼结构和风格，事实与数值以本次任务的材料为准。',
  };
}
