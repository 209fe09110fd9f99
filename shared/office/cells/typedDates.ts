import { readNumber } from '../formulas/textNumbers.ts';
import { inPlainWidth } from '../plainWidth.ts';

/** A date has a year, a month and a day: "2026-12" and "3-2" may stand for anything. */
const FULL_DATE = /^\d{4}(?:([-/])\d{1,2}\1\d{1,2}(?!\d)|年\d{1,2}月\d{1,2}日)/;
/** A time has both digits of its minutes: "3:2" is a score. */
const TIME = /\d:[0-5]\d(?!\d)/;
/** Spreadsheets count a 29 February 1900, so earlier days would be off by one. */
const FIRST_SOUND_DAY = 61;

/**
 * The day, with the time as its fraction, that `text` means in a cell whose format has these
 * `marks`, as `typedMarks` gives them: "1:45" is less than two minutes where no hours are shown.
 */
export function dateTyped(text: string, marks: string): number | undefined {
  const plain = inPlainWidth(text)
    .trim()
    .replace(/(?<=\d)T(?=\d)/, ' ');
  const isDate = FULL_DATE.test(plain);
  const isWanted = (isDate && marks.includes('-')) || (TIME.test(plain) && marks.includes(':'));
  if (!isWanted) return undefined;
  const { kind, meanings } = readNumber(plain);
  const [value, ...others] = meanings;
  const isSound = isDate ? (value ?? 0) >= FIRST_SOUND_DAY : kind === 'time';
  if (!isSound || value === undefined || others.length > 0) return undefined;
  if (!marks.includes('m') || !/^\d+:\d+$/.test(plain)) return value;
  // The format would leave out an hour.
  return value < 60 / 24 ? value / 60 : undefined;
}

/** Like `dateTyped`, for a cell that is there already: where it shows dates, 2026.12.30 is one too. */
export const dateInCell = (text: string, marks: string): number | undefined =>
  dateTyped(text.replace(/^(\s*\d{4})\.(\d{1,2})\.(?=\d)/, '$1-$2-'), marks);
