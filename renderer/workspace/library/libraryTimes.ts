/*
 * Formats times for the library, relative within the last 24 hours and as a date otherwise.
 */
import { parseServiceTime, type ServiceTime } from '../../../shared/enterprise.ts';

const MINUTE_MS = 60_000;
const DAY_MINUTES = 24 * 60;

const day = new Intl.DateTimeFormat('zh-CN');
const moment = new Intl.DateTimeFormat('zh-CN', { dateStyle: 'short', timeStyle: 'medium' });

/** Date and time of day, for what a short time leaves out. */
export const formatMoment = (milliseconds: number): string => moment.format(milliseconds);

export function formatRelativeTime(milliseconds: number): string {
  const minutes = Math.floor((Date.now() - milliseconds) / MINUTE_MS);
  // A time in the future, as from a clock that runs ahead, also gets the plain date instead of
  // negative minutes.
  if (minutes < 0 || minutes >= DAY_MINUTES) return day.format(milliseconds);
  if (minutes === 0) return '刚刚';
  // Rounds down: 59 minutes stay minutes, 150 minutes become 2 小时前.
  return minutes < 60 ? `${minutes} 分钟前` : `${Math.floor(minutes / 60)} 小时前`;
}

export function formatLibraryTime(time: ServiceTime | null | undefined): string {
  const date = parseServiceTime(time);
  return date ? formatRelativeTime(date.getTime()) : '—';
}
