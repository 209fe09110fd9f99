/*
 * Checks the labels that groupSessionsByDay gives, and with them the order from the newest day
 * down.
 */
import { expect, test } from 'vitest';
import { groupSessionsByDay } from './dayGroups.ts';

test('days have names while they are near, and a session without a time has a place', () => {
  // At twenty past midnight, 23:50 is only half an hour ago and still has to count as yesterday.
  const now = new Date(2026, 2, 10, 0, 20);
  const times = [
    new Date(2026, 2, 10, 0, 10),
    new Date(2026, 2, 9, 23, 50),
    new Date(2026, 2, 3, 12),
    new Date(2024, 2, 3, 12),
  ];
  const sessions = [...times.map((time) => time.toISOString()), ''].map((updatedAt, index) => ({
    id: `${index}`,
    name: '',
    workingDir: '',
    messageCount: 1,
    createdAt: updatedAt,
    updatedAt,
  }));
  expect(groupSessionsByDay(sessions, now).map(({ label }) => label)).toEqual([
    'Today',
    'Yesterday',
    'Tuesday, March 3',
    'March 3, 2024',
    'Unknown',
  ]);
});
