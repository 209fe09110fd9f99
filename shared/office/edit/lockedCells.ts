import type { Document } from '@xmldom/xmldom';
import { type CellPlace, columnLetters, parseCellRange } from '../cells/cellRefs.ts';
import { xmlElements } from '../xmlParts.ts';

const MOST_LOCKED_CELLS = 100_000;
/** The results of these formulas fill a range, though only its first cell holds them. */
const RANGE_FORMULA = /^(?:array|dataTable)$/;

function listCells([top, left]: CellPlace, [bottom, right]: CellPlace, known: number): string[] {
  const width = right - left + 1;
  const count = Math.max(0, bottom - top + 1) * Math.max(0, width);
  if (!(count <= MOST_LOCKED_CELLS) || known > MOST_LOCKED_CELLS) {
    throw new Error('合并区域过大，请在 Excel 中编辑。');
  }
  return Array.from(
    { length: count },
    (_, index) => columnLetters(left + (index % width)) + (top + Math.floor(index / width)),
  );
}

/** Once protection is taken off, a sheet may still say what it would allow. */
export const isProtected = (sheet: Document): boolean =>
  xmlElements(sheet, 'sheetProtection').some((one) =>
    /^(?:1|true)$/.test(one.getAttribute('sheet') ?? ''),
  );

/** The references of the cells that must not change for where they lie, whatever they hold. */
export function findLockedCells(sheet: Document, tables: readonly Document[]): Set<string> {
  const locked = new Set<string>();
  // Repeats count, since a range that is named a thousand times would be walked a thousand times.
  let count = 0;
  const lock = (first: CellPlace, last: CellPlace, skipped = 0) => {
    for (const reference of listCells(first, last, count).slice(skipped)) {
      locked.add(reference);
      count += 1;
    }
  };
  const formulas = xmlElements(sheet, 'f').filter((formula) =>
    RANGE_FORMULA.test(formula.getAttribute('t') ?? ''),
  );
  for (const area of [...xmlElements(sheet, 'mergeCell'), ...formulas]) {
    const range = area.getAttribute('ref');
    if (range) lock(...parseCellRange(range), 1);
  }
  // A table's own part repeats its headings and its totals; Excel calls a difference damage.
  // Its alternative text stands in an element called table, too.
  for (const table of tables.map((part) => part.documentElement!)) {
    const [[top, left], [bottom, right]] = parseCellRange(table.getAttribute('ref') ?? '');
    if (table.getAttribute('headerRowCount') !== '0') lock([top, left], [top, right]);
    if (Number(table.getAttribute('totalsRowCount')) > 0) lock([bottom, left], [bottom, right]);
  }
  return locked;
}
