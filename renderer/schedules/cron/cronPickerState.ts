import { nextCronRun } from '../../../shared/cron.ts';
import { cronSentence, splitCron } from './cron.ts';

export const cronPickerPeriods = [
  'minute',
  'hour',
  'day',
  'week',
  'month',
  'quarter',
  'year',
  'custom',
] as const;
type CronPickerPeriod = (typeof cronPickerPeriods)[number];

/** What the picker's fields hold, as typed. */
export interface CronPickerState {
  readonly period: CronPickerPeriod;
  readonly second: string;
  readonly minute: string;
  /** The hour on a clock of twelve hours. */
  readonly hour: string;
  readonly half: 'AM' | 'PM';
  /** 0 is Sunday. */
  readonly dayOfWeek: string;
  readonly dayOfMonth: string;
  readonly month: string;
  /** The first month of each quarter counts from this one. */
  readonly quarter: string;
  readonly custom: string;
}

const DEFAULT_CRON = '0 0 14 * * *';

export const defaultCronPickerState: CronPickerState = {
  period: 'day',
  second: '0',
  minute: '00',
  hour: '2',
  half: 'PM',
  dayOfWeek: '1',
  dayOfMonth: '1',
  month: '1',
  quarter: '1',
  custom: DEFAULT_CRON,
};

/** The months of the quarters that begin with January, February or March. */
const quarterMonthSets: Readonly<Record<string, string>> = {
  1: '1,4,7,10',
  2: '2,5,8,11',
  3: '3,6,9,12',
};
/** The days that each month of the set has. */
const quarterMaxDay: Readonly<Record<string, number>> = { 1: 30, 2: 28, 3: 30 };

export const largestDay = ({ period, quarter }: CronPickerState): number =>
  (period === 'quarter' && quarterMaxDay[quarter]) || 31;

/** The hour of the day; a field without a usable number counts as one o'clock. */
function readHour({ hour, half }: CronPickerState): number {
  const typed = Math.trunc(Number(hour)) || 1;
  if (typed === 12) return half === 'AM' ? 0 : 12;
  return half === 'AM' ? typed : typed + 12;
}

const onTwelveHourClock = (hour: number): Pick<CronPickerState, 'hour' | 'half'> => ({
  hour: String(hour % 12 || 12),
  half: hour < 12 ? 'AM' : 'PM',
});

/** The day without leading zeros; nothing when the period has no such day. */
function validDay(state: CronPickerState): string | undefined {
  const day = Number(state.dayOfMonth);
  const isDay = /^\d+$/.test(state.dayOfMonth) && day >= 1 && day <= largestDay(state);
  return isDay ? String(day) : undefined;
}

const withoutZeros = (field: string): string => field.replace(/^0+(?=\d)/, '');

/** The six fields that say what the picker shows. */
export function pickerStateToCron(state: CronPickerState): string {
  const { period, second, minute, dayOfWeek, month, quarter, custom } = state;
  const time = [withoutZeros(second), withoutZeros(minute) || '0', readHour(state)];
  const day = validDay(state) ?? '0';
  const fields = {
    minute: () => [withoutZeros(second), '*', '*', '*', '*', '*'],
    hour: () => [second, withoutZeros(minute), '*', '*', '*', '*'],
    day: () => [...time, '*', '*', '*'],
    week: () => [...time, '*', '*', dayOfWeek],
    month: () => [...time, day, '*', '*'],
    quarter: () => [...time, day, quarterMonthSets[quarter], '*'],
    year: () => [...time, day, month, '*'],
    custom: () => [custom],
  };
  return fields[period]().join(' ');
}

/** A text that is equal for two crons which differ only in how they write a number. */
function timesOf(cron: string): string {
  const fields = splitCron(cron).map(withoutZeros);
  if (fields[5] === '7') fields[5] = '0';
  return fields.join(' ');
}

/** Shows a cron under the period whose fields can say all of it, else as its own text. */
export function cronToPickerState(cron: string): CronPickerState {
  if (!cron.trim()) return defaultCronPickerState;
  const fields = splitCron(cron);
  const [months] = Object.entries(quarterMonthSets).filter(([, set]) => set === fields[4]);
  const number = (index: number, otherwise: string) =>
    /^\d+$/.test(fields[index] ?? '') ? withoutZeros(fields[index] ?? '') : otherwise;
  const state: CronPickerState = {
    period: 'custom',
    second: number(0, '0'),
    minute: number(1, '0').padStart(2, '0'),
    ...onTwelveHourClock(Number(number(2, '14'))),
    dayOfWeek: String(Number(number(5, '1')) % 7),
    dayOfMonth: number(3, '1'),
    month: number(4, '1'),
    quarter: months?.[0] ?? '1',
    custom: cron,
  };
  const saysAll = (period: CronPickerPeriod) =>
    timesOf(pickerStateToCron({ ...state, period })) === timesOf(cron);
  return { ...state, period: cronPickerPeriods.find(saysAll) ?? 'custom' };
}

export function changePickerState(
  state: CronPickerState,
  changes: Partial<CronPickerState>,
): CronPickerState {
  const next = { ...state, ...changes };
  const max = largestDay(next);
  return {
    ...next,
    // Whoever goes on by hand starts from what was shown.
    ...(changes.period === 'custom' &&
      state.period !== 'custom' && { custom: pickerStateToCron(state) }),
    ...(Number(next.dayOfMonth) > max && { dayOfMonth: String(max) }),
  };
}

/** Brings the time into its usual form, once its field is left: while typing it must not change. */
export function tidyPickerState(state: CronPickerState): CronPickerState {
  const hour = readHour(state);
  return {
    ...state,
    ...(hour < 24 && onTwelveHourClock(hour)),
    minute: state.minute.padStart(2, '0'),
  };
}

export type CronProblem =
  | { readonly kind: 'empty' | 'noNumber' | 'neverComes' }
  | { readonly kind: 'day'; readonly max: number }
  | { readonly kind: 'unreadable'; readonly text: string };

/** The sentence for what is chosen, or why nothing can be scheduled by it. */
export function checkPickerState(state: CronPickerState): string | CronProblem {
  const { period } = state;
  const hasDay = period === 'month' || period === 'quarter' || period === 'year';
  if (hasDay && !validDay(state)) return { kind: 'day', max: largestDay(state) };
  const cron = pickerStateToCron(state);
  if (!cron.trim()) return { kind: 'empty' };
  if (period !== 'custom' && cron.split(' ').includes('')) return { kind: 'noNumber' };
  try {
    const fields = cron.trim().split(/\s+/);
    if (fields.length !== 5 && fields.length !== 6) throw new Error('Expected 5 or 6 fields');
    const sentence = cronSentence(fields.join(' '), 'en');
    // The scheduler is stricter than the sentence, and a 31 February can be said.
    return nextCronRun(cron, new Date()) ? sentence : { kind: 'neverComes' };
  } catch (error) {
    return { kind: 'unreadable', text: String(error).replace(/^(\w*Error:\s*)+/, '') };
  }
}
