/*
 * Reads Office files, which are zip archives of XML parts, into a flat list of headings,
 * paragraphs, tables and page names. The ending of the name picks a reader, and readOfficeFile
 * hands it a function that fetches and parses one part at a time. Word and open documents are
 * walked through their body; workbooks and presentations first resolve relation ids to the paths
 * of their sheets or slides. Elements and most attributes are matched by local name, because
 * prefixes may differ from file to file.
 */
import { DOMParser, type Element } from '@xmldom/xmldom';
import JSZip from 'jszip';

/** What a text view shows of an Office file, from top to bottom. */
export type Block =
  | { kind: 'heading' | 'paragraph'; text: string }
  | { kind: 'table'; rows: string[][] }
  /** The name of a sheet or slide, which begins here. */
  | { kind: 'page'; text: string };

/**
 * These limits hold for workbooks and for tables of the open format; rows and cells of a Word
 * table are not cut.
 */
const MOST_ROWS = 500;
const MOST_COLUMNS = 50;

/**
 * Gives the root element of a part, or null when the archive has no such part or it is empty. The
 * helpers below accept null, so a missing part reads as one without content.
 */
type Parts = (path: string) => Promise<Element | null>;

/** Finds the elements whatever prefix they have, and however deep they lie. */
function elementsIn(parent: Element | null | undefined, name: string): Element[] {
  return parent ? Array.from(parent.getElementsByTagNameNS('*', name)) : [];
}

const childrenOf = (parent: Element | null | undefined): Element[] =>
  Array.from(parent?.childNodes ?? []).filter((node): node is Element => node.nodeType === 1);

/**
 * Joins every matching descendant, since one visible sentence is often split over several `t`
 * elements with different formatting.
 */
const textIn = (parent: Element, name = 't') =>
  elementsIn(parent, name)
    .map((part) => part.textContent ?? '')
    .join('');

/** Attributes bear the prefix of their name space, whatever that is called in the file. */
const attributeOf = (element: Element | undefined, name: string): string =>
  Array.from(element?.attributes ?? []).find(({ localName }) => localName === name)?.value ?? '';

function paragraphBlocks(text: string, isHeading: boolean): Block[] {
  return text.trim() ? [{ kind: isHeading ? 'heading' : 'paragraph', text }] : [];
}

async function readWord(parts: Parts): Promise<Block[]> {
  const body = elementsIn(await parts('word/document.xml'), 'body')[0];
  return childrenOf(body).flatMap((element): Block[] => {
    if (element.localName === 'tbl') {
      const rows = elementsIn(element, 'tr').map((row) =>
        elementsIn(row, 'tc').map((cell) => textIn(cell)),
      );
      return [{ kind: 'table', rows }];
    }
    const style = attributeOf(elementsIn(element, 'pStyle')[0], 'val');
    // The style id decides: 'Heading1', 'Title' and a lone digit such as '2' make a heading,
    // whereas '12' does not, as the digit must end the id.
    return paragraphBlocks(textIn(element), /^(title|heading|标题|\d$)/i.test(style));
  });
}

/** The parts that the main part refers to, by the ids it uses for them. */
async function readTargets(parts: Parts, folder: string, main: string) {
  const relations = await parts(`${folder}/_rels/${main}.rels`);
  return new Map(
    elementsIn(relations, 'Relationship').map((relation) => {
      const target = attributeOf(relation, 'Target');
      // A leading slash means the root of the archive, whose entry names have no such slash. Any
      // other target counts from the folder, so 'worksheets/sheet1.xml' in 'xl' becomes
      // 'xl/worksheets/sheet1.xml'.
      const path = target.startsWith('/') ? target.slice(1) : `${folder}/${target}`;
      return [attributeOf(relation, 'Id'), path];
    }),
  );
}

/**
 * The prefix must be present because a slide entry also has a plain numeric `id`, which would find
 * nothing among the relations.
 */
const relationIdOf = (element: Element) =>
  Array.from(element.attributes).find(({ localName, prefix }) => localName === 'id' && prefix)
    ?.value ?? '';

/**
 * Reads the letters as a number in base 26 with A as 1: 'AB12' leaves 'AB', and 1 * 26 + 2 gives
 * 28. An empty reference gives 0, which the caller takes as no position.
 */
const columnOf = (reference: string) =>
  Array.from(reference.replace(/\d+$/, '')).reduce(
    (column, letter) => column * 26 + letter.charCodeAt(0) - 64,
    0,
  );

async function readWorkbook(parts: Parts): Promise<Block[]> {
  const targets = await readTargets(parts, 'xl', 'workbook.xml');
  const shared = elementsIn(await parts('xl/sharedStrings.xml'), 'si').map((text) => textIn(text));
  const sheets = elementsIn(await parts('xl/workbook.xml'), 'sheet');
  const blocks = sheets.map(async (sheet): Promise<Block[]> => {
    const content = await parts(targets.get(relationIdOf(sheet)) ?? '');
    const rows = elementsIn(content, 'row')
      .slice(0, MOST_ROWS)
      .map((row) => {
        const cells: string[] = [];
        for (const cell of elementsIn(row, 'c')) {
          // A sheet may leave out empty cells, so the reference tells the place and the gap is
          // filled: after A1, a cell D1 is column 4 and two empty strings go in before it. A cell
          // without a reference simply follows the last one.
          const column = columnOf(attributeOf(cell, 'r')) || cells.length + 1;
          if (column > MOST_COLUMNS) break;
          while (cells.length < column - 1) cells.push('');
          // Inline strings have no `v` element, so their `t` text is used. For a shared string the
          // value is an index into `shared`, and an index that is not there shows as an empty
          // cell.
          const value = textIn(cell, 'v') || textIn(cell);
          const isShared = attributeOf(cell, 't') === 's';
          cells.push((isShared ? shared[Number(value)] : value) ?? '');
        }
        return cells;
      });
    return [
      { kind: 'page', text: attributeOf(sheet, 'name') },
      { kind: 'table', rows },
    ];
  });
  // Promise.all keeps the order of the workbook, whichever sheet is parsed first.
  return (await Promise.all(blocks)).flat();
}

