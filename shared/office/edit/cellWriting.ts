import type { Element } from '@xmldom/xmldom';
import { parseCellRef } from '../cells/cellRefs.ts';
import { childElements } from '../xmlParts.ts';
import { createLike, preserveSpace } from './xmlWriting.ts';

/** The child numbered `number`; a missing one is made in its place among the others. */
function findOrInsert(
  parent: Element,
  localName: string,
  reference: string,
  numberOf: (reference: string) => number,
): [child: Element, isNew: boolean] {
  const wanted = numberOf(reference);
  const children = childElements(parent);
  const numbers = children.map((child) =>
    child.localName === localName ? numberOf(child.getAttribute('r') ?? '') : Infinity,
  );
  const known = children[numbers.indexOf(wanted)];
  if (known) return [known, false];
  const child = createLike(parent, localName);
  child.setAttribute('r', reference);
  parent.insertBefore(child, children[numbers.findIndex((number) => number > wanted)] ?? null);
  return [child, true];
}

/** What a sheet says of whole columns. */
export const listColumns = (sheetData: Element): Element[] =>
  childElements(sheetData.parentNode!, 'cols').flatMap((list) => childElements(list, 'col'));

/** The style in which an office program shows a cell that is not stored. */
function findInheritedStyle(sheetData: Element, row: Element, column: number): string | null {
  if (/^(?:1|true)$/.test(row.getAttribute('customFormat') ?? '')) return row.getAttribute('s');
  const columns = listColumns(sheetData).find(
    (range) =>
      Number(range.getAttribute('min')) <= column && column <= Number(range.getAttribute('max')),
  );
  return columns?.getAttribute('style') ?? null;
}

export function findOrCreateCell(sheetData: Element, reference: string): [Element, isNew: boolean] {
  const [rowNumber, column] = parseCellRef(reference);
  const [row] = findOrInsert(sheetData, 'row', String(rowNumber), Number);
  const [cell, isNew] = findOrInsert(row, 'c', reference, (own) => parseCellRef(own)[1]);
  if (isNew) {
    row.removeAttribute('spans');
    const style = findInheritedStyle(sheetData, row, column);
    if (style && style !== '0') cell.setAttribute('s', style);
  }
  return [cell, isNew];
}

/** That of the row right above, if it is stored. */
export function findCellAbove(cell: Element): Element | undefined {
  const [row, column] = parseCellRef(cell.getAttribute('r') ?? '');
  let above = cell.parentNode!.previousSibling;
  while (above && above.nodeType !== above.ELEMENT_NODE) above = above.previousSibling;
  if (!above || Number((above as Element).getAttribute('r')) !== row - 1) return undefined;
  return childElements(above, 'c').find(
    (other) => parseCellRef(other.getAttribute('r') ?? '')[1] === column,
  );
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
