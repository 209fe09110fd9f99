/** What a format says besides its places: texts, colours, conditions, padding and escaped characters. */
export const NO_PLACES = /"[^"]*"|\[[^\]]*\]|[\\_*]./g;

const placesOf = (code: string) => code.replace(NO_PLACES, '');

/** Whether a number format shows of which day a date is. */
export const showsDay = (code: string): boolean => /[yd]/i.test(placesOf(code));

/** Whether it shows the hours of a time, which may go on counting past a day. */
export const showsHours = (code: string): boolean =>
  /h/i.test(placesOf(code)) || /\[h+\]/i.test(code);

export const showsNumbers = (code: string): boolean =>
  /^general$|^[^ymdhs]*[0#?][^ymdhs]*$/i.test(placesOf(code));
