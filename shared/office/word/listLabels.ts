/** The numbers and bullets that Word works out for itself. They stand in no text. */
import type { Document, Element } from '@xmldom/xmldom';
import { showSymbol } from '../symbolFonts.ts';
import { childElements, xmlAttributeByLocalName, xmlElements } from '../xmlParts.ts';
import { spellNumber } from './countingNumbers.ts';

const BULLET = '•';
const MOST_LEVELS = 9;

interface ListLevel {
  readonly start: number;
  readonly spelling: string;
  /** "%1" stands for the number of the first level, and so on. */
  readonly pattern: string;
  readonly font: string;
  /** The style whose paragraphs lie on this level by themselves. */
  readonly style: string;
  /** The level begins anew after a paragraph on a level above this one. */
  readonly restartsBelow: number | undefined;
  readonly isAllDigits: boolean;
}

/** Several lists may count on together. */
interface ListKind {
  readonly levels: ReadonlyMap<number, ListLevel>;
  readonly counts: (number | undefined)[];
}

interface List extends ListKind {
  /** By level, where a list begins by itself although it counts on with others. */
  readonly ownStarts: Map<number, number>;
}

const settingIn = (parent: Element | undefined, name: string) =>
  parent && childElements(parent, name)[0];
const valueIn = (parent: Element | undefined, name: string) =>
  xmlAttributeByLocalName(settingIn(parent, name), 'val');
const numberIn = (parent: Element, name: string) => {
  const value = valueIn(parent, name);
  return value === '' ? undefined : Number(value);
};

function readLevel(level: Element): ListLevel {
  const fonts = settingIn(settingIn(level, 'rPr'), 'rFonts');
  return {
    start: numberIn(level, 'start') ?? 0,
    spelling: valueIn(level, 'numFmt') || 'decimal',
    pattern: valueIn(level, 'lvlText'),
    font: xmlAttributeByLocalName(fonts, 'ascii') || xmlAttributeByLocalName(fonts, 'hAnsi'),
    style: valueIn(level, 'pStyle'),
    restartsBelow: numberIn(level, 'lvlRestart'),
    isAllDigits: settingIn(level, 'isLgl') !== undefined,
  };
}

const readLevels = (parent: Element) =>
  childElements(parent, 'lvl').map(
    (level) => [Number(xmlAttributeByLocalName(level, 'ilvl')), readLevel(level)] as const,
  );

export function showBullet(pattern: string, font: string): string {
  const sign = pattern.trim();
  if (!sign) return '';
  // A character that the font has no place for is shown as itself.
  const picture = /^[!-\u00FF\uF020-\uF0FF]/.test(sign) && showSymbol(font, sign.charCodeAt(0));
  if (picture) return picture;
  // Some fonts have a ring in the place of this letter, and it is meant as one.
  if (sign === 'o') return '◦';
  return /^[\uE000-\uF8FF]/.test(sign) ? BULLET : sign;
}

export class ListLabels {
  readonly #lists = new Map<string, List>();

  constructor(numbering: Document | null) {
    if (!numbering) return;
    const kinds = xmlElements(numbering, 'abstractNum');
    const found = new Map<string, ListKind>();
    for (const kind of kinds) {
      const link = valueIn(kind, 'numStyleLink');
      const source = (link && kinds.find((other) => valueIn(other, 'styleLink') === link)) || kind;
      const id = xmlAttributeByLocalName(kind, 'abstractNumId');
      found.set(id, { levels: new Map(readLevels(source)), counts: [] });
    }
    for (const list of xmlElements(numbering, 'num')) {
      const kind = found.get(valueIn(list, 'abstractNumId'));
      if (!kind) continue;
      const changes = childElements(list, 'lvlOverride');
      const starts = changes.flatMap((change) => {
        const start = numberIn(change, 'startOverride');
        const level = Number(xmlAttributeByLocalName(change, 'ilvl'));
        return start === undefined ? [] : [[level, start] as const];
      });
      this.#lists.set(xmlAttributeByLocalName(list, 'numId'), {
        levels: new Map([...kind.levels, ...changes.flatMap(readLevels)]),
        counts: kind.counts,
        ownStarts: new Map(starts),
      });
    }
  }

  levelOfStyle(listId: string, style: string): number | undefined {
    const levels = Array.from(this.#lists.get(listId)?.levels ?? []);
    return levels.find(([, level]) => level.style === style)?.[0];
  }

  /** The label of the next paragraph on this level. Paragraphs must come in their order. */
  next(listId: string, depth: number): string {
    const list = this.#lists.get(listId);
    const level = list?.levels.get(depth);
    if (!list || !level) return '';
    const { counts, levels, ownStarts } = list;
    const last = counts[depth];
    counts[depth] = ownStarts.get(depth) ?? (last === undefined ? level.start : last + 1);
    ownStarts.delete(depth);
    for (let below = depth + 1; below < MOST_LEVELS; below += 1) {
      if (depth < (levels.get(below)?.restartsBelow ?? below)) counts[below] = undefined;
    }
    if (level.spelling === 'bullet') return showBullet(level.pattern, level.font);
    return level.pattern
      .replace(/%([1-9])/g, (_, place: string) => {
        const above = levels.get(Number(place) - 1);
        const count = counts[Number(place) - 1] ?? above?.start ?? 1;
        return spellNumber(count, level.isAllDigits ? 'decimal' : (above?.spelling ?? 'decimal'));
      })
      .trim();
  }
}
