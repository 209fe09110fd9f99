/**
 * The bullets and numbers that PowerPoint works out for itself. Only those that a paragraph names
 * are known: what it takes from its layout shows no more than its level.
 */
import type { Document, Element } from '@xmldom/xmldom';
import { spellNumber } from './word/countingNumbers.ts';
import { showBullet } from './word/listLabels.ts';
import type { ParagraphLook } from './word/paragraphLooks.ts';
import { childElements, markedText, xmlElements, xmlParagraphs } from './xmlParts.ts';

/** The beginning of a way's name tells how it counts. */
const spellings = [
  ['arabic', 'decimal'],
  ['alphaLc', 'lowerLetter'],
  ['alphaUc', 'upperLetter'],
  ['romanLc', 'lowerRoman'],
  ['romanUc', 'upperRoman'],
  ['circleNum', 'decimalEnclosedCircle'],
  ['ea1', 'chineseCounting'],
] as const;

/**
 * The state of the numbering at one depth: the way it counts, the value it began with and the
 * value given last. The next paragraph goes on from it only if way and start are the same.
 */
interface Count {
  readonly way: string;
  readonly start: number;
  readonly number: number;
}

function spell({ way, number }: Count): string {
  // Only the beginning is compared, since the rest of the name holds the punctuation: arabicPeriod
  // spells 2 in decimal and ends as "2.". A way that fits no entry is spelled in decimal digits.
  const [, spelling = 'decimal'] = spellings.find(([start]) => way.startsWith(start)) ?? [];
  const text = spellNumber(number, spelling);
  if (way.endsWith('ParenBoth')) return `(${text})`;
  if (way.endsWith('ParenR')) return `${text})`;
  return way.endsWith('Period') ? `${text}.` : text;
}

function readBullet(settings: Element): string {
  const [bullet] = childElements(settings, 'buChar');
  if (!bullet) return '';
  const [font] = childElements(settings, 'buFont');
  return showBullet(bullet.getAttribute('char') ?? '', font?.getAttribute('typeface') ?? '');
}

/** The paragraphs of one text count together. */
function readLooks(paragraphs: readonly Element[]): [Element, ParagraphLook][] {
  const counts: (Count | undefined)[] = [];
  return paragraphs.map((paragraph) => {
    const [settings] = childElements(paragraph, 'pPr');
    const level = settings?.getAttribute('lvl') ?? '';
    // A level that is missing or not a single digit from 0 to 8 counts as 0, so the array of
    // counts stays short whatever the file says.
    const depth = /^[0-8]$/.test(level) ? Number(level) : 0;
    const [numbered] = settings ? childElements(settings, 'buAutoNum') : [];
    const last = counts[depth];
    // Forgets this depth and the deeper ones, so points under a new parent begin anew and a
    // paragraph without a number ends the numbering at its depth. The old count has to be taken
    // out before this.
    counts.length = depth;
    if (numbered) {
      const way = numbered.getAttribute('type') ?? '';
      const start = Number(numbered.getAttribute('startAt')) || 1;
      // With startAt 3, the first paragraph gets 3 and the next 4.
      const goesOn = last?.way === way && last.start === start;
      counts[depth] = { way, start, number: goesOn ? last.number + 1 : start };
    }
    const count = counts[depth];
    const label = count ? spell(count) : settings && readBullet(settings);
    return [paragraph, { ...(depth > 0 && { depth }), ...(label && { label }) }];
  });
}

export type SlideLooks = ReadonlyMap<Element, ParagraphLook>;

export function readSlideLooks(slide: Document): SlideLooks {
  // Paragraphs without text are dropped before counting, so an empty numbered one neither uses up
  // a number nor breaks the list.
  const texts = xmlElements(slide, 'txBody').map((text) =>
    childElements(text, 'p').filter((paragraph) => markedText(paragraph).trim()),
  );
  return new Map(texts.flatMap(readLooks));
}

/** A line for each paragraph that has a text. */
export function textOfSlide(slide: Document): string {
  // Paragraphs outside a txBody have no entry here and get no label.
  const looks = readSlideLooks(slide);
  return xmlParagraphs(slide)
    .map((paragraph) => [looks.get(paragraph)?.label, markedText(paragraph).trim()])
    .flatMap(([label, text]) => (text ? [label ? `${label} ${text}` : text] : []))
    .join('\n');
}
