/*
 * Checks which cards daysBetween picks from a very long day, and how many columns columnsIn allows
 * for a width.
 */
import { expect, test } from 'vitest';
import type { SessionListItem } from '../../agent/session/sessions.ts';
import { CARD_PX, columnsIn, daysBetween, GAP_PX, placeDays } from './dayLayout.ts';

const day = (date: number, count: number) => ({
  date,
  label: '',
  sessions: Array.from(
    { length: count },
    (_, index) => ({ id: `${date}-${index}` }) as SessionListItem,
  ),
});

test('only the cards between two heights are drawn, where they would stand among all', () => {
  const days = placeDays([day(3, 2), day(2, 10_000), day(1, 1)], 4);
  const [, long, last] = days;
  const row = CARD_PX + GAP_PX;
  // The heading takes the first 36 pixels, so the range begins in row 999, counted from 0: first
  // is 3996, and rows 999 to 1002 give 16 cards.
  const found = daysBetween(days, 4, long!.top + 1_000 * row, long!.top + 1_003 * row);
  expect(found.map(({ date }) => date)).toEqual([2]);
  const [{ first, offset, shown } = {}] = found as ReturnType<typeof daysBetween>;
  expect(first).toBe((offset! / row) * 4);
  expect(shown![0]?.id).toBe(`2-${first}`);
  expect(shown!.length).toBeLessThanOrEqual(5 * 4);
  expect(last!.top).toBe(long!.top + long!.height);
});

// 700 gives floor(712 / 232) = 3; 100 would give 0 and is raised to 1, 5000 would give 21 and is
// held at 5.
test.each([
  [100, 1],
  [700, 3],
  [5_000, 5],
])('a list of %i pixels has %i columns', (width, columns) => {
  expect(columnsIn(width)).toBe(columns);
});
