/** Tells which texts of a new sheet are amounts, dates and times. */
import { showsNumbers } from '../../formatPlaces.ts';
import { columnLetters } from '../../cellRefs.ts';
import { numberTyped, typedMarks } from '../../edit/amounts.ts';
import { dateTyped } from '../../typedDates.ts';
import type { Cell, SheetContent } from './sheetCells.ts';

/** How the texts of a column are meant. */
export interface ColumnReading {
  readonly format: string;
  /** As `numberTyped` and `dateTyped` take them. */
  readonly marks: string;
  readonly showsNumbers: boolean;
}

const ISO_DATE = /^\d{4}-\d\d-\d\d(?:[T ]\d\d:\d\d(?::\d\d)?)?$/;
const CLOCK_TIME = /^(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/;
const ANY_TIME = /^\d{1,4}:[0-5]\d(?::[0-5]\d)?$/;
/** An order or a card has such a number, however its column shows numbers. */
const LONG_NUMBER = /^-?\d{12,}$/;
const CURRENCY = /[¥￥$€£]/;

const CELL = String.raw`\$?\b([A-Z]{1,3})\$?\d`;
/** Cells as in `D2-C2`, `C2>TIME(9,0,0)` and `SUM(E2:E9)`, but not `C2<>""`. */
const CALCULATED = new RegExp(
  String.raw`(?<=(?:[-+*/<]|(?<!<)>|[<>]=|\b(?:SUM|AVERAGE|MAX|MIN)\()\s*)${CELL}|` +
    String.raw`${CELL}+(?=\s*(?:[-+*/>]|<(?!>)))`,
  'gi',
);

/** The letters of the columns with which formulas calculate. */
function findCalculated(rows: SheetContent['rows']): ReadonlySet<string> {
  const found = new Set<string>();
  for (const value of rows.flat()) {
    if (typeof value !== 'string' || !value.startsWith('=')) continue;
    for (const [, one, other] of value.matchAll(CALCULATED)) {
      found.add((one ?? other)!.toUpperCase());
    }
  }
  return found;
}

/** The currency that all amounts have in common. */
function findCurrency(texts: readonly string[]): string {
  const signs = texts.flatMap((text) => CURRENCY.exec(text)?.[0].replace('￥', '¥') ?? []);
  const [sign = '', ...others] = new Set(signs);
  return others.length === 0 ? sign.replace('¥', '¥￥') : '';
}

export function readColumns({ columns, rows }: SheetContent): ColumnReading[] {
  const calculated = findCalculated(rows);
  return columns.map(({ format = '' }, at) => {
    const texts = rows.flatMap((row) => {
      const value = row[at];
      return typeof value === 'string' && /^[^=']*\d/.test(value) ? value : [];
    });
    if (!format) {
      // "9:00" may be a ratio, unless there is "17:30" too or a formula calculates with it.
      const isOfTimes =
        texts.every((text) => ANY_TIME.test(text)) &&
        (calculated.has(columnLetters(at + 1)) || texts.some((text) => CLOCK_TIME.test(text)));
      return { format, marks: isOfTimes ? ':' : '', showsNumbers: false };
    }
    const marks = typedMarks('', format);
    // The format may leave the currency out.
    const currency = CURRENCY.test(marks) ? '' : findCurrency(texts);
    return { format, marks: marks + currency, showsNumbers: showsNumbers(format) };
  });
}

export function findAmount(text: string, { marks, showsNumbers }: ColumnReading): Cell | undefined {
  const number = showsNumbers && !LONG_NUMBER.test(text) ? numberTyped(text, marks) : undefined;
  return number === undefined ? undefined : { kind: 'number', value: Number(number) };
}

/** In the format of its column where that shows all that counts, else as it was written. */
export function findDate(text: string, { format, marks }: ColumnReading): Cell | undefined {
  const isPlain = ISO_DATE.test(text) || CLOCK_TIME.test(text);
  const value = dateTyped(text, isPlain ? '-:' : marks);
  if (value === undefined) return undefined;
  const hasTime = text.includes(':');
  if (/[-/年]/.test(text)) {
    const isShown = format && (marks.includes('-') || (hasTime && marks.includes(':')));
    return hasTime
      ? { kind: 'moment', value, format: isShown ? format : 'yyyy-mm-dd hh:mm' }
      : { kind: 'date', value, format: isShown ? format : 'yyyy-mm-dd' };
  }
  // Where hours do not go on counting past a day, "37:40" would show as 13:40.
  const isShown = format && marks.includes(':') && (value < 1 || /\[h+\]/i.test(format));
  const hours = value >= 1 ? '[h]' : /^\d\d/.test(text) ? 'hh' : 'h';
  const seconds = /:\d\d:/.test(text) ? ':ss' : '';
  return { kind: 'time', value, format: isShown ? format : `${hours}:mm${seconds}` };
}
