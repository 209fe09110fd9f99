import type { Element } from '@xmldom/xmldom';
import { parseCellRef } from '../cellRefs.ts';
import { childElements } from '../xmlParts.ts';
import { numberTyped } from './amounts.ts';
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

/** The style in which an office program shows a cell that is not stored. */
function findInheritedStyle(sheetData: Element, row: Element, column: number): string | null {
  if (/^(?:1|true)$/.test(row.getAttribute('customFormat') ?? '')) return row.getAttribute('s');
  const columns = childElements(sheetData.parentNode!, 'cols')
    .flatMap((list) => childElements(list, 'col'))
    .find(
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

/** The cell keeps its style, whose format has these `marks`. */
export function writeCell(cell: Element, text: string, marks: string): void {
  for (const old of [...childElements(cell, 'v'), ...childElements(cell, 'is')]) {
    cell.removeChild(old);
  }
  cell.removeAttribute('t');
  if (!text) return;
  const number = numberTyped(text, marks);
  const value = createLike(cell, number === undefined ? 'is' : 'v');
  if (number === undefined) {
    const inner = createLike(cell, 't');
    preserveSpace(inner);
    // What looks like the number of a character would be read as that character.
    inner.textContent = text.replace(/_(?=x[\dA-F]{4}_)/gi, '_x005F_');
    value.appendChild(inner);
    cell.setAttribute('t', 'inlineStr');
  } else value.textContent = number;
  cell.insertBefore(value, cell.firstChild);
}
