/** A format holds texts, colours, conditions, padding and escaped characters besides its places. */
const NO_PLACES = /"[^"]*"|\[[^\]]*\]|[\\_*]./g;
/** These hours, minutes or seconds go on counting past a day. */
const DURATION = /\[(?:h+|m+|s+)\]/i;

export const placesOf = (code: string) => code.replace(NO_PLACES, '');

/** Times count as dates here, but hours that go on past a day do not. */
export const showsDate = (code: string): boolean =>
  !DURATION.test(code) && /[ymdhs]/i.test(placesOf(code));

/** Hours go on counting past a day, unlike the time of a clock. */
export function shownTime(code: string): 'date' | 'time' | 'hours' | undefined {
  if (DURATION.test(code)) return 'hours';
  if (!showsDate(code)) return undefined;
  return showsDay(code) ? 'date' : 'time';
}

/** "m" stands for months unless there are hours or seconds. */
export const showsDay = (code: string): boolean =>
  !DURATION.test(code) && /[yd]|^[^hs]*m[^hs]*$/i.test(placesOf(code));

export const showsTime = (code: string): boolean =>
  DURATION.test(code) || /[hs]/i.test(placesOf(code));

export const showsHours = (code: string): boolean =>
  /h/i.test(placesOf(code)) || /\[h+\]/i.test(code);

export const showsSeconds = (code: string): boolean =>
  /s/i.test(placesOf(code)) || /\[s+\]/i.test(code);

/** How many days a format can show before it begins anew: in `mm:ss` both 0:05 and 1:00:05 are 00:05. */
export function daysShown(code: string): number {
  if (DURATION.test(code)) return Infinity;
  if (showsHours(code)) return 1;
  return /m/i.test(placesOf(code)) ? 1 / 24 : 1 / 1_440;
}

/** This is 1 January 2000. */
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
