import type { SessionListItem } from '../../agent/session/sessions.ts';
import type { DayGroup } from './dayGroups.ts';

/** Where the cards of the history stand. Their sizes are fixed, so only those in sight are drawn. */

const HEADING_PX = 36;
export const CARD_PX = 112;
export const GAP_PX = 12;
const ROW_PX = CARD_PX + GAP_PX;
const NARROWEST_CARD_PX = 220;
const MOST_COLUMNS = 5;

interface PlacedDay extends DayGroup {
  readonly top: number;
  readonly height: number;
}

export function columnsIn(width: number): number {
  const fitting = Math.floor((width + GAP_PX) / (NARROWEST_CARD_PX + GAP_PX));
  return Math.min(Math.max(fitting, 1), MOST_COLUMNS);
}

export function placeDays(days: readonly DayGroup[], columns: number): PlacedDay[] {
  let top = 0;
  return days.map((day) => {
    const height = HEADING_PX + Math.ceil(day.sessions.length / columns) * ROW_PX;
    const placed = { ...day, top, height };
    top += height;
    return placed;
  });
}

interface ShownDay extends PlacedDay {
  /** The first card drawn, and how far below the heading it stands. */
  readonly first: number;
  readonly offset: number;
  readonly shown: readonly SessionListItem[];
}

/** What of the days stands between two heights. */
export function daysBetween(
  days: readonly PlacedDay[],
  columns: number,
  from: number,
  to: number,
): ShownDay[] {
  return days
    .filter(({ top, height }) => top < to && top + height > from)
    .map((day) => {
      const start = day.top + HEADING_PX;
      const skippedRows = Math.max(0, Math.floor((from - start) / ROW_PX));
      const first = skippedRows * columns;
      const end = Math.ceil((to - start) / ROW_PX) * columns;
      const shown = day.sessions.slice(first, Math.max(first, end));
      return { ...day, first, offset: skippedRows * ROW_PX, shown };
    });
}
