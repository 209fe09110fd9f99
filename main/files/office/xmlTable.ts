import type { Element } from '@xmldom/xmldom';
import { parseXml, xmlElements } from '../../../shared/office/xmlParts.ts';

/**
 * The rows of a large part, such as the cells of a sheet, as they stand in its source: parsing all
 * of them takes a hundred times their memory, and few are wanted.
 */
export class XmlTable {
  readonly #source: string;
  readonly #name: string;
  /** Declares the prefixes that the elements use. */
  readonly #root: RegExpExecArray | null;

  /** Elements of this name must not lie within each other. */
  constructor(source: string, name: string) {
    this.#source = source;
    this.#name = name;
    this.#root = /<([\w.:-]+)(?:[^"'>]|"[^"]*"|'[^']*')*>/.exec(source);
  }

  *sources(): Generator<string> {
    const start = new RegExp(`<((?:[\\w.-]+:)?${this.#name})(?=[\\s/>])[^>]*>`, 'g');
    for (let match = start.exec(this.#source); match; match = start.exec(this.#source)) {
      const [tag, name] = match;
      if (!tag.endsWith('/>')) {
        const end = this.#source.indexOf(`</${name}>`, start.lastIndex);
        if (end < 0) return;
        start.lastIndex = end + `</${name}>`.length;
      }
      yield this.#source.slice(match.index, start.lastIndex);
    }
  }

  parse(sources: readonly string[], refusal: string): Element[] {
    const [root = '', name = ''] = this.#root ?? [];
    return xmlElements(parseXml(`${root}${sources.join('')}</${name}>`, refusal), this.#name);
  }
}
