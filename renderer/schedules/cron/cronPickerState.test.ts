/*
 * Tests the way from a cron text to the picker's fields and back, the corrections made while
 * fields change, and the faults that keep a choice from being scheduled. The round trips are
 * checked by text for chosen crons and by their next run for the shared cron table.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { nextCronRun } from '../../../shared/cron.ts';
import { cronTable } from '../../../tests/cronTable.ts';
import {
  changePickerState,
  checkPickerState,
  cronToPickerState,
  defaultCronPickerState,
  pickerStateToCron,
  tidyPickerState,
} from './cronPickerState.ts';

afterEach(() => vi.unstubAllEnvs());

// Without a third entry the cron must come back unchanged. The entry is there where the written
// form differs: five fields gain a second of 0, and Sunday as 7 becomes 0.
test.each([
  ['', 'day', '0 0 14 * * *'],
  ['10 * * * * *', 'minute'],
  ['0 15 * * * *', 'hour'],
  ['0 30 9 * * *', 'day'],
  ['0 0 0 * * *', 'day'],
  ['0 0 12 * * *', 'day'],
  ['0 30 9 * * 1', 'week'],
  ['30 9 * * 1', 'week', '0 30 9 * * 1'],
  ['0 0 8 * * 7', 'week', '0 0 8 * * 0'],
  ['0 0 8 31 * *', 'month'],
  ['0 0 8 15 1,4,7,10 *', 'quarter'],
  ['0 0 8 15 6 *', 'year'],
  // What no period can say in full stays as it is.
  ['0 0 8 31 1,4,7,10 *', 'custom'],
  ['0 0 9 * 6 *', 'custom'],
  ['0 0 9 15 * 1', 'custom'],
  ['0 0 9 * * 1-5', 'custom'],
  ['0 0 */2 * * *', 'custom'],
  ['0 */5 9 * * *', 'custom'],
  ['0 0 25 * * *', 'custom'],
  ['* * * * * *', 'custom'],
  ['0 9 * *', 'custom'],
])('"%s" is shown as %s and handed back with the same times', (cron, period, written = cron) => {
  const state = cronToPickerState(cron);
  expect([state.period, pickerStateToCron(state)]).toEqual([period, written]);
});

test.each(cronTable)('the picker keeps $cron', ({ cron, timeZone, start, next: [first = ''] }) => {
  vi.stubEnv('TZ', timeZone);
  const state = cronToPickerState(cron);
  // The text may change on the way, so the first run after start is compared instead.
  expect(nextCronRun(pickerStateToCron(state), new Date(start))).toEqual(new Date(first));
  // A string is the sentence for a valid choice; a fault would be an object.
  expect(checkPickerState(state)).toBeTypeOf('string');
});

test('a time is corrected when its field is left, not while it is typed', () => {
  const cleared = changePickerState(defaultCronPickerState, { half: 'AM', hour: '', minute: '' });
  expect([cleared.hour, cleared.minute]).toEqual(['', '']);
  const typed = changePickerState(cleared, { hour: '9', minute: '5' });
  expect(pickerStateToCron(typed)).toBe('0 5 9 * * *');
  expect(tidyPickerState(typed)).toMatchObject({ hour: '9', minute: '05' });
  // AM is still set here, yet 21 is taken as it stands and gives hour 21. Tidying then turns it
  // into 9 PM.
  const evening = changePickerState(typed, { hour: '21' });
  expect(pickerStateToCron(evening)).toBe('0 5 21 * * *');
  expect(tidyPickerState(evening)).toMatchObject({ hour: '9', half: 'PM' });
});

test('a shorter quarter shortens the day, and writing by hand starts from what was shown', () => {
  const monthly = cronToPickerState('0 0 8 31 * *');
  // Quarter 2 means February, May, August and November, so day 31 drops to 28.
  const quarterly = changePickerState(monthly, { period: 'quarter', quarter: '2' });
  expect(pickerStateToCron(quarterly)).toBe('0 0 8 28 2,5,8,11 *');
  expect(changePickerState(quarterly, { period: 'custom' }).custom).toBe('0 0 8 28 2,5,8,11 *');
});

test.each([
  ['day', { period: 'month', dayOfMonth: '' }],
  ['noNumber', { period: 'hour', minute: '' }],
  ['noNumber', { period: 'minute', second: '' }],
  ['neverComes', { period: 'year', month: '2', dayOfMonth: '30' }],
  ['empty', { period: 'custom', custom: ' ' }],
  ['unreadable', { period: 'custom', custom: '0 9 * *' }],
  ['unreadable', { period: 'custom', custom: '0 */90 * * * *' }],
] as const)('nothing is scheduled by a fault of the kind "%s"', (kind, changes) => {
  // Merged directly, because changePickerState would replace the custom text with the default cron
  // on a switch to custom.
  const state = { ...defaultCronPickerState, ...changes };
  expect(checkPickerState(state)).toMatchObject({ kind });
});
