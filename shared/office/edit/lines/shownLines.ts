/** The lines in which an agent reads a document, each with the element that it shows. */
import type { Document, Element, Node } from '@xmldom/xmldom';
import {
  findMainPart,
  type OfficePackage,
  readPartRelationships,
  readXmlPart,
  SLIDE_PATH,
  withOwnBudget,
} from '../../officePackage.ts';
import { cellsOf, columnsOf } from '../../preview/blockReader.ts';
import { readSlideLooks } from '../../slideLists.ts';
import { spellStruck } from '../../struckText.ts';
import { listHeadingStyles, type ParagraphLook } from '../../word/paragraphLooks.ts';
import { isShown, readWord } from '../../word/wordReading.ts';
import { markedText, relationshipId, xmlElements, xmlParagraphs, xmlText } from '../../xmlParts.ts';
import { readRequiredPart } from '../editablePackage.ts';
import { type LineForm, readForm } from './lineForm.ts';
import { WordLists } from './wordLists.ts';

export interface ShownLine {
  /** A paragraph or a row. */
  readonly element: Element;
  readonly text: string;
  readonly form: LineForm;
  /** The number or bullet that the document works out: it stands in no text. */
  readonly counted?: string | undefined;
  /** What reading adds to its text, such as "[注1]" and the signs of what is struck out. */
  readonly marks: readonly string[];
  /** The title of the document. It is written like a chapter. */
  readonly isTitle: boolean;
  /** The body, cell, text box or shape that holds it. */
  readonly holder: Node;
  /** The line whose look a new one has. */
  readonly model?: ShownLine | undefined;
}

/** A Word body, the top or the bottom of its pages, or a slide. */
export interface ShownPart {
  readonly path: string;
  readonly document: Document;
  readonly isSlide: boolean;
  /** It stands on each page, and is not read line by line. */
  readonly isEdge: boolean;
  readonly lists?: WordLists | undefined;
  /** The styles of headings, by their "#". */
  readonly headingStyles?: ReadonlyMap<number, string>;
  /** Holds the paragraphs that were there when the part was read, and those added since. */
  readonly looks: Map<Element, ParagraphLook>;
  textOf(paragraph: Element): string;
}

export const rowLine = (cells: readonly string[]) =>
  `| ${cells.map((cell) => cell.trim().replaceAll('|', '\\|').replace(/\r?\n/g, '<br>')).join(' | ')} |`;

export function paragraphLine({ heading, depth = 0, label }: ParagraphLook, text: string): string {
  const line = label ? `${label} ${text}` : text;
  return heading === undefined
    ? '  '.repeat(depth) + line
    : `${'#'.repeat(Math.max(1, heading))} ${line}`;
}

/** The body, cell, text box or shape round an element. */
export function holderOf(element: Element): Node {
  let node = element.parentNode!;
  while (node.parentNode && !/^(?:tc|txbxContent|txBody|body)$/.test(node.localName ?? '')) {
    node = node.parentNode;
  }
  return node;
}

/** The row that is read as one line with this paragraph in it. A text box is read without rows. */
function rowOf(paragraph: Element): Element | undefined {
  let row: Element | undefined;
  for (let node = paragraph.parentNode; node; node = node.parentNode) {
    if (node.localName === 'tr') row = node as Element;
    if (node.localName === 'p') row = undefined;
  }
  return row;
}

/** What reading adds to texts for their notes and figures, and for what is struck out. */
export const MARK = /\[(?:(?:注|尾注|批注|图表|图示)\d+|Picture)\]|~~/g;

/** Signs that people wrote themselves are text. */
function marksIn(paragraph: Element, shown: string): string[] {
  const marks = spellStruck(shown).match(MARK);
  const own = marks && xmlText(paragraph);
  return (marks ?? []).filter((mark) => !own!.includes(mark));
}

/** A cell or a text box: reading shows no headings and depths there. */
export const isInner = ({ localName }: Node) => /^(?:tc|txbxContent)$/.test(localName ?? '');

