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

export function formatByteCount(bytes: number): string {
  if (bytes < KIB) return `${bytes}B`;
  if (bytes < KIB ** 2) return `${(bytes / KIB).toFixed(0)}KB`;
  if (bytes < KIB ** 3) return `${(bytes / KIB ** 2).toFixed(0)}MB`;
  return `${(bytes / KIB ** 3).toFixed(1)}GB`;
}

/** The keys that open the find bar. */
export function findShortcutLabel(): string {
  return desktopBridge.platform === 'darwin' ? '⌘F' : 'Ctrl+F';
}
