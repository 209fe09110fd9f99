/** A document that is open to be changed, by its lines or by pieces of its texts. */
import type { Element, Node } from '@xmldom/xmldom';
import { type OfficePackage, withOwnBudget } from '../../officePackage.ts';
import { childElements, textOfParagraphs, xmlElements } from '../../xmlParts.ts';
import { refuseGuarded } from '../officeDocument.ts';
import { readParagraphs } from '../paragraphs.ts';
import { writeXmlPart } from '../xmlWriting.ts';
import { changeLines } from './changeLines.ts';
import { BOLD, settleBold, withoutBold } from './boldText.ts';
import { findPlaces, matches, type Place } from './findPlaces.ts';
import { listLines, readShownParts, type ShownLine, type ShownPart } from './shownLines.ts';
import { withShownBoxes } from './typedLevels.ts';
import { readBold, withoutBlankLines, withoutMarks } from './typedLines.ts';

export interface Replacement {
  readonly before: string;
  readonly after: string;
  readonly replace_all?: boolean | undefined;
}

function refuseMany({ before, replace_all }: Replacement, count: number): void {
  if (count < 2 || replace_all) return;
  throw new Error(
    `${JSON.stringify(before)} occurs ${count} times; add more of it, or set replace_all.`,
  );
}

interface Found extends Place {
  readonly part: ShownPart;
  readonly lines: ShownLine[];
}

function boxesOf(element: Element): Element[] {
  const boxes: Element[] = [];
  for (let node: Node | null = element; node; node = node.parentNode) {
    if (node.localName === 'txbxContent') boxes.push(node as Element);
  }
  return boxes;
}

/** A text box is stored once more for older programs. */
function copyToOtherForm(box: Element): void {
  let form: Node | null = box;
  while (form && form.localName !== 'Choice') form = form.parentNode;
  if (!form?.parentNode) return;
  const place = xmlElements(form, 'txbxContent').indexOf(box);
  for (const other of childElements(form.parentNode, 'Fallback')) {
    const twin = xmlElements(other, 'txbxContent')[place];
    if (twin) twin.parentNode!.replaceChild(box.cloneNode(true), twin);
  }
}

/** The texts of a part that can change, by their ids. The edits are made in its document. */
function readTexts({ document, path, isSlide }: ShownPart, edits = new Map<string, string>()) {
  const part = { document, path, name: '', isPresentation: isSlide, lookOf: () => ({}) };
  return new Map(readParagraphs(part, edits).fields.map(({ id, value }) => [id, value]));
}

export class LineEditor {
  readonly #file: OfficePackage;
  readonly #parts: readonly ShownPart[];
  readonly #changed = new Set<ShownPart>();
  /** The texts of a part are read anew after its lines have changed. */
  readonly #texts = new Map<ShownPart, Map<string, string>>();
  /** New texts that don't stand in their documents yet. */
  readonly #edits = new Map<ShownPart, Map<string, string>>();

  private constructor(file: OfficePackage, parts: readonly ShownPart[]) {
    this.#file = file;
    this.#parts = parts;
  }

  /** `only` is the path of the one part that may change. */
  static async open(
    file: OfficePackage,
    kind: 'docx' | 'pptx',
    only?: string,
  ): Promise<LineEditor> {
    const parts = await readShownParts(file, kind);
    const own = parts.filter(({ path }) => !only || path === only);
    if (kind === 'docx' && own[0]) await refuseGuarded(withOwnBudget(file), own[0].path);
    return new LineEditor(file, own);
  }

  #settleTexts(): void {
    for (const [part, edits] of this.#edits) {
      readTexts(part, edits);
      settleBold(part.document);
    }
    this.#edits.clear();
  }

  /** Puts `BOLD` round what was typed as bold. */
  #read(typed: string): string {
    const shown = () => this.#parts.map(({ document }) => textOfParagraphs(document)).join('\n');
    return typed.includes('**') ? readBold(typed, shown()) : typed;
  }

  #find(replacement: Replacement): Found[] {
    this.#settleTexts();
    // The name of a slide only says which one is meant.
    const [name = '', number] = /^\[Slide (\d+)\]\n/.exec(replacement.before) ?? [];
    const all = this.#parts.filter(({ isEdge }) => !isEdge);
    const parts = number && all.length > 1 ? all.slice(+number - 1, +number) : all;
    const before = replacement.before.slice(name.length);
    const after = withShownBoxes(this.#read(replacement.after.replace(name, '')));
    const hasRows = /\||<br>/.test(before) || /^\s*\|.*\|\s*$/m.test(after);
    const short = withoutBlankLines(before.split('\n')).join('\n');
    const open = parts.map((part) => ({ part, lines: listLines(part, hasRows) }));
    for (const match of matches) {
      for (const text of new Set([before, short])) {
        // A line end alone, or the rule under the heading of a table, leaves nothing to look for.
        const found = open.flatMap(({ part, lines }) => {
          const places = text ? findPlaces(match, lines, text, after) : [];
          return places.map((place) => ({ ...place, part, lines }));
        });
        if (found.length > 0) return found;
      }
    }
    return [];
  }

  /** Answers how many places have changed. With `onlyWhole`, a piece of a line is none. */
  replace(replacement: Replacement, onlyWhole = false): number {
    const all = this.#find(replacement);
    const whole = all.filter(({ isWhole }) => isWhole);
    const isClear = whole.length === 1 && !replacement.replace_all;
    const found = onlyWhole || isClear ? whole : all;
    const count = found.reduce((sum, { times }) => sum + times, 0);
    refuseMany(replacement, count);
    for (const { part, lines, first, last, wanted, isMoved } of found.toReversed()) {
      const old = lines.slice(first, last + 1);
      const boxes = new Set(old.flatMap(({ element }) => boxesOf(element)));
      if (!changeLines(old, wanted, { part, lines, isMoved })) continue;
      boxes.forEach(copyToOtherForm);
      this.#changed.add(part);
      this.#texts.delete(part);
    }
    return count;
  }

  /** Headers and footers count where all places are meant, or where no other has the piece. */
  #findTexts({ before, replace_all }: Replacement) {
    const all = this.#parts.flatMap((part) => {
      const texts = this.#texts.get(part) ?? readTexts(part);
      this.#texts.set(part, texts);
      return Array.from(texts).flatMap(([id, value]) =>
        value.includes(before) ? { part, id, pieces: value.split(before) } : [],
      );
    });
    const own = all.filter(({ part }) => !part.isEdge);
    return replace_all || own.length === 0 ? all : own;
  }

  countTexts(replacement: Replacement): number {
    const found = this.#findTexts(replacement);
    const count = found.reduce((sum, { pieces }) => sum + pieces.length - 1, 0);
    refuseMany(replacement, count);
    return count;
  }

  /** Changes pieces of texts, where all that is formatted stays so. */
  replaceTexts(replacement: Replacement): void {
    const after = withoutMarks(this.#read(replacement.after));
    for (const { part, id, pieces } of this.#findTexts(replacement)) {
      const text = pieces.join(after);
      this.#texts.get(part)!.set(id, withoutBold(text));
      this.#edits.set(part, (this.#edits.get(part) ?? new Map<string, string>()).set(id, text));
      this.#changed.add(part);
    }
    // A later change of the same text would not know of it.
    if (after.includes(BOLD)) this.#settleTexts();
  }

  /** Answers whether anything has changed. */
  write(): boolean {
    this.#settleTexts();
    for (const { path, document } of this.#changed) writeXmlPart(this.#file.zip, path, document);
    return this.#changed.size > 0;
  }
}