export function readLine(part: ShownPart, paragraph: Element): ShownLine {
  const holder = holderOf(paragraph);
  const { heading, depth, label } = part.looks.get(paragraph) ?? {};
  const own = part.textOf(paragraph).trim();
  const shown = isInner(holder)
    ? label && !part.isSlide && isShown(label, own) && { label }
    : {
        ...(heading !== undefined && { heading }),
        ...(depth && { depth }),
        ...(label && { label }),
      };
  const text = spellStruck(paragraphLine(shown || {}, own));
  const counted = shown ? shown.label : undefined;
  const form = readForm(text, counted, !isInner(holder) && heading !== undefined);
  const marks = marksIn(paragraph, own);
  return { element: paragraph, text, form, counted, marks, isTitle: heading === 0, holder };
}

export function readRow(part: ShownPart, row: Element): ShownLine {
  const cells = cellsOf(row).flatMap((cell) => {
    const texts = xmlParagraphs(cell).map((paragraph) => readLine(part, paragraph).text.trim());
    const covered = Array.from({ length: columnsOf(cell) - 1 }, () => '');
    return [texts.join('\n').trim(), ...covered];
  });
  const text = rowLine(cells);
  return {
    element: row,
    text,
    form: readForm(text),
    marks: [],
    isTitle: false,
    holder: holderOf(row),
  };
}

/** Lists each paragraph with a text. With rows, each row of a table is one line instead. */
export function listLines(part: ShownPart, withRows: boolean): ShownLine[] {
  const rows = new Set<Element>();
  return xmlParagraphs(part.document).flatMap((paragraph) => {
    const row = withRows && rowOf(paragraph);
    if (!row) return markedText(paragraph).trim() ? readLine(part, paragraph) : [];
    if (rows.has(row)) return [];
    rows.add(row);
    return readRow(part, row);
  });
}

const PAGE_EDGE = /\/(?:header|footer)\d*\.xml$/;

async function readBody(file: OfficePackage): Promise<ShownPart[]> {
  const word = await readWord(withOwnBudget(file));
  if (!word) return [];
  const { document, path, styles, numbering } = word;
  const looks = new Map(xmlParagraphs(document).map((one) => [one, word.lookOf(one)]));
  const textOf = (one: Element) => word.textOf(one);
  const targets = new Set((await readPartRelationships(file, path)).values());
  const numbers = Array.from(targets).find((target) => /\/numbering\d*\.xml$/.test(target));
  const lists = numbers && numbering ? new WordLists(file, numbers, numbering, styles) : undefined;
  const headingStyles = new Map(styles ? listHeadingStyles(styles) : []);
  const own = { lists, headingStyles, looks, textOf };
  const body = { document, path, isSlide: false, isEdge: false, ...own };
  const edges = Array.from(targets).filter((target) => PAGE_EDGE.test(target));
  const load = async (edge: string) => ({
    ...body,
    path: edge,
    document: await readRequiredPart(withOwnBudget(file), edge),
    isEdge: true,
  });
  return [body, ...(await Promise.all(edges.map(load)))];
}

const TITLE = /^(?:title|ctrTitle|subTitle)$/;
export const roleOf = (shape: Node): string | undefined =>
  xmlElements(shape, 'ph')[0] && (xmlElements(shape, 'ph')[0]!.getAttribute('type') ?? '');

async function readSlides(opened: OfficePackage): Promise<ShownPart[]> {
  const file = withOwnBudget(opened);
  const main = await findMainPart(file, 'ppt/presentation.xml');
  const list = await readXmlPart(file, main);
  const targets = await readPartRelationships(file, main);
  const parts: ShownPart[] = [];
  for (const entry of list ? xmlElements(list, 'sldId') : []) {
    const path = targets.get(relationshipId(entry)) ?? '';
    const document = SLIDE_PATH.test(path) && (await readXmlPart(file, path));
    if (!document) continue;
    const looks = new Map(readSlideLooks(document));
    const titles = xmlElements(document, 'sp').filter((shape) => TITLE.test(roleOf(shape) ?? ''));
    for (const paragraph of titles.flatMap(xmlParagraphs)) looks.set(paragraph, { heading: 1 });
    const textOf = (one: Element) => markedText(one);
    parts.push({ path, document, isSlide: true, isEdge: false, looks, textOf });
  }
  return parts;
}

/** The body of a Word file, or the slides of a presentation in their order. */
export const readShownParts = (file: OfficePackage, kind: 'docx' | 'pptx') =>
  kind === 'docx' ? readBody(file) : readSlides(file);
