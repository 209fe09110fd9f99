import type { Document, Element } from '@xmldom/xmldom';
import { figureText } from '../figureText.ts';
import {
  findMainPart,
  type OfficePackage,
  readExtraWordPart,
  readPartRelationships,
  readXmlPart,
  withOwnBudget,
} from '../officePackage.ts';
import { markedText, textOfParagraphs, xmlAttributeByLocalName, xmlElements } from '../xmlParts.ts';
import { type ParagraphLook, readParagraphLooks } from './paragraphLooks.ts';

const BODY = 'word/document.xml';

/** Texts that lie outside the body: the element that refers to one, its part, and its name here. */
const noteKinds = [
  { reference: 'footnoteReference', part: 'footnotes', entry: 'footnote', name: '注' },
  { reference: 'endnoteReference', part: 'endnotes', entry: 'endnote', name: '尾注' },
  { reference: 'commentReference', part: 'comments', entry: 'comment', name: '批注' },
] as const;

/** Each has a part of its own, which this attribute names. */
const figureKinds = [
  { reference: 'chart', attribute: 'id', name: '图表' },
  { reference: 'relIds', attribute: 'dm', name: '图示' },
] as const;

interface Note {
  readonly mark: string;
  readonly text: string;
}

const idOf = (element: Element) => xmlAttributeByLocalName(element, 'id');

function readNoteText(entry: Element | undefined): string {
  const text = entry ? textOfParagraphs(entry) : '';
  const author = entry && xmlAttributeByLocalName(entry, 'author');
  return author ? `${author}：${text}` : text;
}

/** A text box is stored twice, so two elements may refer to one note. */
async function readNotes(
  file: OfficePackage,
  targets: ReadonlyMap<string, string>,
  document: Document,
): Promise<Map<Element, Note>> {
  const notes = new Map<Element, Note>();
  for (const { reference, part, entry, name } of noteKinds) {
    const references = xmlElements(document, reference);
    const stored = references.length > 0 && (await readExtraWordPart(file, targets, part));
    if (!stored) continue;
    const entries = new Map(xmlElements(stored, entry).map((element) => [idOf(element), element]));
    const known = new Map<string, Note>();
    for (const element of references) {
      const id = idOf(element);
      const mark = `[${name}${known.size + 1}]`;
      const note = known.get(id) ?? { mark, text: readNoteText(entries.get(id)) };
      known.set(id, note);
      notes.set(element, note);
    }
  }
  return notes;
}

async function readFigures(
  file: OfficePackage,
  targets: ReadonlyMap<string, string>,
  document: Document,
): Promise<Map<Element, Note>> {
  const figures = new Map<Element, Note>();
  for (const { reference, attribute, name } of figureKinds) {
    const known = new Map<string, Note>();
    for (const element of xmlElements(document, reference)) {
      const path = targets.get(xmlAttributeByLocalName(element, attribute)) ?? '';
      const part = known.has(path) ? null : await readXmlPart(file, path).catch(() => null);
      const text = part && figureText(part);
      if (text) known.set(path, { mark: `[${name}${known.size + 1}]`, text });
      const figure = known.get(path);
      if (figure) figures.set(element, figure);
    }
  }
  return figures;
}

const PAGE_EDGES = { header: '页眉', footer: '页脚' };

/** What stands above and below the text of each page, once. A number alone says nothing. */
async function readPageEdges(
  file: OfficePackage,
  targets: ReadonlyMap<string, string>,
): Promise<string[]> {
  const edges = new Set<string>();
  for (const path of targets.values()) {
    const [, kind] = /\/(header|footer)\d*\.xml$/.exec(path) ?? [];
    const part = kind && (await readXmlPart(file, path).catch(() => null));
    const text = part ? textOfParagraphs(part) : '';
    if (/\p{L}/u.test(text)) edges.add(`${PAGE_EDGES[kind as keyof typeof PAGE_EDGES]}：${text}`);
  }
  return [...edges];
}

/** A number says something alone, as in the first column of a list. */
export const isShown = (label: string, text: string) =>
  !!text.trim() || /[\p{L}\p{N}]/u.test(label);

/** The body of a Word document with what Word adds to its texts. */
export class WordReading {
  readonly document: Document;
  readonly path: string;
  readonly styles: Document | null;
  readonly numbering: Document | null;
  readonly pageEdges: readonly string[];
  readonly #looks: ReadonlyMap<Element, ParagraphLook>;
  readonly #notes: ReadonlyMap<Element, Note>;
  readonly #marks: ReadonlyMap<Element, string>;

  constructor(
    document: Document,
    path: string,
    styles: Document | null,
    numbering: Document | null,
    notes: ReadonlyMap<Element, Note>,
    pageEdges: readonly string[],
  ) {
    this.document = document;
    this.path = path;
    this.styles = styles;
    this.numbering = numbering;
    this.pageEdges = pageEdges;
    this.#looks = readParagraphLooks(document, styles, numbering);
    this.#notes = notes;
    this.#marks = new Map(Array.from(notes, ([element, { mark }]) => [element, mark]));
  }

  lookOf(paragraph: Element): ParagraphLook {
    return this.#looks.get(paragraph) ?? {};
  }

  textOf(paragraph: Element): string {
    return markedText(paragraph, this.#marks);
  }

  /** The text with what stands before it. */
  lineOf(paragraph: Element): string {
    const text = this.textOf(paragraph);
    const { label } = this.lookOf(paragraph);
    return label && isShown(label, text) ? `${label} ${text}` : text;
  }

  /** The notes to which the texts inside `node` refer, each once and behind its mark. */
  notesIn(node: Element | Document): string[] {
    if (this.#notes.size === 0) return [];
    const found = [...figureKinds, ...noteKinds].flatMap(({ reference }) =>
      xmlElements(node, reference).flatMap((element) => this.#notes.get(element) ?? []),
    );
    return Array.from(new Set(found), ({ mark, text }) => `${mark} ${text}`);
  }
}

/** Null when the file has no body. */
export async function readWord(file: OfficePackage): Promise<WordReading | null> {
  const path = await findMainPart(file, BODY);
  const document = await readXmlPart(file, path);
  if (!document) return null;
  const targets = await readPartRelationships(file, path);
  const styles = await readExtraWordPart(file, targets, 'styles');
  const numbering = await readExtraWordPart(file, targets, 'numbering');
  const extras = withOwnBudget(file);
  const notes = new Map([
    ...(await readFigures(extras, targets, document)),
    ...(await readNotes(file, targets, document)),
  ]);
  const pageEdges = await readPageEdges(extras, targets);
  return new WordReading(document, path, styles, numbering, notes, pageEdges);
}
