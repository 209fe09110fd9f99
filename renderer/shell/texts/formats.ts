import { desktopBridge } from '../../agent/bridge.ts';
import { locale } from '../i18n.ts';

const KIB = 1024;

const clock = new Intl.DateTimeFormat(locale, { hour: 'numeric', minute: '2-digit' });
const date = new Intl.DateTimeFormat(locale, { year: 'numeric', month: '2-digit', day: '2-digit' });

/** The time of day, with the date before it unless that is today. */
export function formatTimestamp(seconds?: number): string {
  const time = seconds ? new Date(seconds * 1000) : new Date();
  if (time.toDateString() === new Date().toDateString()) return clock.format(time);
  return `${date.format(time)} ${clock.format(time)}`;
}

const units = ['B', 'KB', 'MB', 'GB', 'TB'];

/** There are up to two decimals: 1.5 KB, 12.34 MB. */
export function formatBytes(bytes: number): string {
  let value = bytes;
  let unit = 0;
  for (; value >= KIB && unit < units.length - 1; unit += 1) value /= KIB;
  return `${Number(value.toFixed(2))} ${units[unit]}`;
}

export function findShortcutLabel(): string {
  return desktopBridge.platform === 'darwin' ? '⌘F' : 'Ctrl+F';
}
