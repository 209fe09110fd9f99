import {
  type Area,
  numberIn,
  toDate,
  toSerial,
  UnknownResult,
  valuesIn,
} from '../formulaValues.ts';
import { readNumber } from '../textNumbers.ts';
import {
  type Arguments,
  fail,
  type FormulaFunction,
  number,
  numbersIn,
  text,
  whole,
} from './arguments.ts';

const LAST_DAY = 2_958_465;

/** Refuses the number of a day that spreadsheets do not know. */
function known(serial: number): number {
  if (!(serial >= 0 && serial < LAST_DAY + 1)) fail('#NUM!');
  // Spreadsheets count a 29 February 1900.
  if (serial < 61) throw new UnknownResult();
  return serial;
}

const day = (given: Arguments, index: number): Date =>
  toDate(Math.floor(known(number(given, index))));

/** A shorter month has its last day in place of the same one. */
function monthsLater(date: Date, months: number, isEnd = false): number {
  const [year, month] = [date.getUTCFullYear(), date.getUTCMonth() + months];
  const last = new Date(Date.UTC(year, month + 1, 0));
  if (!isEnd) last.setUTCDate(Math.min(date.getUTCDate(), last.getUTCDate()));
  return known(toSerial(last));
}

function wholeMonths(from: Date, to: Date): number {
  const months =
    (to.getUTCFullYear() - from.getUTCFullYear()) * 12 + to.getUTCMonth() - from.getUTCMonth();
  return to.getUTCDate() < from.getUTCDate() ? months - 1 : months;
}

function dateDifference(given: Arguments): number {
  const [from, to] = [day(given, 0), day(given, 1)];
  if (from > to) fail('#NUM!');
  const unit = text(given, 2).toUpperCase();
  if (unit === 'D') return toSerial(to) - toSerial(from);
  if (unit === 'M') return wholeMonths(from, to);
  if (unit === 'Y') return Math.floor(wholeMonths(from, to) / 12);
  if (unit === 'YM') return wholeMonths(from, to) % 12;
  throw new UnknownResult();
}

/** Spreadsheets disagree on dates that stand in a range as texts. */
function daysIn(area: Area): number[] {
  for (const value of valuesIn(area)) {
    if (typeof value === 'string' && readNumber(value).kind !== 'text') throw new UnknownResult();
  }
  return numbersIn(area);
}

function workdays(given: Arguments): (serial: number) => boolean {
  const free = new Set(given.isGiven(2) ? daysIn(given.area(2)) : []);
  return (serial) => toDate(serial).getUTCDay() % 6 !== 0 && !free.has(serial);
}

function countWorkdays(given: Arguments): number {
  const [one, other] = [toSerial(day(given, 0)), toSerial(day(given, 1))];
  const isWorkday = workdays(given);
  const [first, last] = [Math.min(one, other), Math.max(one, other)];
  if (last - first > 100_000) throw new UnknownResult();
  let days = 0;
  for (let serial = first; serial <= last; serial++) if (isWorkday(serial)) days += 1;
  return one <= other ? days : -days;
}

function workdayAfter(given: Arguments): number {
  let serial = toSerial(day(given, 0));
  const days = whole(given, 1);
  const isWorkday = workdays(given);
  if (Math.abs(days) > 50_000) throw new UnknownResult();
  for (let left = Math.abs(days); left > 0;) {
    serial += Math.sign(days);
    if (isWorkday(serial)) left -= 1;
  }
  return known(serial);
}

function weekday(given: Arguments): number {
  const sundayFirst = day(given, 0).getUTCDay();
  const kind = whole(given, 1, 1);
  if (kind === 1) return sundayFirst + 1;
  if (kind === 2) return sundayFirst || 7;
  if (kind === 3) return (sundayFirst + 6) % 7;
  throw new UnknownResult();
}

/** A spreadsheet shows the clock on the wall, whatever the time zone. */
function now(): number {
  const date = new Date();
  return toSerial(new Date(date.getTime() - date.getTimezoneOffset() * 60_000));
}

/** The number of a day has the time behind the point. No time lies before the first day. */
function time(given: Arguments): Date {
  const serial = number(given, 0);
  return serial < 0 ? fail('#NUM!') : toDate(serial);
}

/** The day or the time in a text. Spreadsheets disagree on a text that holds only the other one. */
const writtenIn =
  (wanted: 'date' | 'time', part: (serial: number) => number): FormulaFunction =>
  (given) => {
    const written = text(given, 0);
    const { kind } = readNumber(written);
    if (kind !== 'date' && kind !== 'time') fail('#VALUE!');
    const found = part(numberIn(written)!);
    if (kind !== wanted && found === 0) throw new UnknownResult();
    return found;
  };

/** An empty cell counts as the day before the first one, 0 January 1900. */
const ofDay =
  (ofEmpty: number, work: (date: Date) => number): FormulaFunction =>
  (given) =>
    number(given, 0) === 0 ? ofEmpty : work(day(given, 0));

export const dateFunctions: Readonly<Record<string, FormulaFunction>> = {
  TODAY: () => Math.floor(now()),
  NOW: now,
  DATE: (given) => {
    const year = whole(given, 0);
    if (year < 0) fail('#NUM!');
    return known(
      toSerial(
        new Date(Date.UTC(year < 1900 ? year + 1900 : year, whole(given, 1) - 1, whole(given, 2))),
      ),
    );
  },
  DATEVALUE: writtenIn('date', Math.floor),
  TIMEVALUE: writtenIn('time', (serial) => serial % 1),
  TIME: (given) => {
    const seconds = whole(given, 0) * 3_600 + whole(given, 1) * 60 + whole(given, 2);
    return seconds < 0 ? fail('#NUM!') : (seconds / 86_400) % 1;
  },
  YEAR: ofDay(1900, (date) => date.getUTCFullYear()),
  MONTH: ofDay(1, (date) => date.getUTCMonth() + 1),
  DAY: ofDay(0, (date) => date.getUTCDate()),
  HOUR: (given) => time(given).getUTCHours(),
  MINUTE: (given) => time(given).getUTCMinutes(),
  WEEKDAY: weekday,
  EDATE: (given) => monthsLater(day(given, 0), whole(given, 1)),
  EOMONTH: (given) => monthsLater(day(given, 0), whole(given, 1), true),
  DAYS: (given) => toSerial(day(given, 0)) - toSerial(day(given, 1)),
  DATEDIF: dateDifference,
  NETWORKDAYS: countWorkdays,
  WORKDAY: workdayAfter,
};
