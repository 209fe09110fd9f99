import type { Document, Element } from '@xmldom/xmldom';
import { getFormatFromId } from 'numfmt';
import { findDateStyles, readCellFormats } from '../cells/cellDates.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { typedMarks } from '../cells/amounts.ts';

export const styleOf = (cell: Element) => cell.getAttribute('s') ?? '0';

export class CellStyles {
  readonly #document: Document | null;
  #dates: ReadonlySet<string> = new Set();
  #formatIds: ReadonlyMap<string, string> = new Map();
  #formats: ReadonlyMap<string, string> = new Map();
  #marks: ReadonlyMap<string, string> = new Map();
  #styles: readonly Element[] = [];
  readonly #fonts: readonly Element[];
  /** What `withFormat` has answered: whole columns ask for the same. */
  readonly #found = new Map<string, string>();
  /** The part with the styles, once it has a new one. */
  changed: Document | undefined;

  constructor(document: Document | null) {
    this.#document = document;
    const lists = document ? xmlElements(document, 'fonts') : [];
    this.#fonts = lists.flatMap((list) => childElements(list, 'font'));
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
    this.#styles = xmlElements(document, 'cellXfs').flatMap((list) => childElements(list, 'xf'));
  }

  showsDate(style: string): boolean {
    return this.#dates.has(style);
  }

  formatOf(style: string): string {
    return this.#formats.get(style) ?? '';
  }

  showsAnyNumber(style: string): boolean {
    return /^(?:general)?$/i.test(this.formatOf(style));
  }

  formatIdOf(style: string): string {
    return this.#formatIds.get(style) ?? '0';
  }

  /** The marks that `numberTyped` and `dateTyped` accept besides digits. */
  marksOf(style: string): string {
    return this.#marks.get(style) ?? '';
  }

  isBold(style: string): boolean {
    return this.#hasFontMark(style, 'b');
  }

  isUnderlined(style: string): boolean {
    return this.#hasFontMark(style, 'u');
  }

  #hasFontMark(style: string, name: string): boolean {
    const font = this.#fonts[Number(this.#styles[Number(style)]?.getAttribute('fontId'))];
    const [mark] = font ? childElements(font, name) : [];
    return mark !== undefined && !/^(?:0|false|none)$/.test(mark.getAttribute('val') ?? '');
  }

  /** The answer is the same for all styles with the same font, fill and border. */
  lookOf(style: string): string {
    const own = this.#styles[Number(style)];
    return ['fontId', 'fillId', 'borderId'].map((part) => own?.getAttribute(part)).join(' ');
  }

  withFormat(formatId: string, style: string): string {
    if (this.formatIdOf(style) === formatId) return style;
    const wanted = `${formatId} ${style}`;
    const found = this.#found.get(wanted) ?? this.#findWithFormat(formatId, style);
    this.#found.set(wanted, found);
    return found;
  }

  withoutFormat(style: string): string {
    return this.showsAnyNumber(style) ? style : this.withFormat('0', style);
  }

  #findWithFormat(formatId: string, style: string): string {
    const known = this.#styles;
    const own = known[Number(style)];
    if (!own) return style;
    const list = own.parentNode as Element;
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
