import type { SessionListItem } from '../../agent/session/sessions.ts';
import { sessionActivityTime } from '../sidebarState.ts';

export interface DayGroup {
  readonly label: string;
  /** Local midnight; 0 for sessions whose time cannot be read. */
  readonly date: number;
  readonly sessions: readonly SessionListItem[];
}

const DAY_MS = 24 * 60 * 60 * 1000;

const dayOfThisYear = new Intl.DateTimeFormat('en-US', {
  weekday: 'long',
  month: 'long',
  day: 'numeric',
});
const anyDay = new Intl.DateTimeFormat('en-US', { year: 'numeric', month: 'long', day: 'numeric' });

function midnightOf(time: Date): number {
  return new Date(time.getFullYear(), time.getMonth(), time.getDate()).getTime();
}

function labelOf(date: number, now: Date): string {
  if (!date) return 'Unknown';
  const today = midnightOf(now);
  if (date === today) return 'Today';
  // Half a day before midnight is yesterday, however long the day of a clock change was.
  if (date === midnightOf(new Date(today - DAY_MS / 2))) return 'Yesterday';
  const isThisYear = new Date(date).getFullYear() === now.getFullYear();
  return (isThisYear ? dayOfThisYear : anyDay).format(date);
}

/** Puts the newest day first; the sessions of a day keep their order. */
export function groupSessionsByDay(
  sessions: readonly SessionListItem[],
  now = new Date(),
): DayGroup[] {
  const days = new Map<number, SessionListItem[]>();
  for (const session of sessions) {
    const date = midnightOf(new Date(sessionActivityTime(session))) || 0;
    const day = days.get(date);
    if (day) day.push(session);
    else days.set(date, [session]);
  }
  return [...days]
    .toSorted(([a], [b]) => b - a)
    .map(([date, list]) => ({ label: labelOf(date, now), date, sessions: list }));
}
