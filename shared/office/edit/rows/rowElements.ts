/** Takes rows out of a sheet, or puts empty ones in that look like those of their list. */
import type { Element } from '@xmldom/xmldom';
import { LAST_ROW } from '../../cells/cellRefs.ts';
import { childElements } from '../../xmlParts.ts';
import { createRowLike } from '../newCellLooks.ts';
import type { ListPlace } from './listOfNewRows.ts';
import type { RowChange } from './rowNumbers.ts';
import { rowNumber, type SheetCells } from '../sheetCells.ts';

function setNumber(row: Element, number: number): Element {
  row.setAttribute('r', String(number));
  for (const cell of childElements(row, 'c')) {
    cell.setAttribute('r', cell.getAttribute('r')!.replace(/\d+/, String(number)));
  }
  return row;
}

export function moveRows(cells: SheetCells, change: RowChange, place?: ListPlace): void {
  const rows = Array.from(cells.rows.values());
  const [{ first, last }] = change.blocks as [{ first: number; last: number }];
  const bottom = Math.max(first - 1, ...rows.slice(-1).map(rowNumber));
  if (change.isInsertion && bottom + last - first >= LAST_ROW) {
    throw new Error('No row can come there: the sheet is full.');
  }
  const [top] = rows;
  if (!top) return;
  const next = rows.find((row) => rowNumber(row) >= first) ?? null;
  const sheetData = top.parentNode!;
  const added: Element[] = [];
  for (let row = first; place && row <= last; row++) {
    const model = cells.rows.get(place.modelOf(row));
    if (model) added.push(setNumber(createRowLike(model), row));
  }
  for (const row of rows) {
    if (change.isGone(rowNumber(row))) sheetData.removeChild(row);
    else if (rowNumber(row) >= first) setNumber(row, change.after(rowNumber(row)));
  }
  for (const row of added) sheetData.insertBefore(row, next);
}
