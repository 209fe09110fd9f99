import { locale } from './i18n.ts';

const timeFormat = new Intl.DateTimeFormat(locale, { hour: 'numeric', minute: '2-digit' });
const dateFormat = new Intl.DateTimeFormat(locale, {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
});

/** The time of day, with the date in front when it was not today. Takes Unix seconds. */
export function formatTimestamp(seconds?: number): string {
  const now = new Date();
  const date = seconds ? new Date(seconds * 1000) : now;
  const time = timeFormat.format(date);
  return date.toDateString() === now.toDateString() ? time : `${dateFormat.format(date)} ${time}`;
}
