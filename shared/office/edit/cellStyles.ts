import type { Document, Element } from '@xmldom/xmldom';
import { getFormatFromId } from 'numfmt';
import { findDateStyles, readCellFormats } from '../cellDates.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { typedMarks } from './amounts.ts';

/** The styles of a workbook's cells, by their number. */
export class CellStyles {
  readonly #document: Document | null;
  readonly #dates: ReadonlySet<string>;
  readonly #formats: ReadonlyMap<string, string>;
  readonly #marks: Map<string, string>;
  /** Once it has a new style. */
  changed: Document | undefined;

  constructor(document: Document | null) {
    this.#document = document;
    this.#dates = document ? findDateStyles(document) : new Set();
    const formatOf = (id: string, code?: string) => code ?? getFormatFromId(Number(id)) ?? '';
    this.#formats = document ? readCellFormats(document, formatOf) : new Map();
    this.#marks = new Map(document ? readCellFormats(document, typedMarks) : []);
  }

  showsDate(style: string): boolean {
    return this.#dates.has(style);
  }

  /** The number format of a style. */
  formatOf(style: string): string {
    return this.#formats.get(style) ?? '';
  }

  /** What `numberTyped` and `dateTyped` accept besides digits. */
  marksOf(style: string): string {
    return this.#marks.get(style) ?? '';
  }

  /** The style that has the number format of `model` and is like `style` in all else. */
  withFormatOf(model: string, style: string): string {
    const [list] = xmlElements(this.#document!, 'cellXfs');
    const known = childElements(list!, 'xf');
    const wanted = (known[Number(style)] ?? known[0]!).cloneNode(true) as Element;
    wanted.setAttribute('numFmtId', known[Number(model)]!.getAttribute('numFmtId') ?? '0');
    wanted.setAttribute('applyNumberFormat', '1');
    const place = known.findIndex((one) => one.isEqualNode(wanted));
    if (place >= 0) return String(place);
    list!.appendChild(wanted);
    list!.setAttribute('count', String(known.length + 1));
    this.#marks.set(String(known.length), this.marksOf(model));
    this.changed = this.#document!;
    return String(known.length);
  }
}
