import type { Document, Element } from '@xmldom/xmldom';
import { columnLetters, parseCellRange } from '../cells/cellRefs.ts';
import { readTable } from '../formulas/tableNames.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { SheetCells } from './sheetCells.ts';
import { isTotal, rowCells } from './totalRows.ts';

type Range = ReturnType<typeof parseCellRange>;

const overlap = ([[top, left], [bottom, right]]: Range, row: number, other: Range) =>
  top <= row && row <= bottom && left <= other[1][1] && other[0][1] <= right;

const rangesOf = (elements: readonly Element[]) =>
  elements.map((element) => parseCellRange(element.getAttribute('ref') ?? ''));

/**
 * Takes the rows that edits have put right under a table into it, as spreadsheets do, so that its
 * totals count them. A note or a row of totals stays outside. Answers the tables that have grown.
 */
export function growTables(
  sheet: Document,
  sheetName: string,
  tables: readonly Document[],
  isEdited: (reference: string) => boolean,
): Document[] {
  if (tables.length === 0) return [];
  const cells = new SheetCells(sheetName, sheet, []);
  const others = rangesOf([
    ...xmlElements(sheet, 'mergeCell'),
    ...tables.map((table) => table.documentElement!),
  ]);
  return tables.filter((part) => {
    const table = part.documentElement!;
    if (Number(table.getAttribute('totalsRowCount')) > 0) return false;
    const range = parseCellRange(table.getAttribute('ref') ?? '');
    const [[top, left], [last, right]] = range;
    const named = new Map(readTable(part, sheetName));

    const isNewRow = (row: number) => {
      const columns = Array.from(cells.kinds(row).keys()).filter(
        (column) => left <= column && column <= right,
      );
      return (
        columns.length >= Math.min(2, right - left + 1) &&
        columns.every((column) => isEdited(columnLetters(column) + row)) &&
        !isTotal(rowCells(cells, row, columns, named), sheetName, top, [left, right]) &&
        !others.some((other) => overlap(other, row, range))
      );
    };

    let bottom = last;
    while (isNewRow(bottom + 1)) bottom += 1;
    const grown = `${columnLetters(left)}${top}:${columnLetters(right)}${bottom}`;
    for (const element of [table, ...childElements(table, 'autoFilter')]) {
      element.setAttribute('ref', grown);
    }
    return bottom > last;
  });
}
