import type { Document, Element } from '@xmldom/xmldom';
import { getFormatFromId } from 'numfmt';
import { findDateStyles, readCellFormats } from '../cells/cellDates.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { typedMarks } from '../cells/amounts.ts';

/** The number of a cell's style. */
export const styleOf = (cell: Element) => cell.getAttribute('s') ?? '0';

/** The styles of a workbook's cells, by their number. */
export class CellStyles {
  readonly #document: Document | null;
  #dates: ReadonlySet<string> = new Set();
  #formatIds: ReadonlyMap<string, string> = new Map();
  #formats: ReadonlyMap<string, string> = new Map();
  #marks: ReadonlyMap<string, string> = new Map();
  /** What `withFormat` has answered: whole columns ask for the same. */
  readonly #found = new Map<string, string>();
  /** Once it has a new style. */
  changed: Document | undefined;

  constructor(document: Document | null) {
    this.#document = document;
    if (document) this.#read(document);
  }

  #read(document: Document): void {
    this.#dates = findDateStyles(document);
    this.#formatIds = readCellFormats(document, (id) => id);
    this.#formats = readCellFormats(
      document,
      (id, code) => code ?? getFormatFromId(Number(id)) ?? '',
    );
    this.#marks = readCellFormats(document, typedMarks);
  }

  showsDate(style: string): boolean {
    return this.#dates.has(style);
  }

  /** The number format of a style. */
  formatOf(style: string): string {
    return this.#formats.get(style) ?? '';
  }

  /** The number by which the workbook knows that format. */
  formatIdOf(style: string): string {
    return this.#formatIds.get(style) ?? '0';
  }

  /** What `numberTyped` and `dateTyped` accept besides digits. */
  marksOf(style: string): string {
    return this.#marks.get(style) ?? '';
  }

  /** The style with the number format `formatId` that is like `style` in all else. */
  withFormat(formatId: string, style: string): string {
    const wanted = `${formatId} ${style}`;
    const found = this.#found.get(wanted) ?? this.#findWithFormat(formatId, style);
    this.#found.set(wanted, found);
    return found;
  }

  #findWithFormat(formatId: string, style: string): string {
    const [list] = this.#document ? xmlElements(this.#document, 'cellXfs') : [];
    const known = list ? childElements(list, 'xf') : [];
    const own = known[Number(style)];
    if (!list || !own) return style;
    const wanted = own.cloneNode(true) as Element;
    wanted.setAttribute('numFmtId', formatId);
    wanted.setAttribute('applyNumberFormat', '1');
    const place = known.findIndex((one) => one.isEqualNode(wanted));
    if (place >= 0) return String(place);
    list.appendChild(wanted);
    list.setAttribute('count', String(known.length + 1));
    this.#read(this.#document!);
    this.changed = this.#document!;
    return String(known.length);
  }
}
