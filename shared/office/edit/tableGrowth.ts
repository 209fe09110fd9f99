import type { Document, Element } from '@xmldom/xmldom';
import { type CellPlace, columnLetters, findCellPlace, parseCellRange } from '../cells/cellRefs.ts';
import { SUMMARY } from '../cells/totalLabels.ts';
import { findReferences } from '../formulas/formulaSyntax.ts';
import { readTable, spellOutTables } from '../formulas/tableNames.ts';
import { childElements, xmlElements, xmlText } from '../xmlParts.ts';

type Range = ReturnType<typeof parseCellRange>;

/**
 * Whether a formula right under a table sums it up, so that inside it would count itself. What also
 * reads its own row, such as a share or a rank, belongs to that row unless it adds up its own column.
 */
function sumsUp(formula: string, place: CellPlace, table: Range, sheet: string): boolean {
  const [row, column] = place;
  const [[top, left], [, right]] = table;
  const read = findReferences(formula).filter((one) => (one.sheet ?? sheet) === sheet);
  const isOfRow =
    /\[#This Row]/i.test(formula) ||
    read.some(({ first, last }) => first.row <= row && row <= last.row);
  // The next number of a list, and what is looked up for this row.
  if (/\)\s*\+\s*1\b(?!\.)/.test(formula)) return false;
  if (isOfRow && /(?:LOOKUP|INDEX)\(/i.test(formula)) return false;
  return read.some(({ isRange, first, last }) => {
    const isOfTable =
      isRange && first.row < row && top < last.row && first.column <= right && left <= last.column;
    const isOwnColumn = first.column <= column && column <= last.column;
    // `B$2:B9` is written to grow with each row.
    const isRunning = first.isRowFixed && !last.isRowFixed;
    return isOfTable && (!isOfRow || (isOwnColumn && !isRunning));
  });
}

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
  const rows = new Map(
    xmlElements(sheet, 'row').map((row) => [Number(row.getAttribute('r')), row]),
  );
  const merged = rangesOf(xmlElements(sheet, 'mergeCell'));
  return tables.filter((part) => {
    const table = part.documentElement!;
    if (Number(table.getAttribute('totalsRowCount')) > 0) return false;
    const range = parseCellRange(table.getAttribute('ref') ?? '');
    const [[top, left], [last, right]] = range;
    const named = new Map(readTable(part, sheetName));
    const others = rangesOf(
      tables.filter((one) => one !== part).map((one) => one.documentElement!),
    );

    const isNewRow = (row: number) => {
      const filled = childElements(rows.get(row) ?? table, 'c').flatMap((cell) => {
        const reference = cell.getAttribute('r') ?? '';
        const column = findCellPlace(reference)?.[1] ?? 0;
        const isFilled = left <= column && column <= right && childElements(cell).length > 0;
        return isFilled ? { cell, reference, column } : [];
      });
      // A number or a date may stand before it, also as a text.
      const label = filled
        .map(({ cell }) => xmlText(cell))
        .find((text) => SUMMARY.test(text) || /^\D+$/.test(text));
      return (
        filled.length >= Math.min(2, right - left + 1) &&
        filled.every(({ reference }) => isEdited(reference)) &&
        !SUMMARY.test(label ?? '') &&
        !filled.some(({ cell, column }) => {
          const [formula] = childElements(cell, 'f');
          const text = spellOutTables(formula?.textContent ?? '', row, named);
          return sumsUp(text, [row, column], range, sheetName);
        }) &&
        ![...merged, ...others].some((other) => overlap(other, row, range))
      );
    };

    let bottom = last;
    while (isNewRow(bottom + 1)) bottom += 1;
    const grown = `${columnLetters(left)}${top}:${columnLetters(right)}${bottom}`;
    for (const element of [table, ...childElements(table, 'autoFilter')]) {
      if (bottom > last) element.setAttribute('ref', grown);
    }
    return bottom > last;
  });
}
