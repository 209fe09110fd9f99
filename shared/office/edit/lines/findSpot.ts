import type { Element } from '@xmldom/xmldom';
import { rowsOf } from '../../preview/blockReader.ts';
import { xmlElements } from '../../xmlParts.ts';
import type { LineForm } from './lineForm.ts';
import { isBlank } from './gaps.ts';
import { elementAfter } from './neighbours.ts';
import { roleOf, type ShownLine, type ShownPart } from './shownLines.ts';
import { tableOf } from './tableCells.ts';

/** The lines between which a new one comes. With none above, it goes with the one below. */
export interface Between {
  readonly above: ShownLine | undefined;
  readonly below: ShownLine | undefined;
  /** The new line that follows it. */
  readonly next?: LineForm | undefined;
}

/** A new paragraph comes behind `place` or before it. */
export interface Spot {
  readonly place: Element;
  readonly isBehind: boolean;
}

const shapeOf = (paragraph: Element): Element => {
  let node = paragraph.parentNode as Element;
  while (node.parentNode && node.localName !== 'sp') node = node.parentNode as Element;
  return node;
};

/** On a slide, titles and texts lie in boxes of their own. */
function findSlideSpot(wanted: LineForm, { above, below }: Between, part: ShownPart): Spot {
  const line = (above ?? below)!;
  const isUnderTitle = above?.form.heading && roleOf(shapeOf(above.element)) !== 'subTitle';
  if (wanted.heading && (isUnderTitle || !above?.form.heading)) {
    throw new Error(
      'A slide has one title. Write the line without "#", or add a slide with copy_slide.',
    );
  }
  if (line.form.cells) {
    throw new Error(
      'No text can be added beside the table of a slide. Add it to another text there.',
    );
  }
  if (!isUnderTitle) return { place: line.element, isBehind: !!above };
  const bodies = xmlElements(part.document, 'sp').filter((shape) =>
    /^(?:body|obj|subTitle)?$/.test(roleOf(shape) ?? 'none'),
  );
  const [place] = bodies.flatMap((shape) => xmlElements(shape, 'p'));
  if (place) return { place, isBehind: false };
  throw new Error(
    `There is no text box under ${JSON.stringify(above.text)}. Add the line to another text of the slide.`,
  );
}

export function findSpot(wanted: LineForm, between: Between, part: ShownPart): Spot {
  if (part.isSlide) return findSlideSpot(wanted, between, part);
  const { above, below } = between;
  const [over, under] = [above, below].map((line) =>
    line?.form.cells ? tableOf(line.element) : line?.element,
  );
  const isInside = above?.form.cells
    ? rowsOf(over!).at(-1) !== above.element
    : !above && !!below?.form.cells && rowsOf(under!)[0] !== below.element;
  if (isInside) {
    throw new Error('Between two rows only a row can be added.');
  }
  if (!over) return { place: under!, isBehind: false };
  // The blank paragraph under a table belongs to it.
  const next = above!.form.cells && elementAfter(over);
  return { place: next && isBlank(next) ? next : over, isBehind: true };
}
