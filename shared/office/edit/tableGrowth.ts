import type { Document, Element } from '@xmldom/xmldom';
import { columnLetters, findCellPlace, parseCellRange } from '../cells/cellRefs.ts';
import { TOTAL } from '../cells/totalLabels.ts';
import { childElements, xmlElements, xmlText } from '../xmlParts.ts';

/** Whether a formula works out a column that it stands under, or whole columns of a table. */
function isTotal(formula: string, column: number): boolean {
  const letters = columnLetters(column);
  const ownColumn = new RegExp(
    String.raw`(?<![!$\w])\$?${letters}\$?\d*:\$?${letters}(?![A-Z])`,
    'i',
  );
  return ownColumn.test(formula) || (formula.includes('[') && !/\[(?:#This Row|@)/i.test(formula));
}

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
      return (
        filled.length >= Math.min(2, right - left + 1) &&
        filled.every(({ reference }) => isEdited(reference)) &&
        !filled.some(({ cell, column }) => {
          const [formula] = childElements(cell, 'f');
          return formula ? isTotal(formula.textContent ?? '', column) : TOTAL.test(xmlText(cell));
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
