import type { Document, Element } from '@xmldom/xmldom';
import { childElements, xmlAttributeByLocalName, xmlElements, xmlParagraphs } from '../xmlParts.ts';
import { ListLabels } from './listLabels.ts';

/** What a paragraph shows besides its text. */
export interface ParagraphLook {
  /** 0 for the title of the document, 1 for its chapters, and so on. */
  readonly heading?: number;
  /** The number or the bullet before the text. */
  readonly label?: string;
  /** How many lists enclose the one that it stands in. */
  readonly depth?: number;
}

const HEADING_NAME = /^(?:heading|title|标题)\s*(\d?)/i;
/** The level that some programs give to all running text. */
const NO_OUTLINE_LEVEL = '9';
const NO_LIST = '0';

const valueIn = (parent: Element | undefined, name: string) =>
  xmlAttributeByLocalName(parent && childElements(parent, name)[0], 'val');

const headingOfName = (name: string) => {
  const [, level] = HEADING_NAME.exec(name) ?? [];
  return level === undefined ? undefined : Number(level);
};

/** Lists levels and ids. A style for letters has a longer name, such as "heading 1 char". */
export const listHeadingStyles = (styles: Document): (readonly [number, string])[] =>
  xmlElements(styles, 'style').flatMap((style) => {
    const [, level] = /^(?:heading|标题) ?([1-9])$/i.exec(valueIn(style, 'name')) ?? [];
    return level ? [[Number(level), xmlAttributeByLocalName(style, 'styleId')] as const] : [];
  });

/** Reads the paragraphs of one document, which must come in their order. */
class LookReader {
  readonly #styles: ReadonlyMap<string, Element>;
  readonly #labels: ListLabels;

  constructor(styles: Document | null, numbering: Document | null) {
    const all = styles ? xmlElements(styles, 'style') : [];
    this.#styles = new Map(
      all.map((style) => [xmlAttributeByLocalName(style, 'styleId'), style] as const),
    );
    this.#labels = new ListLabels(numbering);
  }

  read(paragraph: Element): ParagraphLook {
    const [settings] = childElements(paragraph, 'pPr');
    if (!settings) return {};
    const styles = this.#stylesFrom(valueIn(settings, 'pStyle'));
    const heading = this.#findHeading(settings, styles);
    const list = this.#findLabel(settings, styles);
    return { ...(heading !== undefined && { heading }), ...list };
  }

  /** The style and those that it builds on. */
  #stylesFrom(id: string): Map<string, Element | undefined> {
    const found = new Map<string, Element | undefined>();
    for (let next = id; next && !found.has(next);) {
      const style = this.#styles.get(next);
      found.set(next, style);
      next = valueIn(style, 'basedOn');
    }
    return found;
  }

  #findHeading(settings: Element, styles: ReadonlyMap<string, Element | undefined>) {
    const outline = valueIn(settings, 'outlineLvl');
    if (outline && outline !== NO_OUTLINE_LEVEL) return Number(outline) + 1;
    for (const [id, style] of styles) {
      const named = headingOfName(valueIn(style, 'name')) ?? headingOfName(id);
      if (named !== undefined) return named;
      const [own] = style ? childElements(style, 'pPr') : [];
      const level = valueIn(own, 'outlineLvl');
      if (level) return level === NO_OUTLINE_LEVEL ? undefined : Number(level) + 1;
    }
    return undefined;
  }

  #findLabel(settings: Element, styles: ReadonlyMap<string, Element | undefined>): ParagraphLook {
    const [own] = childElements(settings, 'numPr');
    let listId = valueIn(own, 'numId');
    let level = valueIn(own, 'ilvl');
    for (const [id, style] of styles) {
      if (listId) break;
      const [ofStyle] = (style ? childElements(style, 'pPr') : []).flatMap((part) =>
        childElements(part, 'numPr'),
      );
      listId = valueIn(ofStyle, 'numId');
      level ||= String(this.#labels.levelOfStyle(listId, id) ?? valueIn(ofStyle, 'ilvl'));
    }
    if (!listId || listId === NO_LIST) return {};
    const depth = Number(level);
    const label = this.#labels.next(listId, depth);
    return label ? { label, depth } : {};
  }
}

/** A paragraph that a tracked change has moved away or deleted counts no longer. */
function isGone(paragraph: Element): boolean {
  const marks = childElements(paragraph, 'pPr').flatMap((part) => childElements(part, 'rPr'));
  return marks.some((mark) =>
    childElements(mark).some(({ localName }) => localName === 'del' || localName === 'moveFrom'),
  );
}

export function readParagraphLooks(
  document: Document,
  styles: Document | null,
  numbering: Document | null,
): ReadonlyMap<Element, ParagraphLook> {
  const reader = new LookReader(styles, numbering);
  const paragraphs = xmlParagraphs(document).filter((paragraph) => !isGone(paragraph));
  return new Map(paragraphs.map((paragraph) => [paragraph, reader.read(paragraph)]));
}
