/** Tells what the number format of a cell shows. */

/** What a format says besides its places: texts, colours, conditions, padding and escaped characters. */
const NO_PLACES = /"[^"]*"|\[[^\]]*\]|[\\_*]./g;
/** Hours, minutes or seconds that go on counting past a day. */
const DURATION = /\[(?:h+|m+|s+)\]/i;

export const placesOf = (code: string) => code.replace(NO_PLACES, '');

/** Whether it shows a date or a time. */
export const showsDate = (code: string): boolean =>
  !DURATION.test(code) && /[ymdhs]/i.test(placesOf(code));

/** Which of them: a date, the time of a clock, or hours that go on counting past a day. */
export function shownTime(code: string): 'date' | 'time' | 'hours' | undefined {
  if (DURATION.test(code)) return 'hours';
  if (!showsDate(code)) return undefined;
  return showsDay(code) ? 'date' : 'time';
}

/** Whether it shows dates. "m" stands for months unless there are hours or seconds. */
export const showsDay = (code: string): boolean =>
  !DURATION.test(code) && /[yd]|^[^hs]*m[^hs]*$/i.test(placesOf(code));

/** Whether it shows times, also beside a date. */
export const showsTime = (code: string): boolean =>
  DURATION.test(code) || /[hs]/i.test(placesOf(code));

/** Whether it shows the hours of a time. */
export const showsHours = (code: string): boolean =>
  /h/i.test(placesOf(code)) || /\[h+\]/i.test(code);

/** Whether it shows the seconds of a time. */
export const showsSeconds = (code: string): boolean =>
  /s/i.test(placesOf(code)) || /\[s+\]/i.test(code);

/** From how many days on it shows a time like a shorter one: in `mm:ss` both 0:05 and 1:00:05 are 00:05. */
export function daysShown(code: string): number {
  if (DURATION.test(code)) return Infinity;
  if (showsHours(code)) return 1;
  return /m/i.test(placesOf(code)) ? 1 / 24 : 1 / 1_440;
}

/** The first day of this century. */
const FIRST_LIKELY_DAY = 36_526;

/** Whether a plain number would read as a strange date or time, as 45 people would as 00:00. */
export function isNoTime(number: number, code: string): boolean {
  const shown = shownTime(code);
  if (shown === 'date') return number < FIRST_LIKELY_DAY;
  return shown !== undefined && Math.abs(number) >= 1;
}

/** Whether a number that was typed would read as something else: 5 as 500%, and 0.2 as 0. */
export function hidesNumber(number: number, code: string): boolean {
  if (shownTime(code) === 'date' || isNoTime(number, code)) return true;
  const places = placesOf(code);
  if (places.includes('%')) return Math.abs(number) > 2;
  return number !== 0 && Math.abs(number) < 0.5 && /^[^.?E]*[0#][^.?E]*$/.test(places);
}

export const showsNumbers = (code: string): boolean =>
  /^general$|^[^ymdhs]*[0#?][^ymdhs]*$/i.test(placesOf(code));
