/** When crons fire. `next` are the first times after `start`, of which it is none itself. */
export interface CronRow {
  /**
   * Tells the case in words, for whoever reads a failing row. It has no part in the time
   * reckoning.
   */
  name: string;
  /**
   * Six fields from second to weekday: 0 30 18 * * 1-5 is 18:30:00 from Monday to Friday. With
   * five fields the second is missing and counts as 0, so 30 9 * * 1 means Mondays at 9:30:00.
   */
  cron: string;
  /**
   * The zone in whose wall clock the fields of cron are read. A new row must give start and next
   * the offset that this zone has at that moment, or it names another instant.
   */
  timeZone: string;
  /**
   * Carries its offset, so it is the same instant whatever zone the computer is set to. It may
   * itself fit the cron, as 09:00:00 does in the first row, and must then not be returned.
   */
  start: string;
  /**
   * Ascending and without a gap: each entry is the first fitting time after the one before. Two
   * entries are the least in a row, and two rows about clock changes have three.
   */
  next: string[];
}

/** The times are those of Shanghai, eight hours ahead of UTC; 1 October 2026 is a Thursday. */
const plain: [name: string, cron: string, start: string, next: string[]][] = [
  [
    'every day, of which the time that has just come is past',
    '0 0 9 * * *',
    '2026-10-01T09:00:00+08:00',
    ['2026-10-02T09:00:00+08:00', '2026-10-03T09:00:00+08:00'],
  ],
  [
    'a second',
    '15 0 9 * * *',
    '2026-10-01T09:00:14+08:00',
    ['2026-10-01T09:00:15+08:00', '2026-10-02T09:00:15+08:00'],
  ],
  [
    'a step of seconds',
    '*/20 * * * * *',
    '2026-10-01T09:00:20+08:00',
    ['2026-10-01T09:00:40+08:00', '2026-10-01T09:01:00+08:00'],
  ],
  [
    'five fields, without a second',
    '30 9 * * 1',
    '2026-10-01T00:00:00+08:00',
    ['2026-10-05T09:30:00+08:00', '2026-10-12T09:30:00+08:00'],
  ],
  [
    'workdays',
    '0 30 18 * * 1-5',
    '2026-10-02T19:00:00+08:00',
    ['2026-10-05T18:30:00+08:00', '2026-10-06T18:30:00+08:00'],
  ],
  [
    'Sunday as 0',
    '0 5 8 * * 0',
    '2026-10-01T00:00:00+08:00',
    ['2026-10-04T08:05:00+08:00', '2026-10-11T08:05:00+08:00'],
  ],
  [
    'Sunday as 7',
    '0 5 8 * * 7',
    '2026-10-01T00:00:00+08:00',
    ['2026-10-04T08:05:00+08:00', '2026-10-11T08:05:00+08:00'],
  ],
  [
    'a list of weekdays',
    '0 0 9 * * 2,6',
    '2026-10-01T00:00:00+08:00',
    ['2026-10-03T09:00:00+08:00', '2026-10-06T09:00:00+08:00'],
  ],
  [
    'a day of the month, which short months leave out',
    '0 59 23 31 * *',
    '2026-10-31T23:59:00+08:00',
    ['2026-12-31T23:59:00+08:00', '2027-01-31T23:59:00+08:00'],
  ],
  [
    'a day of the month and a weekday: both must hold',
    '0 0 9 13 * 5',
    '2026-10-01T00:00:00+08:00',
    ['2026-11-13T09:00:00+08:00', '2027-08-13T09:00:00+08:00'],
  ],
  [
    'a month',
    '0 0 9 * 6 *',
    '2026-10-01T00:00:00+08:00',
    ['2027-06-01T09:00:00+08:00', '2027-06-02T09:00:00+08:00'],
  ],
  [
    'quarters',
    '0 0 8 15 1,4,7,10 *',
    '2026-10-15T08:00:00+08:00',
    ['2027-01-15T08:00:00+08:00', '2027-04-15T08:00:00+08:00'],
  ],
  [
    'a year',
    '0 0 8 29 2 *',
    '2026-10-01T00:00:00+08:00',
    ['2028-02-29T08:00:00+08:00', '2032-02-29T08:00:00+08:00'],
  ],
  [
    'every hour',
    '0 15 * * * *',
    '2026-10-01T09:15:00+08:00',
    ['2026-10-01T10:15:00+08:00', '2026-10-01T11:15:00+08:00'],
  ],
  [
    'a step of hours, which begins anew each day',
    '0 0 */5 * * *',
    '2026-10-01T15:30:00+08:00',
    ['2026-10-01T20:00:00+08:00', '2026-10-02T00:00:00+08:00'],
  ],
  [
    'a range of hours',
    '0 0 9-17 * * *',
    '2026-10-01T16:30:00+08:00',
    ['2026-10-01T17:00:00+08:00', '2026-10-02T09:00:00+08:00'],
  ],
];

/** New York loses the hour from 2:00 on 8 March 2026, and has that from 1:00 twice on 1 November. */
const clockChanges: typeof plain = [
  [
    'a time that the change to summer time leaves out comes right after the gap',
    '0 30 2 * * *',
    '2026-03-07T12:00:00-05:00',
    ['2026-03-08T03:00:00-04:00', '2026-03-09T02:30:00-04:00'],
  ],
  [
    'nine o’clock stays nine o’clock in spring',
    '0 0 9 * * *',
    '2026-03-07T08:00:00-05:00',
    ['2026-03-07T09:00:00-05:00', '2026-03-08T09:00:00-04:00'],
  ],
  [
    'every hour, with one less in spring',
    '0 0 * * * *',
    '2026-03-08T00:30:00-05:00',
    ['2026-03-08T01:00:00-05:00', '2026-03-08T03:00:00-04:00', '2026-03-08T04:00:00-04:00'],
  ],
  [
    'a time that comes twice in autumn counts once',
    '0 30 1 * * *',
    '2026-10-31T12:00:00-04:00',
    ['2026-11-01T01:30:00-04:00', '2026-11-02T01:30:00-05:00'],
  ],
  [
    'every hour, with one more in autumn',
    '0 0 * * * *',
    '2026-11-01T00:30:00-04:00',
    ['2026-11-01T01:00:00-04:00', '2026-11-01T01:00:00-05:00', '2026-11-01T02:00:00-05:00'],
  ],
];

/**
 * Puts the zone behind the four elements of a row and then gives the five their names. The rows
 * need as const to stay tuples: as plain arrays they would lose which position holds a string and
 * which the list of times, and the destructuring below would no longer fit CronRow.
 */
export const cronTable: CronRow[] = [
  ...plain.map((row) => [...row, 'Asia/Shanghai'] as const),
  ...clockChanges.map((row) => [...row, 'America/New_York'] as const),
].map(([name, cron, start, next, timeZone]) => ({ name, cron, timeZone, start, next }));
