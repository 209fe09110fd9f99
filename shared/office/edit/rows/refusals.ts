/** Refuses rows that can't come or go without damage. */
import type { Document } from '@xmldom/xmldom';
import { columnLetters, parseCellRange } from '../../cells/cellRefs.ts';
import { xmlElements } from '../../xmlParts.ts';
import { touches, type RowChange } from './rowNumbers.ts';
import type { NewRows } from './listOfNewRows.ts';
import { findReadInRow, findSummed, type SheetCells } from '../sheetCells.ts';
import type { Workbook } from './workbook.ts';

/** A table keeps its heading, its totals and one row, and a pivot table stays as it is. */
export function checkTables({ parts, owners }: Workbook, path: string, change: RowChange): void {
  for (const [name, owner] of owners) {
    const part = owner === path ? parts.get(name)?.documentElement : undefined;
    if (part?.localName === 'table' && !change.isInsertion) {
      const [[top], [bottom]] = parseCellRange(part.getAttribute('ref') ?? '');
      const first = top + Number(part.getAttribute('headerRowCount') ?? 1);
      const last = bottom - Number(part.getAttribute('totalsRowCount') ?? 0);
      const cutsEdge = touches(change, top, first - 1) || touches(change, last + 1, bottom);
      if (cutsEdge || change.after(first) === change.after(last + 1)) {
        throw new Error('Nothing was removed: a table keeps its heading, its totals and one row.');
      }
    }
    const [pivot] = part?.localName === 'pivotTableDefinition' ? xmlElements(part, 'location') : [];
    if (!pivot) continue;
    const [[top], [bottom]] = parseCellRange(pivot.getAttribute('ref') ?? '');
    // Its filters stand above it, with an empty row between.
    const filters = Number(pivot.getAttribute('rowPageCount'));
    if (touches(change, top - (filters && filters + 1), bottom)) {
      throw new Error('No row can come or go there: a pivot table lies there.');
    }
  }
}

/** Beside a total of old and new rows, nobody knows which of the new ones older totals should count. */
export function checkTotals(cells: SheetCells, { below, given }: NewRows): void {
  const total = given.find(({ row, column, text }) => {
    const summed = findSummed(text, column);
    return (
      summed?.last === row - 1 &&
      summed.first <= below &&
      below < summed.last &&
      !summed.isRunning &&
      !cells.formula(below, column)
    );
  });
  if (!total) return;
  throw new Error(
    `Nothing was added: ${columnLetters(total.column)}${total.row} sums up old rows and new ones. Add ` +
      'the new ones first, and then the total in a call of its own.',
  );
}

/** A total may stand some empty rows below its list: what comes among these would count nowhere. */
export function checkGap(cells: SheetCells, { below, given }: NewRows): void {
  const columns = new Set(given.map((cell) => cell.column));
  for (const column of cells.kinds(below + 1).keys()) {
    const last = findSummed(cells.formula(below + 1, column), column)?.last ?? below;
    // The total may be that of a column which formulas fill.
    const isEntry = columns.size > 1 && [...columns].every((one) => cells.kinds(last).has(one));
    if (!columns.has(column) && !isEntry) continue;
    const gap = Array.from({ length: below - last }, (_, index) => last + 1 + index);
    if (gap.length === 0 || gap.some((row) => cells.kinds(row).size > 0)) continue;
    throw new Error(
      `Nothing was added: the list ends in row ${last}. Add the rows below that one.`,
    );
  }
}

/** The columns between the formulas of a row and what they read there: these belong together. */
function findJoined(cells: SheetCells, row: number): Set<number> {
  const joined = new Set<number>();
  for (const column of cells.kinds(row).keys()) {
    const read = findReadInRow(cells.formula(row, column), row);
    const columns = [column, ...read.flatMap(({ first, last }) => [first.column, last.column])];
    for (let one = Math.min(...columns); one <= Math.max(...columns); one++) joined.add(one);
  }
  return joined;
}

/** A row may hold a line of another list, too, behind a column that is empty throughout. */
export function checkRemoval(sheet: Document, cells: SheetCells, change: RowChange): void {
  const rows = Array.from(cells.rows.keys());
  const inUse = new Set(rows.flatMap((row) => [...cells.kinds(row).keys()]));
  for (const merge of xmlElements(sheet, 'mergeCell')) {
    const [[top, left], [bottom, right]] = parseCellRange(merge.getAttribute('ref') ?? '');
    if (!touches(change, top, bottom)) continue;
    for (let column = left; column <= right; column++) inUse.add(column);
  }
  for (const row of rows.filter(change.isGone)) {
    const joined = findJoined(cells, row);
    const filled = [...cells.kinds(row)];
    const [other] =
      filled.find(([column, kind], index) => {
        const [before] = filled[index - 1] ?? [column];
        const between = Array.from({ length: column - before }, (_, step) => before + step);
        // Two lists may have a total in common, but each of them has its own texts.
        return between.some((one) => !inUse.has(one) && (kind === 'text' || !joined.has(one)));
      }) ?? [];
    if (other === undefined) continue;
    throw new Error(
      `Nothing was removed: ${columnLetters(other)}${row} seems to belong to another list beside. To ` +
        'remove the whole row, clear that part first; to remove only a part, move up what stands ' +
        'below it with set_cells.',
    );
  }
}
