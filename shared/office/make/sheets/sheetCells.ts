import { columnLetters } from '../../cells/cellRefs.ts';
import type { Cell } from '../../cells/cell.ts';
import { isNoTime } from '../../cells/formatPlaces.ts';
import { storedFormula } from './formulaText.ts';
import { type ColumnUses, isCounted } from './columnUses.ts';
import { type ColumnReading, findAmount, findDate, readColumns } from './writtenValues.ts';

export type CellValue = string | number | boolean | null;

export interface SheetColumn {
  readonly header: string;
  /** Counted in characters. */
  readonly width?: number | undefined;
  /** A number format, such as `0.0%`. */
  readonly format?: string | undefined;
}

export interface SheetContent {
  readonly name: string;
  readonly columns: readonly SheetColumn[];
  readonly rows: readonly (readonly CellValue[])[];
}

const LONGEST_TEXT = 32_767;

function toCell(value: CellValue, column: ColumnReading, place: string): Cell {
  if (value === null || value === '') return { kind: 'empty', value: null };
  if (typeof value === 'number') {
    return { kind: 'number', value, ...(isNoTime(value, column.format) && { format: '' }) };
  }
  if (typeof value === 'boolean') return { kind: 'truth', value };
  if (value.length > LONGEST_TEXT) throw new Error(`${place} has over ${LONGEST_TEXT} characters.`);
  if (column.format === '@') return { kind: 'text', value };
  if (value.startsWith("'")) return { kind: 'text', value: value.slice(1) };
  if (value.startsWith('=')) return { kind: 'formula', value: storedFormula(value, place) };
  return findAmount(value, column) ?? findDate(value, column) ?? { kind: 'text', value };
}

/** The row of headings and the rows below it, each with a cell for every column. */
export function sheetCells(sheet: SheetContent, uses: ColumnUses): Cell[][] {
  const { name, columns, rows } = sheet;
  const readings = readColumns(sheet, uses);
  const body = rows.map((row, index) => {
    if (row.length > columns.length) {
      throw new Error(
        `Row ${index + 2} of ${name} has ${row.length} cells for ${columns.length} columns.`,
      );
    }
    return readings.map((readingOf, at) =>
      toCell(row[at] ?? null, readingOf(index), `${name}!${columnLetters(at + 1)}${index + 2}`),
    );
  });
  const headings = columns.map(({ header }, at): Cell => {
    if (!header) return { kind: 'empty', value: null };
    const isNumber = isCounted(uses.get(name.toLowerCase())![at]!.heading);
    if (!isNumber) return { kind: 'text', value: header };
    return { kind: 'number', value: Number(header), format: '0' };
  });
  return [headings, ...body];
}
