const PLAIN_DECIMAL = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/;
const GROUPED = /^-?[1-9]\d{0,2}(?:,\d{3})+(?:\.\d+)?$/;
/** A spreadsheet would round a longer number, such as that of an identity card. */
const MOST_DIGITS = 15;

/** What the number format of a cell shows besides digits, as far as people type it too. */
export function typedMarks(formatId: string, code: string | undefined): string {
  if (code === undefined) return builtInMarks.get(formatId) ?? '';
  if (code === '@') return code;
  const shown = code.replace(/\[\$-[^\]]*]/g, '');
  return Array.from('%¥￥$€£')
    .filter((mark) => shown.includes(mark))
    .join('')
    .replace(/[¥￥]+/, '¥￥');
}

const currencies = ['5', '6', '7', '8', '42', '44'].map((id) => [id, '¥￥$'] as const);
/** Formats without a code of their own. */
const builtInMarks = new Map<string, string>([['9', '%'], ['10', '%'], ['49', '@'], ...currencies]);

/**
 * The number that `text` means in a cell whose format has these `marks`, as a file stores it.
 * Undefined for what stays a text, dates among it.
 */
export function numberTyped(text: string, marks: string): string | undefined {
  if (marks === '@') return undefined;
  const [, sign = '', currency, amount = '', percent] =
    /^(-?)([¥￥$€£]?)(-?[\d.,]+)(%?)$/.exec(text.trim()) ?? [];
  if ((currency && !marks.includes(currency)) || (percent && !marks.includes('%')))
    return undefined;
  const number = sign + (GROUPED.test(amount) ? amount.replaceAll(',', '') : amount);
  const isNumber = PLAIN_DECIMAL.test(number) && number.replace(/\D/g, '').length <= MOST_DIGITS;
  if (!isNumber) return undefined;
  return percent ? String(Number((Number(number) / 100).toPrecision(MOST_DIGITS))) : number;
}
