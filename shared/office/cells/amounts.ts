import { showsDay, showsHours, showsSeconds, showsTime } from './formatPlaces.ts';
import { inPlainWidth } from '../plainWidth.ts';

const PLAIN_DECIMAL = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/;
const GROUPED = /^-?[1-9]\d{0,2}(?:,\d{3})+(?:\.\d+)?$/;
/** A spreadsheet would round a longer number, such as that of an identity card. */
const MOST_DIGITS = 15;

/**
 * What the number format of a cell shows besides digits, as far as people type it too: "-" stands
 * for dates, ":" for times, and "m" besides for those that begin with their minutes.
 */
export function typedMarks(formatId: string, code: string | undefined): string {
  if (code === undefined) return builtInMarks.get(formatId) ?? '';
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

const currencies = ['5', '6', '7', '8', '42', '44'].map((id) => [id, '¥￥$'] as const);
/** Formats without a code of their own. */
const dates = [14, 15, 16, 17, 27, 28, 29, 30, 31, 36, 50, 51, 52, 53, 54, 57, 58].map(
  (id) => [String(id), '-'] as const,
);
const times = [18, 19, 20, 21, 32, 33, 34, 35, 46].map((id) => [String(id), ':'] as const);
const builtInMarks = new Map<string, string>([
  ['9', '%'],
  ['10', '%'],
  ['49', '@'],
  ...currencies,
  ...dates,
  ...times,
  ['22', '-:'],
  ['45', ':m'],
  ['47', ':m'],
  // Which of the two they show hangs on the language.
  ['55', '-:'],
  ['56', '-:'],
]);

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
