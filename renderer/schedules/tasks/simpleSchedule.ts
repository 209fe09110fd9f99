export type ScheduleFrequency = 'daily' | 'weekdays' | 'weekly' | 'monthly' | 'hourly';

/** When a task of the simple form runs, in the computer's own time. */
export interface SimpleSchedule {
  frequency: ScheduleFrequency;
  /** The hours from one run to the next, when `hourly`. */
  interval: number;
  /** Counts from 0, Sunday, when `weekly`. */
  weekday: number;
  /** Counts from 1, when `monthly`. */
  monthDay: number;
  /** "HH:MM"; the hour is left out of account when `hourly`. */
  time: string;
}

/** A day divides into these without a rest, so that the last run of a day keeps its distance. */
export const scheduleHourIntervals: readonly number[] = [1, 2, 3, 4, 6, 8, 12];

export function buildSimpleCron(schedule: SimpleSchedule): string {
  const { frequency, interval, weekday, monthDay, time } = schedule;
  const [, hour, minute] = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(time) ?? [];
  if (!hour || !minute) throw new Error('请设置 24 小时制时间。');
  const hourly = frequency === 'hourly';
  if (hourly && !scheduleHourIntervals.includes(interval)) {
    throw new Error('请选择可用的时间间隔。');
  }
  const everyHours = interval === 1 ? '*' : `*/${interval}`;
  const days: Partial<Record<ScheduleFrequency, string>> = {
    weekdays: '1-5',
    weekly: String(weekday),
  };
  return [
    0,
    Number(minute),
    hourly ? everyHours : Number(hour),
    frequency === 'monthly' ? monthDay : '*',
    '*',
    days[frequency] ?? '*',
  ].join(' ');
}
