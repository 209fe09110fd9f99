/*
 * Checks the label and the next-run text of describeScheduleCron. The first table fixes clock time
 * and zone and compares both texts exactly; the second takes its crons and expected runs from the
 * shared cron table and compares only the minutes left.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cronTable } from '../../../tests/cronTable.ts';
import { describeScheduleCron } from './cron.ts';

afterEach(() => vi.unstubAllEnvs());

// 1 October 2026 is a Thursday.
test.each([
  ['0 0 9 * * *', '2026-10-01T08:30:00', '每天 09:00', '30分钟后执行'],
  ['0 0 9 * * *', '2026-10-01T09:00:00', '每天 09:00', '10月2日执行'],
  ['0 0 9 * * *', '2026-10-01T09:01:00', '每天 09:00', '23小时后执行'],
  ['0 30 18 * * 1-5', '2026-10-02T19:00:00', '工作日 18:30', '10月5日执行'],
  ['0 0 */2 * * *', '2026-10-01T13:10:00', '每 2 小时', '50分钟后执行'],
  ['0 15 * * * *', '2026-10-01T13:10:00', '每小时 · 15 分', '5分钟后执行'],
  ['0 0 8 15 * *', '2026-10-01T00:00:00', '每月15日 08:00', '10月15日执行'],
  ['0 0 8 * * 7', '2026-10-04T00:00:00', '每周日 08:00', '8小时后执行'],
  ['30 9 * * 1', '2026-10-01T00:00:00', '每周一 09:30', '10月5日执行'],
  // No 31st within 64 days is a Monday.
  ['0 0 9 31 * 1', '2026-10-01T00:00:00', '每周一 09:00', ''],
  ['0 0 */0 * * *', '2026-10-01T00:00:00', '每 0 小时', ''],
  ['0 0 9 * 6 *', '2026-10-01T00:00:00', '在09:00, 仅于六月份', ''],
  ['at nine', '2026-10-01T00:00:00', 'at nine', ''],
])('%s at %s', (cron, now, label, next) => {
  // The times carry no offset, so new Date reads them in the local zone, which must be set first.
  vi.stubEnv('TZ', 'Asia/Shanghai');
  expect(describeScheduleCron(cron, new Date(now))).toEqual({ label, next });
});

test.each(cronTable)('the minutes to $name', ({ cron, timeZone, start, next: [first = ''] }) => {
  vi.stubEnv('TZ', timeZone);
  const halfAnHourBefore = Date.parse(first) - 30 * 60_000;
  // Half an hour ahead keeps the wait under 60 minutes, so the text counts minutes. A start later
  // than that wins, which makes the wait shorter.
  const now = Math.max(halfAnHourBefore, Date.parse(start));
  const { next } = describeScheduleCron(cron, new Date(now));
  // What the task dialog never writes has a sentence and no next run.
  if (next) expect(next).toBe(`${(Date.parse(first) - now) / 60_000}分钟后执行`);
  else expect(describeScheduleCron(cron).label).not.toBe(cron);
});
