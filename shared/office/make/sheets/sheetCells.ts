import { columnLetters } from '../../cellRefs.ts';
import { storedFormula } from './formulaText.ts';

export type CellValue = string | number | boolean | null;

export interface SheetColumn {
  readonly header: string;
  /** In characters. */
  readonly width?: number | undefined;
  /** A number format, such as `0.0%`. */
  readonly format?: string | undefined;
}

export interface SheetContent {
  readonly name: string;
  readonly columns: readonly SheetColumn[];
  readonly rows: readonly (readonly CellValue[])[];
}

export type Cell =
  | { readonly kind: 'empty'; readonly value: null }
  | { readonly kind: 'text' | 'formula'; readonly value: string }
  /** A date is the number of its day. */
  | { readonly kind: 'number' | 'date' | 'moment'; readonly value: number }
  | { readonly kind: 'truth'; readonly value: boolean };

const LONGEST_TEXT = 32_767;
const ISO_DATE = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d(?::\d\d)?))?$/;
const PLAIN_NUMBER = /^-?(?:0|[1-9]\d{0,10})(?:\.\d{1,4})?$/;
const DAY_MS = 86_400_000;
const FIRST_DAY_MS = Date.UTC(1899, 11, 30);
/** Spreadsheets count a 29 February 1900, so earlier days would be off by one. */
const FIRST_SOUND_DAY = 61;

function findDate(text: string): Cell | undefined {
  const [, day, time] = ISO_DATE.exec(text) ?? [];
  if (!day) return undefined;
  const date = new Date(`${day}T${time ?? '00:00'}Z`);
  const value = (date.getTime() - FIRST_DAY_MS) / DAY_MS;
  const isReal = value >= FIRST_SOUND_DAY && date.toISOString().startsWith(day);
  return isReal ? { kind: time ? 'moment' : 'date', value } : undefined;
}

function toCell(value: CellValue, { format }: SheetColumn, place: string): Cell {
  if (value === null || value === '') return { kind: 'empty', value: null };
  if (typeof value === 'number') return { kind: 'number', value };
  if (typeof value === 'boolean') return { kind: 'truth', value };
  if (value.length > LONGEST_TEXT) throw new Error(`${place} has over ${LONGEST_TEXT} characters.`);
  if (format === '@') return { kind: 'text', value };
  if (value.startsWith("'")) return { kind: 'text', value: value.slice(1) };
  if (value.startsWith('=')) return { kind: 'formula', value: storedFormula(value, place) };
  if (format && PLAIN_NUMBER.test(value)) return { kind: 'number', value: Number(value) };
  return findDate(value) ?? { kind: 'text', value };
}

/** The row of headings and the rows below it, each with a cell for every column. */
export function sheetCells({ name, columns, rows }: SheetContent): Cell[][] {
  const body = rows.map((row, index) => {
    if (row.length > columns.length) {
      throw new Error(
        `Row ${index + 2} of ${name} has ${row.length} cells for ${columns.length} columns.`,
      );
    }
    return columns.map((column, at) =>
      toCell(row[at] ?? null, column, `${name}!${columnLetters(at + 1)}${index + 2}`),
    );
  });
  return [columns.map(({ header }) => ({ kind: 'text', value: header })), ...body];
}
