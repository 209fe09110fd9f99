/** What a format says besides its places: texts, colours, conditions, padding and escaped characters. */
export const NO_PLACES = /"[^"]*"|\[[^\]]*\]|[\\_*]./g;

const placesOf = (code: string) => code.replace(NO_PLACES, '');

/** Whether a number format shows dates. "m" stands for months unless there are hours or seconds. */
export const showsDay = (code: string): boolean => /[yd]|^[^hs]*m[^hs]*$/i.test(placesOf(code));

/** Whether it shows times, which may go on counting past a day. */
export const showsTime = (code: string): boolean =>
  /[hs]/i.test(placesOf(code)) || /\[(?:h+|m+|s+)\]/i.test(code);

/** Whether it shows the hours of a time. */
export const showsHours = (code: string): boolean =>
  /h/i.test(placesOf(code)) || /\[h+\]/i.test(code);

export const showsNumbers = (code: string): boolean =>
  /^general$|^[^ymdhs]*[0#?][^ymdhs]*$/i.test(placesOf(code));
