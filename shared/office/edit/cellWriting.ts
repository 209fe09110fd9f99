import { Element, type Node } from '@xmldom/xmldom';
import { columnLetters, parseCellRef } from '../cells/cellRefs.ts';
import { childElements } from '../xmlParts.ts';
import { styleOf } from './cellStyles.ts';
import { createLike, preserveSpace } from './xmlWriting.ts';

/** Looks from the child `from` on. A missing one is made in its place among the others. */
function findOrInsert(
  parent: Element,
  localName: string,
  reference: string,
  numberOf: (reference: string) => number,
  from: Node | null = parent.firstChild,
): [child: Element, isNew: boolean] {
  const wanted = numberOf(reference);
  const numberAt = (node: Node) => {
    if (!(node instanceof Element)) return 0;
    return node.localName === localName ? numberOf(node.getAttribute('r') ?? '') : Infinity;
  };
  let next = from;
  while (next && numberAt(next) < wanted) next = next.nextSibling;
  if (next && numberAt(next) === wanted) return [next as Element, false];
  const child = createLike(parent, localName);
  child.setAttribute('r', reference);
  parent.insertBefore(child, next);
  return [child, true];
}

export const listColumns = (sheetData: Element): Element[] =>
  childElements(sheetData.parentNode!, 'cols').flatMap((list) => childElements(list, 'col'));

function findColumnStyle(sheetData: Element, column: number): string {
  const columns = listColumns(sheetData).find(
    (range) =>
      Number(range.getAttribute('min')) <= column && column <= Number(range.getAttribute('max')),
  );
  return columns?.getAttribute('style') || '0';
}

/** The style in which an office program shows a cell that is not stored. */
function findInheritedStyle(sheetData: Element, row: Element, column: number): string | null {
  const hasOwnStyle = /^(?:1|true)$/.test(row.getAttribute('customFormat') ?? '');
  return hasOwnStyle ? row.getAttribute('s') : findColumnStyle(sheetData, column);
}

/** A search for many cells is fast when each goes on from the last one, `before`, in its row or above. */
export function findOrCreateCell(
  sheetData: Element,
  reference: string,
  before?: Element,
): [Element, isNew: boolean] {
  const [rowNumber, column] = parseCellRef(reference);
  const from = before?.parentNode ?? undefined;
  const [row] = findOrInsert(sheetData, 'row', String(rowNumber), Number, from);
  const [cell, isNew] = findOrInsert(row, 'c', reference, (own) => parseCellRef(own)[1]);
  if (isNew) {
    row.removeAttribute('spans');
    const style = findInheritedStyle(sheetData, row, column);
    if (style && style !== '0') cell.setAttribute('s', style);
  }
  return [cell, isNew];
}

/** Whether a cell is empty and has no other style than its whole column. */
export function isUntouched(cell: Element): boolean {
  const [, column] = parseCellRef(cell.getAttribute('r') ?? '');
  const sheetData = cell.parentNode!.parentNode as Element;
  return !cell.hasChildNodes() && styleOf(cell) === findColumnStyle(sheetData, column);
}

type Side = 'previousSibling' | 'nextSibling';

function findElementBeside(element: Element, side: Side): Element | undefined {
  let next = element[side];
  while (next && next.nodeType !== next.ELEMENT_NODE) next = next[side];
  return (next ?? undefined) as Element | undefined;
}

function referenceBeside(cell: Element, down: number, right: number): string {
  const [row, column] = parseCellRef(cell.getAttribute('r') ?? '');
  return columnLetters(column + right) + (row + down);
}

const findInNextRow =
  (side: Side, down: number) =>
  (cell: Element): Element | undefined => {
    const row = findElementBeside(cell.parentNode as Element, side);
    const reference = referenceBeside(cell, down, 0);
    return row && childElements(row, 'c').findLast((one) => one.getAttribute('r') === reference);
  };

/** Both find nothing where the cell is not stored. */
export const findCellAbove = findInNextRow('previousSibling', -1);
export const findCellBelow = findInNextRow('nextSibling', 1);

/** Up to four cells above or below one, the nearest first. */
export function listNextCells(cell: Element, findNext: typeof findCellAbove): Element[] {
  const found: Element[] = [];
  for (let next = findNext(cell); next && found.length < 4; next = findNext(next)) found.push(next);
  return found;
}

export function findCellToLeft(cell: Element): Element | undefined {
  const left = findElementBeside(cell, 'previousSibling');
  return left?.getAttribute('r') === referenceBeside(cell, 0, -1) ? left : undefined;
}

export function findOrCreateCellToRight(cell: Element): Element {
  const reference = referenceBeside(cell, 0, 1);
  const next = findElementBeside(cell, 'nextSibling');
  if (next?.getAttribute('r') === reference) return next;
  const right = createLike(cell, 'c');
  right.setAttribute('r', reference);
  const row = cell.parentNode as Element;
  row.removeAttribute('spans');
  row.insertBefore(right, cell.nextSibling);
  return right;
}

/** Puts a formula, a number or a text into the cell, or nothing. It keeps its style. */
export function writeCell(cell: Element, kind: 'f' | 'v' | 'is', content: string): void {
  for (const old of childElements(cell)) {
    if (/^(?:f|v|is)$/.test(old.localName ?? '')) cell.removeChild(old);
  }
  // The last two tell more of what was there.
  for (const name of ['t', 'cm', 'vm']) cell.removeAttribute(name);
  if (!content) return;
  const child = createLike(cell, kind);
  if (kind === 'is') {
    const inner = createLike(cell, 't');
    preserveSpace(inner);
    // What looks like the number of a character would be read as that character.
    inner.textContent = content.replace(/_(?=x[\dA-F]{4}_)/gi, '_x005F_');
    child.appendChild(inner);
    cell.setAttribute('t', 'inlineStr');
  } else child.textContent = content;
  cell.insertBefore(child, cell.firstChild);
}