async function readPresentation(parts: Parts): Promise<Block[]> {
  const targets = await readTargets(parts, 'ppt', 'presentation.xml');
  const slides = elementsIn(await parts('ppt/presentation.xml'), 'sldId');
  const blocks = slides.map(async (slide, index): Promise<Block[]> => {
    const content = await parts(targets.get(relationIdOf(slide)) ?? '');
    // The first paragraph with visible text, in file order, serves as the slide's heading. A slide
    // without text leaves `title` empty, and paragraphBlocks then adds nothing.
    const [title = '', ...texts] = elementsIn(content, 'p')
      .map((paragraph) => textIn(paragraph))
      .filter((text) => text.trim());
    return [
      { kind: 'page', text: `第 ${index + 1} 页` },
      ...paragraphBlocks(title, true),
      ...texts.map((text): Block => ({ kind: 'paragraph', text })),
    ];
  });
  return (await Promise.all(blocks)).flat();
}

/** Equal neighbours are written once, with their number; so is the emptiness around a table. */
function repeated<Item>(
  element: Element,
  of: 'rows' | 'columns',
  item: Item,
  most: number,
): Item[] {
  // A missing attribute reads as '' and so as 0, which becomes one copy. The cap matters because a
  // sheet can fill itself up to its edge with a single cell and an enormous count.
  const count = Number(attributeOf(element, `number-${of}-repeated`)) || 1;
  return Array.from({ length: Math.min(count, most) }, () => item);
}

function openTableRows(table: Element): string[][] {
  const rows = elementsIn(table, 'table-row').flatMap((row) => {
    const cells = elementsIn(row, 'table-cell').flatMap((cell) => {
      const text = elementsIn(cell, 'p').map(({ textContent }) => textContent ?? '');
      return repeated(cell, 'columns', text.join('\n'), MOST_COLUMNS);
    });
    // Cuts the empty cells at the end of a row: 'a', '', 'b', '', '' has width 3. A row with
    // nothing in it gets width 0 and becomes an empty array, which the last line of this function
    // relies on.
    const width = cells.findLastIndex(Boolean) + 1;
    return repeated(row, 'rows', cells.slice(0, Math.min(width, MOST_COLUMNS)), MOST_ROWS);
  });
  // Drops empty rows only after the last filled one; those in between stay, so that the spacing of
  // the table is kept.
  return rows.slice(0, Math.min(rows.findLastIndex(({ length }) => length > 0) + 1, MOST_ROWS));
}

/** Texts, tables and slides of the open format have the same elements. */
async function readOpenDocument(parts: Parts): Promise<Block[]> {
  const walk = (element: Element): Block[] => {
    const name = element.localName ?? '';
    // Only a table directly under a spreadsheet is a sheet with a name to show. Tables inside a
    // text or a slide begin no page.
    const isSheet = name === 'table' && element.parentElement?.localName === 'spreadsheet';
    const page = { kind: 'page' as const, text: attributeOf(element, 'name') };
    const begun = name === 'page' || isSheet ? [page] : [];
    if (name === 'table') return [...begun, { kind: 'table', rows: openTableRows(element) }];
    // Notes lie within their slide's page element, so without this stop the walk would show them
    // as text of the slide.
    if (name === 'notes') return [];
    if (name !== 'h' && name !== 'p') return [...begun, ...childrenOf(element).flatMap(walk)];
    // A paragraph with a page number field is left out whole, along with any other text in it.
    const isPageNumber = elementsIn(element, 'page-number').length > 0;
    return isPageNumber ? [] : paragraphBlocks(element.textContent ?? '', name === 'h');
  };
  return childrenOf(elementsIn(await parts('content.xml'), 'body')[0]).flatMap(walk);
}

const readers = new Map([
  ['docx', readWord],
  ['xlsx', readWorkbook],
  ['pptx', readPresentation],
  ['odt', readOpenDocument],
  ['ods', readOpenDocument],
  ['odp', readOpenDocument],
]);

const readerOf = (name: string) => readers.get(name.split('.').at(-1)?.toLowerCase() ?? '');

export const isOfficeFile = (name: string): boolean => readerOf(name) !== undefined;

/** Fails when the file is not what its name says. */
export async function readOfficeFile(name: string, bytes: Buffer): Promise<Block[]> {
  const archive = await JSZip.loadAsync(bytes);
  const parts: Parts = async (path) => {
    const text = await archive.file(path)?.async('string');
    return text ? new DOMParser().parseFromString(text, 'text/xml').documentElement : null;
  };
  // A name with an unknown ending gives no blocks rather than an error, though the bytes must
  // still open as a zip archive first.
  return (await readerOf(name)?.(parts)) ?? [];
}
