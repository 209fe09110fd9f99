/** The number formats in which amounts and times look as they were written. */
import { inPlainWidth } from '../../plainWidth.ts';

/** None for a plain "12". */
export function lookOfAmount(text: string): string | undefined {
  const [, currency = '', digits = '', decimals = '', percent = ''] =
    /([¥￥$€£]?)-?([\d,]+)(?:\.(\d+))?(%?)$/.exec(inPlainWidth(text).trim()) ?? [];
  const places =
    (digits.includes(',') ? '#,##0' : '0') + (decimals && `.${'0'.repeat(decimals.length)}`);
  const look = currency + places + percent;
  return look === '0' ? undefined : look;
}

/** `first` is what the text begins with: hours, minutes or seconds. */
export function lookOfTime(text: string, value: number, first: 'h' | 'm' | 's'): string {
  const [digits = '', ...others] = /[\d:.]+/.exec(inPlainWidth(text))![0].split(/[:.]/);
  const decimals = text.includes('.') ? `.${'0'.repeat(others.pop()!.length)}` : '';
  const isLong = value >= { h: 1, m: 1 / 24, s: 1 / 1_440 }[first];
  const start = isLong ? `[${first}]` : digits.length > 1 ? first + first : first;
  const rest = others.map((_, at) => (first === 'h' && at === 0 ? ':mm' : ':ss'));
  return start + rest.join('') + decimals;
}
