/** What keeps lines apart: blank paragraphs, and the ends of pages. */
import type { Element } from '@xmldom/xmldom';
import { markedText, xmlElements } from '../../xmlParts.ts';
import { paragraphLike } from './copiedLooks.ts';
import { isSentence } from './findModel.ts';
import type { Between, Spot } from './findSpot.ts';
import type { LineForm } from './lineForm.ts';
import {
  elementAfter,
  elementBefore,
  holdsPageEnd,
  insertBefore,
  insertBehind,
} from './neighbours.ts';
import { addChild, setAttribute } from './settings.ts';
import type { ShownLine } from './shownLines.ts';

/** What a reader sees in a paragraph besides its text. */
const SEEN = 'drawing pict object AlternateContent fldChar fld sdt oMath'.split(' ');

const isEmpty = (element: Element) =>
  element.localName === 'p' &&
  !markedText(element).trim() &&
  !SEEN.some((name) => xmlElements(element, name).length > 0);

/** A paragraph that only keeps others apart. */
export const isBlank = (element: Element | undefined): boolean =>
  !!element &&
  isEmpty(element) &&
  ['br', 'sectPr'].every((name) => xmlElements(element, name).length === 0);

/** A paragraph that only begins a new page. */
export const isPageBreak = (element: Element | undefined): boolean =>
  isPageEnd(element) && xmlElements(element!, 'sectPr').length === 0;

/** A paragraph that only begins a new page or ends a section. */
export const isPageEnd = (element: Element | undefined): boolean =>
  !!element &&
  isEmpty(element) &&
  (holdsPageEnd(element) || xmlElements(element, 'sectPr').length > 0);

/** What sets a paragraph off from the one above. A blank one under a table belongs there. */
function findGap(paragraph: Element, withPageEnds = false): Element | undefined {
  const gap = elementBefore(paragraph);
  if (!gap || (withPageEnds && isPageEnd(gap))) return gap;
  return isBlank(gap) && elementBefore(gap)?.localName === 'p' ? gap : undefined;
}

function copyGap(gap: Element): Element {
  const copy = paragraphLike(gap, '');
  if (isPageEnd(gap)) setAttribute(addChild(addChild(copy, 'r'), 'br'), 'type', 'page');
  return copy;
}

interface Apart {
  /** This sets the new line off, unless it comes to the edge of the text. */
  readonly gap: Element | undefined;
  /** The new line comes before the end of the page above. */
  readonly passesPageEnds: boolean;
}

/** What ends the page above each chapter. A single one may only follow a cover. */
function findPageEnd(lines: readonly ShownLine[], { heading }: LineForm): Element | undefined {
  const ends = lines
    .filter(({ form }) => heading > 0 && form.heading === heading)
    .map(({ element }) => elementBefore(element))
    .filter(isPageEnd);
  return ends.length > 1 ? ends[0] : undefined;
}

export function findApart(
  lines: readonly ShownLine[],
  wanted: LineForm,
  { above, below }: Between,
  model: ShownLine | undefined,
): Apart {
  const pageEnd = findPageEnd(lines, wanted);
  // A name under a letter is set off, but not from what follows it.
  const isClose =
    model === above && [wanted, above?.form].every((one) => one && !one.label && !isSentence(one));
  return {
    gap: pageEnd ?? (model && !isClose ? findGap(model.element) : undefined),
    // What belongs to the chapter above stays on its page.
    passesPageEnds:
      !!pageEnd ||
      (!!below?.form.heading && (!wanted.heading || wanted.heading > below.form.heading)),
  };
}

export function insertApart(
  paragraph: Element,
  { place, isBehind }: Spot,
  { gap, passesPageEnds }: Apart,
): void {
  if (isBehind) {
    const next = elementAfter(place);
    insertBehind(place, paragraph);
    const isOpen = !next || isBlank(next) || next.localName === 'sectPr';
    if (gap && (isOpen || isPageEnd(gap))) insertBefore(paragraph, copyGap(gap));
    return;
  }
  let at = place;
  for (let above = findGap(at, passesPageEnds); above; above = findGap(at, passesPageEnds))
    at = above;
  const above = elementBefore(at);
  if (passesPageEnds && above?.localName === 'p' && !isPageEnd(gap)) insertBehind(above, paragraph);
  else insertBefore(at, paragraph);
  if (gap && above) insertBefore(paragraph, copyGap(gap));
}
