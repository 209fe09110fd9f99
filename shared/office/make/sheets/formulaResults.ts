/**
 * Previews, and Excel with a file from the internet, show only the results stored with formulas.
 * What cannot be worked out here stays without one until it is opened.
 */
import type { Cell, Grid } from '../../cells/cell.ts';
import { shownTime, showsNumbers } from '../../cells/formatPlaces.ts';
import { findKinds, type Kind } from '../../cells/formulaKinds.ts';
import {
  Calculation,
  isSubtotal,
  type SheetCells,
  type StoredCell,
} from '../../formulas/calculation.ts';
import type { Value } from '../../formulas/formulaValues.ts';
import { findLooks } from './givenLooks.ts';
import type { SheetContent } from './sheetCells.ts';

export interface FormulaResult {
  /** Undefined where it is not certain. */
  readonly value: NonNullable<Value> | undefined;
  readonly kind: Kind;
  /** The number format of what it gives as it stands. */
  readonly look: string | undefined;
}

const toStoredCell = ({ kind, value }: Cell): StoredCell =>
  kind === 'formula'
    ? {
        formula: { text: value, down: 0, right: 0 },
        leftOut: isSubtotal(value) ? 'subtotal' : undefined,
      }
    : { value };

/** Rows and columns of a sheet count from 1. */
const toSheetCells = (grid: Grid): SheetCells => [
  [],
  ...grid.map((row) => [undefined, ...row.map(toStoredCell)]),
];

export function workOutFormulas(
  sheets: ReadonlyMap<string, Grid>,
  contents: readonly SheetContent[],
): ReadonlyMap<Cell, FormulaResult> {
  const cells = new Map(
    Array.from(sheets, ([name, grid]) => [name, { cells: toSheetCells(grid) }] as const),
  );
  const calculation = new Calculation(cells, new Map());
  const values = new Map<Cell, Value | undefined>();
  for (const [sheet, grid] of sheets) {
    for (const [row, cellsInRow] of grid.entries()) {
      for (const [column, cell] of cellsInRow.entries()) {
        if (cell.kind !== 'formula') continue;
        values.set(cell, calculation.resultAt({ sheet, row: row + 1, column: column + 1 }));
      }
    }
  }
  const kinds = findKinds(sheets, contents);
  const looks = findLooks(sheets, values);
  return new Map(
    Array.from(values, ([cell, value]) => [
      cell,
      { value: value ?? undefined, kind: kinds.get(cell), look: looks.get(cell) },
    ]),
  );
}

/** Dates are counted in days; this range begins with the year 2000 and ends with 2099. */
const isLikelyDate = (number: number) => number >= 36_526 && number < 73_051;

/** Seconds count in less than an hour, such as a runner's 5:30 for a kilometre. */
const hasOddSeconds = (days = 0) => days < 1 / 24 && Math.round(days * 86_400) % 60 > 0;

/** `h:mm` as `[h]:mm`, which goes on counting past a day; the time of a clock stays one. */
const countingOn = (format: string) =>
  /am\/pm|上午\/下午/i.test(format)
    ? format
    : format.replace(/^((?:"[^"]*"|\[[^\]]*]|\\.|[^"\\[hms])*)(h+|m+|s+)/i, '$1[$2]');

/** The number format for a formula in its column; undefined where only the number counts. */
export function formatOfResult({ value, kind, look }: FormulaResult, format?: string) {
  if (!format && look) return look;
  const number = typeof value === 'number' ? value : undefined;
  const shown = format && shownTime(format);
  switch (kind === 'multiple' ? (format ? 'days' : 'span') : kind) {
    case 'date':
      // There is none before the first day.
      if ((number ?? 1) < 1 || shown === 'date' || shown === 'time') return format;
      return Number.isInteger(number ?? 1) ? 'yyyy-mm-dd' : 'yyyy-mm-dd hh:mm';
    case 'time':
    case 'span':
    case 'hours':
      if (number !== undefined && (number < 0 || isLikelyDate(number))) return format;
      if (!format || shown === 'date' || showsNumbers(format)) {
        return hasOddSeconds(number) ? '[h]:mm:ss' : '[h]:mm';
      }
      return kind !== 'time' && shown === 'time' ? countingOn(format) : format;
    case 'number':
      return shown ? undefined : format;
    case 'days':
      return shown === 'date' && !isLikelyDate(number ?? 0) ? undefined : format;
    default:
      return format;
  }
}
