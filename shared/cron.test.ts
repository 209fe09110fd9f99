/*
 * Runs a shared table of schedules through `nextCronRun`, each under its own time zone.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cronTable } from '../tests/cronTable.ts';
import { nextCronRun } from './cron.ts';

afterEach(() => vi.unstubAllEnvs());

test.each(cronTable)('$cron in $timeZone: $name', ({ cron, timeZone, start, next }) => {
  vi.stubEnv('TZ', timeZone);
  let from = new Date(start);
  // Each run found is the start of the next search, so a time returned twice fails.
  const found = next.map(() => Number((from = nextCronRun(cron, from)!)));
  expect(found).toEqual(next.map((time) => Date.parse(time)));
});

test.each(['', '@daily', '0 9 * *', '0 0 9 * * 8', '0 0 9 * * * 2030', 'at nine'])(
  '"%s" is no cron',
  (cron) => expect(() => nextCronRun(cron, new Date())).toThrow(),
);
