import { getFormatFromId } from 'numfmt';
import { showsDay, showsHours, showsSeconds, showsTime } from './formatPlaces.ts';
import { inPlainWidth } from '../plainWidth.ts';

const PLAIN_DECIMAL = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/;
const GROUPED = /^-?[1-9]\d{0,2}(?:,\d{3})+(?:\.\d+)?$/;
/** A spreadsheet would round a longer number, such as that of an identity card. */
const MOST_DIGITS = 15;

/** Which currency these formats show hangs on the language, and whether it is a date or a time. */
const formatsByLanguage = new Map([
  ...['5', '6', '7', '8', '42', '44'].map((id) => [id, '¥$0'] as const),
  ...['55', '56'].map((id) => [id, 'd h'] as const),
]);

/**
 * What the number format of a cell shows besides digits, as far as people type it too: "-" stands
 * for dates, ":" for times, and "m" besides for those that begin with their minutes.
 */
export function typedMarks(formatId: string, given: string | undefined): string {
  const code = given ?? formatsByLanguage.get(formatId) ?? getFormatFromId(Number(formatId)) ?? '';
  if (code === '@') return code;
  const shown = code.replace(/\[\$-[^\]]*]/g, '');
  const signs = Array.from('%¥￥$€£')
    .filter((mark) => shown.includes(mark))
    .join('')
    .replace(/[¥￥]+/, '¥￥');
  const times = showsTime(code) ? ':' : '';
  const minutes = showsSeconds(code) && !showsHours(code) ? 'm' : '';
  return signs + (showsDay(code) ? '-' : '') + times + minutes;
}

/**
 * The number that `text` means in a cell whose format has these `marks`, as a file stores it.
 * Undefined for what is none, dates and times among it.
 */
export function numberTyped(text: string, marks: string): string | undefined {
  if (marks === '@') return undefined;
  const [, sign = '', currency, amount = '', percent] =
    /^(-?)([¥￥$€£]?)(-?[\d.,]+)(%?)$/.exec(inPlainWidth(text).trim()) ?? [];
  if ((currency && !marks.includes(currency)) || (percent && !marks.includes('%')))
    return undefined;
  const number = sign + (GROUPED.test(amount) ? amount.replaceAll(',', '') : amount);
  const isNumber = PLAIN_DECIMAL.test(number) && number.replace(/\D/g, '').length <= MOST_DIGITS;
  if (!isNumber) return undefined;
  return percent ? String(Number((Number(number) / 100).toPrecision(MOST_DIGITS))) : number;
}
