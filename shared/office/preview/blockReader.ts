import type { Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { toBase64 } from '../base64.ts';
import {
  childElements,
  markedText,
  readZipEntryBytes,
  xmlAttributeByLocalName,
  xmlElements,
  xmlParagraphs,
} from '../xmlParts.ts';
import { validateEmbeddedImage } from './imageHeaders.ts';
import { MOST_PREVIEW_CHARACTERS, type PreviewBlock } from './previewModel.ts';

const MOST_TABLE_ROWS = 1_000;
const MOST_WORD_COLUMNS = 63;
const MOST_IMAGES = 40;
const LARGEST_IMAGE_BYTES = 2 * 1024 * 1024;

/** A form encloses a row, a cell or its content in a control that can be filled in. */
function withinControls(parent: Element, localName: string): Element[] {
  return childElements(parent).flatMap((child) => {
    if (/^(?:sdt|sdtContent|customXml)$/.test(child.localName ?? '')) {
      return withinControls(child, localName);
    }
    return child.localName === localName ? child : [];
  });
}

export const rowsOf = (table: Element) => withinControls(table, 'tr');
export const cellsOf = (row: Element) => withinControls(row, 'tc');

/** Word leaves out the cells that a merged one covers; those after it must stay in their columns. */
export function columnsOf(cell: Element): number {
  const [span] = childElements(cell, 'tcPr').flatMap((own) => childElements(own, 'gridSpan'));
  return Math.min(Number(xmlAttributeByLocalName(span, 'val')), MOST_WORD_COLUMNS) || 1;
}

/** Takes texts, tables and pictures out of one Word or PowerPoint file, within its limits. */
export class BlockReader {
  readonly #zip: JSZip;
  readonly #mediaFolder: string;
  readonly #lineOf: (paragraph: Element) => string;
  readonly #budget = { images: 6 * 1024 * 1024, text: MOST_PREVIEW_CHARACTERS, placements: 50 };
  /** Keyed by path; null for a picture that cannot be shown. */
  readonly #images = new Map<string, PreviewBlock | null>();

  constructor(
    zip: JSZip,
    folder: 'word' | 'ppt',
    lineOf: (paragraph: Element) => string = (paragraph) => markedText(paragraph),
  ) {
    this.#zip = zip;
    this.#lineOf = lineOf;
    this.#mediaFolder = `${folder}/media/`;
  }

  /** One line for each paragraph. */
  readText(paragraphs: readonly Element[]): string {
    return this.join(paragraphs.map(this.#lineOf));
  }

  join(texts: readonly string[]): string {
    for (const text of texts) this.#budget.text -= text.length;
    if (this.#budget.text < 0) throw new Error('可提取文字太多，请拆分文件后再预览。');
    return texts
      .map((text) => text.trim())
      .join('\n')
      .trim();
  }

  readTable(table: Element): PreviewBlock {
    const rows = rowsOf(table);
    if (rows.length > MOST_TABLE_ROWS) throw new Error('表格超过预览上限。');
    return { kind: 'table', rows: rows.map((row) => this.#readRow(row)) };
  }

  #readRow(row: Element): string[] {
    return cellsOf(row).flatMap((cell) => [
      this.readText(xmlParagraphs(cell)),
      ...Array.from({ length: columnsOf(cell) - 1 }, () => ''),
    ]);
  }

  /** A picture that cannot be read, or is one too many, is left out without a word. */
  async loadEmbeddedImages(
    node: Element,
    targets: ReadonlyMap<string, string>,
  ): Promise<PreviewBlock[]> {
    const paths = xmlElements(node, 'blip')
      .map((picture) => targets.get(xmlAttributeByLocalName(picture, 'embed')) ?? '')
      .filter((path) => path.startsWith(this.#mediaFolder) && /\.(?:png|jpe?g)$/i.test(path));
    const blocks: PreviewBlock[] = [];
    for (const path of new Set(paths)) {
      const mayDecode = this.#images.size < MOST_IMAGES && this.#budget.images > 0;
      if (!this.#images.has(path) && mayDecode) this.#images.set(path, await this.#decode(path));
      const image = this.#images.get(path);
      if (!image || this.#budget.placements <= 0) continue;
      this.#budget.placements -= 1;
      blocks.push(image);
    }
    return blocks;
  }

  async #decode(path: string): Promise<PreviewBlock | null> {
    const entry = this.#zip.file(path);
    const limit = { bytes: Math.min(LARGEST_IMAGE_BYTES, this.#budget.images) };
    const bytes = entry && (await readZipEntryBytes(entry, limit).catch(() => null));
    if (!bytes) return null;
    this.#budget.images -= bytes.length;
    const format = /\.png$/i.test(path) ? 'png' : 'jpeg';
    if (!validateEmbeddedImage(bytes, format)) return null;
    const src = `data:image/${format};base64,${toBase64(bytes)}`;
    return { kind: 'image', src, alt: '文档内嵌图片' };
  }
}
