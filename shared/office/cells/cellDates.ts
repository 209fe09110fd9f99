import type { Document } from '@xmldom/xmldom';
import { placesOf, shownTime, showsDate } from './formatPlaces.ts';
import { xmlElements } from '../xmlParts.ts';

/** Files name these formats by their number alone. */
const BUILT_IN_DATE = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[57]|5[0-8])$/;

const DAY_S = 86_400;
/** A workbook counts days from 1900, and the system's clock begins this many days later. */
const FIRST_DAY = 25_569;
const LATER_FIRST_DAY = 24_107;
const LAST_DAY = 2_958_465;

/** Calls `read` for the number format of each cell style. A built-in format has no code. */
export function readCellFormats<T>(
  styles: Document,
  read: (formatId: string, code: string | undefined) => T,
): ReadonlyMap<string, T> {
  const codes = new Map(
    xmlElements(styles, 'numFmt').map((format) => [
      format.getAttribute('numFmtId'),
      format.getAttribute('formatCode') ?? '',
    ]),
  );
  const [cellFormats] = xmlElements(styles, 'cellXfs');
  return new Map(
    (cellFormats ? xmlElements(cellFormats, 'xf') : []).map((format, index) => {
      const id = format.getAttribute('numFmtId') ?? '';
      return [String(index), read(id, codes.get(id))];
    }),
  );
}

/** The library would take over the separators of the language: `[$€-407] #,##0` as "€ 1.234". */
export const withoutSignLanguage = (code: string): string =>
  code.replace(/(\[\$[^\]-]+)-[^\]]*/g, '$1');

export function findDateStyles(styles: Document): ReadonlySet<string> {
  const showDates = readCellFormats(styles, (id, code) =>
    code === undefined ? BUILT_IN_DATE.test(id) : showsDate(code),
  );
  return new Set(Array.from(showDates).flatMap(([style, isDate]) => (isDate ? style : [])));
}

export function countsFrom1904(workbook: Document): boolean {
  const [settings] = xmlElements(workbook, 'workbookPr');
  return /^(?:1|true)$/.test(settings?.getAttribute('date1904') ?? '');
}

/**
 * 0.375 is 09:00, and 1.5 in a total of hours 36:00. Seconds are left out only where none are shown,
 * and have the decimals of the format.
 */
function showHours(days: number, code: string): string {
  const [, { length: decimals } = ''] = /s]?\.(0+)/i.exec(code) ?? [];
  const total = Number((Math.abs(days) * DAY_S).toFixed(decimals));
  const seconds = (total % 60).toFixed(decimals);
  const showsSeconds = Number(seconds) > 0 || /s/i.test(placesOf(code));
  const hours = Math.floor(total / 3_600);
  const parts = [Math.floor(total / 60) % 60, ...(showsSeconds ? [seconds] : [])];
  const shown = [
    /\[h]/i.test(code) ? hours : String(hours).padStart(2, '0'),
    ...parts.map((part) => String(part).replace(/^\d(?!\d)/, '0$&')),
  ];
  return (days < 0 ? '-' : '') + shown.join(':');
}

/** Where only the time of a day is shown, more is a date and less a total. */
const MOST_DAYS_OF_HOURS = 1_000;

/**
 * 45915.5 is 2025-09-15 12:00:00, unless the number format `code` shows no more than hours. What is
 * no day of a calendar stays as it is.
 */
export function showDate(value: string, startsIn1904: boolean, code = ''): string {
  const days = Number(value);
  const shown = shownTime(code);
  const isTotal = shown === 'hours' || (shown === 'time' && Math.abs(days) < MOST_DAYS_OF_HOURS);
  if (value && isTotal && Number.isFinite(days)) return showHours(days, code);
  if (!value || !(days >= 0 && days <= LAST_DAY)) return value;
  const seconds = Math.round((days - (startsIn1904 ? LATER_FIRST_DAY : FIRST_DAY)) * DAY_S);
  const [date = '', time = ''] = new Date(seconds * 1_000).toISOString().slice(0, 19).split('T');
  if (days < 1) return time;
  return seconds % DAY_S === 0 ? date : `${date} ${time}`;
}
