/** Moves what lies over the cells: pictures, charts, controls and the boxes of comments. */
import type { Element } from '@xmldom/xmldom';
import { childElements } from '../../xmlParts.ts';
import { formulaAfter } from './whatFormulasRead.ts';
import { type RowChange, rowsAfter } from './rowNumbers.ts';

const numberIn = (corner: Element | undefined, name: string): Element | undefined =>
  corner ? childElements(corner, name)[0] : undefined;

/** Answers whether anything has changed. A picture goes with the last of its rows. */
export function moveAnchor(anchor: Element, change: RowChange): boolean {
  const [from, to] = ['from', 'to'].map((name) => childElements(anchor, name)[0]);
  const [top, bottom] = [numberIn(from, 'row'), numberIn(to, 'row')];
  const kind = anchor.getAttribute('editAs');
  if (!top || kind === 'absolute') return false;
  const endsAtEdge = Number(numberIn(to, 'rowOff')?.textContent) === 0;
  const first = Number(top.textContent) + 1;
  const last = Math.max(first, Number((bottom ?? top).textContent) + 1 - Number(endsAtEdge));
  const [start, end] = rowsAfter(change, first, last);
  if (start > end && childElements(anchor, 'pic').length > 0) {
    anchor.parentNode!.removeChild(anchor);
    return true;
  }
  const keepsSize = kind === 'oneCell' || start > end;
  const moved = keepsSize ? start - first : end - last;
  top.textContent = String(start - 1);
  if (bottom) bottom.textContent = String(Number(bottom.textContent) + moved);
  return moved !== 0;
}

/** Comments and old controls say in a part of their own where they lie, which is not always sound XML. */
export function moveShapes(vml: string, change: RowChange): string {
  const shiftOf = (row: number) => change.after(row + 1) - row - 1;
  return vml.replace(/<(\w+:)shape\b[^]*?<\/\1shape>/g, (shape) => {
    const cell = /(?<=<(?:\w+:)?Row>\s*)\d+/.exec(shape)?.[0];
    if (cell !== undefined && change.isGone(Number(cell) + 1)) return '';
    return shape
      .replace(/(?<=<(?:\w+:)?Row>\s*)\d+/, (row) => String(Number(row) + shiftOf(Number(row))))
      .replace(/(?<=<(?:\w+:)?Anchor>)[^<]+/, (anchor) => {
        const places = anchor.split(',').map(Number);
        const down = shiftOf(Number(cell ?? places[2]));
        return places
          .map((place, index) => (index % 4 === 2 ? Math.max(0, place + down) : place))
          .join(', ');
      })
      .replace(/(?<=<(?:\w+:)?Fmla(?:Link|Range)>)[^<]+/g, (text) =>
        formulaAfter(text, change, { sheet: change.sheet }),
      );
  });
}
