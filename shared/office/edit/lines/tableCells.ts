/** Where the cells of a table lie, and which of them reach over others. */
import type { Element } from '@xmldom/xmldom';
import { cellsOf, columnsOf, rowsOf } from '../../preview/blockReader.ts';
import { markedText, xmlAttributeByLocalName, xmlParagraphs } from '../../xmlParts.ts';
import { withoutBold } from './boldText.ts';
import { settingIn } from './settings.ts';

/** Each cell by its first column. */
export function columnCells(row: Element): Map<number, Element> {
  let next = 0;
  return new Map(
    cellsOf(row).map((cell) => {
      const column = next;
      next += columnsOf(cell);
      return [column, cell];
    }),
  );
}

export function tableOf(row: Element): Element {
  let node = row.parentNode as Element;
  while (node.localName !== 'tbl') node = node.parentNode as Element;
  return node;
}

export const mergeOf = (cell: Element | undefined) =>
  settingIn(cell && settingIn(cell, 'tcPr'), 'vMerge');

/** Whether the cell above reaches over this one. */
export function isCovered(cell: Element | undefined): boolean {
  const merge = mergeOf(cell);
  return !!merge && xmlAttributeByLocalName(merge, 'val') !== 'restart';
}

/** The columns in which a merged cell begins in this row. */
export const groupStarts = (row: Element): number[] =>
  [...columnCells(row)].flatMap(([column, cell]) =>
    mergeOf(cell) && !isCovered(cell) ? column : [],
  );

/** A text where a cell above or beside reaches over this place can only repeat that of this cell. */
export function refuseCovered(row: Element, column: number, text: string): void {
  const rows = rowsOf(tableOf(row));
  const above = rows.slice(0, rows.indexOf(row)).findLast((one) => {
    return !isCovered(columnCells(one).get(column));
  });
  const over = above && columnCells(above).get(column);
  if (!text || (over && textOf(over) === text)) return;
  throw new Error(
    `${JSON.stringify(withoutBold(text))} has no cell of its own: it is merged with a neighbour. Leave it empty.`,
  );
}

/** The text of all paragraphs of a cell on one line. */
export const textOf = (cell: Element) =>
  xmlParagraphs(cell)
    .map((one) => markedText(one).trim())
    .join('');
