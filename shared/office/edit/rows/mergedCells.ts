/** Merged cells of a list: the name of a group over its rows, and wide cells in each row. */
import type { Document, Element } from '@xmldom/xmldom';
import { columnLetters, parseCellRange } from '../../cells/cellRefs.ts';
import { childElements, xmlElements } from '../../xmlParts.ts';
import { findOrCreateCell } from '../cellWriting.ts';
import type { ListPlace, NewCell, NewRows } from './listOfNewRows.ts';
import type { RowChange } from './rowNumbers.ts';
import type { SheetCells } from '../sheetCells.ts';

const coveredError = ({ row, column }: NewCell) =>
  new Error(`Leave out ${columnLetters(column)}${row}: a merged cell covers it.`);

/** New rows are merged like those that they take after, and join a merged group that ends above. */
export function mergeNewRows(sheet: Document, { below, count, given }: NewRows, place: ListPlace) {
  for (const merge of xmlElements(sheet, 'mergeCell')) {
    const range = merge.getAttribute('ref') ?? '';
    const [[top, left], [bottom, right]] = parseCellRange(range);
    const within = given.find(({ column }) => left <= column && column <= right);
    if (within && top <= below && below + count < bottom) throw coveredError(within);
    if (bottom === below && top < bottom) {
      const next = given.find(({ column }) => column === left)?.row ?? below + count + 1;
      merge.setAttribute('ref', range.replace(/\d+$/, String(next - 1)));
    }
    if (top !== bottom) continue;
    for (let row = below + 1; row <= below + count; row++) {
      const model = place.modelOf(row);
      if (top !== (model > below ? model + count : model)) continue;
      const covered = given.find(
        (cell) => cell.row === row && left < cell.column && cell.column <= right,
      );
      if (covered) throw coveredError(covered);
      const copy = merge.cloneNode(false) as Element;
      copy.setAttribute('ref', range.replace(/\d+/g, String(row)));
      merge.parentNode!.appendChild(copy);
    }
  }
  for (const list of xmlElements(sheet, 'mergeCells')) {
    list.setAttribute('count', `${childElements(list).length}`);
  }
}

/** A merged group keeps its content when its first rows go. Answers where it lies now, as `heirs`. */
export function keepMerged(sheet: Document, cells: SheetCells, change: RowChange) {
  const kept = new Map<string, number>();
  const [sheetData] = xmlElements(sheet, 'sheetData');
  for (const merge of xmlElements(sheet, 'mergeCell')) {
    const [[top, left], [bottom]] = parseCellRange(merge.getAttribute('ref') ?? '');
    if (!change.isGone(top)) continue;
    let next = top;
    while (next <= bottom && change.isGone(next)) next += 1;
    const first = cells.in(top).get(left);
    if (next > bottom || !first || !cells.rows.has(next)) continue;
    const place = columnLetters(left) + next;
    // Some programs store no covered cells.
    const [covered] = findOrCreateCell(sheetData!, place);
    covered.parentNode!.replaceChild(first, covered);
    first.setAttribute('r', place);
    kept.set(`${left} ${top}`, change.after(top));
  }
  return kept;
}
