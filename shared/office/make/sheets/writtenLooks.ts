/** The number formats in which amounts, dates and times look as they were written. */
import { inPlainWidth } from '../../plainWidth.ts';

/** A plain "12" has no look of its own. */
export function lookOfAmount(text: string): string | undefined {
  const [, currency = '', digits = '', decimals = '', percent = ''] =
    /([¥￥$€£]?)-?([\d,]+)(?:\.(\d+))?(%?)\)?$/.exec(inPlainWidth(text).trim()) ?? [];
  const places =
    (digits.includes(',') ? '#,##0' : '0') + (decimals && `.${'0'.repeat(decimals.length)}`);
  const look = currency + places + percent;
  if (text.startsWith('+')) return `+${look};-${look};${look}`;
  if (/^[(（]/.test(text)) return `${look};(${look})`;
  return look === '0' ? undefined : look;
}

/** "1:12.30" with the units "ms" is `m:ss.00`. */
function inUnits(text: string, units: string): string {
  const left = Array.from(units);
  return text.replace(/\d+/g, ({ length }) => (left.shift() ?? '0').repeat(length));
}

export function lookOfDate(text: string): string {
  const look = inUnits(inPlainWidth(text).trim(), 'ymdhms')
    .replace('T', ' ')
    // Like "2026/12/1", a day of May shows as 2026/5/1, not as 2026/05/1.
    .replace(/^(y+.m)(?:m(.d)(?!d)|(.d)d)/, '$1$2$3')
    .replace(/[年月日]/g, '"$&"');
  // "下午2:30" is 14:30.
  return /^[ymdhs"年月日/: -]+$/.test(look) ? look : 'yyyy-mm-dd hh:mm';
}

/** What a time may begin with, and from how many days on it goes on counting. */
const units = { hms: 1, ms: 1 / 24, s: 1 / 1_440 };

export function lookOfTime(text: string, days: number, read: keyof typeof units): string {
  const [shown = ''] = /\d[\d:.]*/.exec(inPlainWidth(text)) ?? [];
  const look = inUnits(shown, read);
  return days < units[read] ? look : look.replace(/^\w+/, `[${read[0]}]`);
}
