/** Tells which texts of a new sheet are amounts, dates and times. */
import { numberTyped, typedMarks } from '../../cells/amounts.ts';
import type { Cell } from '../../cells/cell.ts';
import { daysShown, showsNumbers, showsSeconds } from '../../cells/formatPlaces.ts';
import { dateTyped } from '../../cells/typedDates.ts';
import { type ColumnUses, columnUse, isCounted } from './columnUses.ts';
import type { CellValue, SheetContent } from './sheetCells.ts';
import { CLOCK_TIME, mayHoldMinutes } from './writtenFigures.ts';
import { lookOfAmount, lookOfDate, lookOfTime } from './writtenLooks.ts';

/** How the texts of a column are meant. */
export interface ColumnReading {
  readonly format: string;
  /** What the format shows, as `typedMarks` tells it. */
  readonly shown: string;
  /** `numberTyped` and `dateTyped` take the marks like this. */
  readonly marks: string;
  readonly takesAmounts: boolean;
  /** Whether "8" stays a text here, as it does among hours such as "7:30". */
  readonly keepsNumbers: boolean;
  /** Whether "09:00" stays a text here. */
  readonly keepsTimes: boolean;
  /** Whether "2026-12-01" stays a text here. */
  readonly keepsDates: boolean;
}

const ISO_DATE = /^\d{4}-\d\d-\d\d(?:[T ]\d\d:\d\d(?::\d\d)?)?$/;
/** An order, a card or a telephone has such a number, however its column shows numbers. */
const LONG_NUMBER = /^-?\d{12,}$|^\+\d{8,}$/;
const CURRENCY = /[¥￥$€£]/;
const NO_AMOUNT = /^\d+:\d\d/;
/** Each part of a format may begin with such signs, as `[Color10]#,##0` does. */
const BEFORE_DIGITS = /(?<=^|;)(?:"[^"]*"|\[[^\]]*]|\\.|[^;"\\[#0])*(?=[#0])/g;
/** "58:12" and "58.85", where minutes come first. */
const MINUTES = /^(\d+:\d\d)$|^(\d+\.\d+)$/;

/** The currency that all amounts have in common. */
function findCurrency(texts: readonly string[]): string {
  const signs = texts.flatMap((text) => CURRENCY.exec(text)?.[0].replace('￥', '¥') ?? []);
  const [sign = '', ...others] = new Set(signs);
  return others.length === 0 ? sign.replace('¥', '¥￥') : '';
}

function readTexts(
  format: string,
  values: readonly (CellValue | undefined)[],
  uses: ReadonlySet<number>,
): ColumnReading {
  const texts = values.filter(
    (value): value is string => typeof value === 'string' && /^[^=']*\d/.test(value),
  );
  const use = Math.max(...uses);
  const isOfNumbers = isCounted(uses);
  const isText = use !== columnUse.unknown && !isOfNumbers;
  const shown = typedMarks('', format);
  const takesSeconds = !format || showsSeconds(format);
  const isOfLengths = uses.has(columnUse.forLengths) && mayHoldMinutes(texts);
  const minutes = takesSeconds && isOfLengths ? 'm' : '';
  // The format may leave the currency out. Only what is added up must have the same one.
  const currency = use === columnUse.calculated ? '¥￥$€£' : findCurrency(texts);
  return {
    format,
    shown,
    marks:
      shown +
      (CURRENCY.test(shown) ? '' : currency) +
      (isOfNumbers ? `-:${minutes}` : '') +
      (format ? '' : '%'),
    takesAmounts: format ? showsNumbers(format) : isOfNumbers && !minutes,
    keepsNumbers: !format && texts.some((text) => NO_AMOUNT.test(text)),
    keepsTimes: isText || (use === columnUse.counted && uses.has(columnUse.asText)),
    keepsDates: isText && !uses.has(columnUse.asNumber) && !uses.has(columnUse.counted),
  };
}

/** For each column, how the text in a row is meant; the rows below the headings count from 0. */
export function readColumns(
  { name, columns, rows }: SheetContent,
  uses: ColumnUses,
): ((row: number) => ColumnReading)[] {
  return columns.map(({ format = '' }, at) => {
    const values = rows.map((row) => row[at]);
    const { cells, each } = uses.get(name.toLowerCase())![at]!;
    if (each) return (row) => readTexts(format, [values[row]], each[row + 1]!);
    const reading = readTexts(format, values, cells);
    return () => reading;
  });
}

export function findAmount(text: string, column: ColumnReading): Cell | undefined {
  const { format, shown, marks } = column;
  const [currency = ''] = CURRENCY.exec(text) ?? [];
  const isAmount = column.takesAmounts && (currency || !column.keepsNumbers);
  const plain = text.replace(/^\+/, '').replace(/^[(（](.+)[)）]$/, '-$1');
  const number = isAmount && !LONG_NUMBER.test(text) ? numberTyped(plain, marks) : undefined;
  if (number === undefined) return undefined;
  const look = !format
    ? lookOfAmount(text)
    : shown.includes(currency)
      ? undefined
      : format.replace(BEFORE_DIGITS, `$&${currency}`);
  return { kind: 'number', value: Number(number), ...(look && { format: look }) };
}

/** A date has the format of its column where that shows all that counts, else its own. */
export function findDate(text: string, column: ColumnReading): Cell | undefined {
  const { format, shown, marks } = column;
  const hasDay = /[-/年]/.test(text);
  if (hasDay ? column.keepsDates : column.keepsTimes) return undefined;
  if (!hasDay) return findTime(text, column);
  const value = dateTyped(text, ISO_DATE.test(text) ? '-:' : marks);
  if (value === undefined) return undefined;
  const hasTime = text.includes(':');
  const isShown = format && (shown.includes('-') || (hasTime && shown.includes(':')));
  const look = isShown ? format : lookOfDate(text);
  return { kind: hasTime ? 'moment' : 'date', value, format: look };
}

function findTime(text: string, { format, shown, marks }: ColumnReading): Cell | undefined {
  const [, minutes, seconds] = (marks.includes('m') && MINUTES.exec(text)) || [];
  const hours = dateTyped(text, CLOCK_TIME.test(text) ? ':' : marks.replaceAll('m', ''));
  const value = seconds ? Number(seconds) / 86_400 : minutes && hours ? hours / 60 : hours;
  if (value === undefined) return undefined;
  const read = seconds ? 's' : minutes || /^\d+:\d+\./.test(text) ? 'ms' : 'hms';
  // Where hours do not go on counting past a day, "37:40" would show as 13:40.
  const isShown = format && shown.includes(':') && value < daysShown(format);
  return { kind: 'time', value, format: isShown ? format : lookOfTime(text, value, read) };
}
