/** Tells which texts of a new sheet are amounts, dates and times. */
import type { Cell } from '../../cells/cell.ts';
import { shownTime, showsNumbers } from '../../cells/formatPlaces.ts';
import { numberTyped, typedMarks } from '../../cells/amounts.ts';
import { dateTyped } from '../../cells/typedDates.ts';
import type { SheetContent } from './sheetCells.ts';
import { timeUse, type TimeUses } from './timeUses.ts';

/** How the texts of a column are meant. */
export interface ColumnReading {
  readonly format: string;
  /** As `numberTyped` and `dateTyped` take them. */
  readonly marks: string;
  readonly showsNumbers: boolean;
  /** Whether "09:00" stays a text here. */
  readonly keepsTimes: boolean;
}

const ISO_DATE = /^\d{4}-\d\d-\d\d(?:[T ]\d\d:\d\d(?::\d\d)?)?$/;
const CLOCK_TIME = /^(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/;
const ANY_TIME = /^\d{1,4}:[0-5]\d(?::[0-5]\d)?$/;
/** "3:2" and "1:100" */
const isRatio = (text: string) => /^\d+:\d+$/.test(text) && !ANY_TIME.test(text);
/** An order or a card has such a number, however its column shows numbers. */
const LONG_NUMBER = /^-?\d{12,}$/;
const CURRENCY = /[¥￥$€£]/;

/** The currency that all amounts have in common. */
function findCurrency(texts: readonly string[]): string {
  const signs = texts.flatMap((text) => CURRENCY.exec(text)?.[0].replace('￥', '¥') ?? []);
  const [sign = '', ...others] = new Set(signs);
  return others.length === 0 ? sign.replace('¥', '¥￥') : '';
}

export function readColumns(
  { name, columns, rows }: SheetContent,
  uses: TimeUses,
): ColumnReading[] {
  return columns.map(({ format = '' }, at) => {
    const texts = rows.flatMap((row) => {
      const value = row[at];
      return typeof value === 'string' && /^[^=']*\d/.test(value) ? value : [];
    });
    const use = uses.get(name.toLowerCase())?.[at];
    // "9:00" may be a ratio, unless there is "17:30" too or a formula calculates with it.
    const isOfTimes =
      use !== undefined ||
      (texts.every((text) => ANY_TIME.test(text)) && texts.some((text) => CLOCK_TIME.test(text)));
    const showsTimes = format ? /time|hours/.test(shownTime(format) ?? '') : isOfTimes;
    const marks = typedMarks('', format) + (showsTimes ? ':' : '');
    // The format may leave the currency out.
    const currency = CURRENCY.test(marks) ? '' : findCurrency(texts);
    const isOfRatios = !format && !use && texts.some((text) => isRatio(text));
    return {
      format,
      marks: marks + currency,
      showsNumbers: showsNumbers(format),
      keepsTimes: isOfRatios || use === timeUse.asText || use === timeUse.likeText,
    };
  });
}

export function findAmount(text: string, { marks, showsNumbers }: ColumnReading): Cell | undefined {
  const number = showsNumbers && !LONG_NUMBER.test(text) ? numberTyped(text, marks) : undefined;
  return number === undefined ? undefined : { kind: 'number', value: Number(number) };
}

/** In the format of its column where that shows all that counts, else as it was written. */
export function findDate(text: string, column: ColumnReading): Cell | undefined {
  const { format, marks, keepsTimes } = column;
  const hasDay = /[-/年]/.test(text);
  if (keepsTimes && !hasDay) return undefined;
  const isPlain = ISO_DATE.test(text) || CLOCK_TIME.test(text);
  const value = dateTyped(text, isPlain ? `-:${marks}` : marks);
  if (value === undefined) return undefined;
  if (hasDay) {
    const hasTime = text.includes(':');
    const isShown = format && (marks.includes('-') || (hasTime && marks.includes(':')));
    return hasTime
      ? { kind: 'moment', value, format: isShown ? format : 'yyyy-mm-dd hh:mm' }
      : { kind: 'date', value, format: isShown ? format : 'yyyy-mm-dd' };
  }
  // Where hours do not go on counting past a day, "37:40" would show as 13:40.
  const isShown =
    format &&
    marks.includes(':') &&
    (value < (marks.includes('m') ? 1 / 24 : 1) || /\[[hm]+\]/i.test(format));
  const hours = value >= 1 ? '[h]' : /^\d\d/.test(text) ? 'hh' : 'h';
  const seconds = /:\d\d:/.test(text) ? ':ss' : '';
  return { kind: 'time', value, format: isShown ? format : `${hours}:mm${seconds}` };
}
