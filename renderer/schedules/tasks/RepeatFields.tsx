/*
 * Turns a schedule into a few selects and each choice into a partial change. It holds no state:
 * the value shown comes from `schedule`, and the caller has to merge what onChange reports. The
 * options are built once, when the module loads, and their string values must match exactly what
 * the component derives from the schedule, or a select would find no option for its value.
 */
import type { ReactNode } from 'react';
import { Select } from '../../shell/ui/Select.tsx';
import {
  type ScheduleFrequency,
  scheduleHourIntervals,
  type SimpleSchedule,
} from './simpleSchedule.ts';

/**
 * Frequency and interval share one option, so both are packed into its value: an interval of 2
 * gives 'hourly 2', which chooseRule takes apart again.
 */
const hourly = (interval: number) => ({
  value: `hourly ${interval}`,
  label: interval === 1 ? '每小时' : `每隔 ${interval} 小时`,
});
const rules = [
  { value: 'daily', label: '每天' },
  { value: 'weekdays', label: '周一至周五' },
  { value: 'weekly', label: '每周' },
  { value: 'monthly', label: '每月' },
  ...scheduleHourIntervals.map(hourly),
];

/**
 * Both ends are included, hence the added one: numbers(0, 23) gives 24 values.
 */
const numbers = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index);
/**
 * The padded text is also the value, since it is compared with a part of a time such as '07:30'. A
 * plain '7' would not match there.
 */
const twoDigits = (value: number) => {
  const label = String(value).padStart(2, '0');
  return { value: label, label };
};
const hours = numbers(0, 23).map(twoDigits);
const minutes = numbers(0, 59).map(twoDigits);
/**
 * Sunday is 0 but comes last in the list. The number is also the position in the string of
 * characters: 0 gives 日, 1 gives 一.
 */
const weekdays = [1, 2, 3, 4, 5, 6, 0].map((day) => ({
  value: String(day),
  label: `星期${'日一二三四五六'.charAt(day)}`,
}));
/**
 * Not padded, unlike the hours, because the value is compared with String(monthDay): day 5 is '5'.
 */
const monthDays = numbers(1, 31).map((day) => ({ value: String(day), label: `${day} 日` }));

function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex items-center gap-2">
      <span className="shrink-0 text-text-secondary">{label}</span>
      {children}
    </div>
  );
}

interface RepeatFieldsProps {
  schedule: SimpleSchedule;
  disabled: boolean;
  onChange: (changes: Partial<SimpleSchedule>) => void;
}

/** Says when a task runs, in the few ways that need no explanation. */
export function RepeatFields({ schedule, disabled, onChange }: RepeatFieldsProps) {
  const { frequency, interval, weekday, monthDay, time } = schedule;
  const isHourly = frequency === 'hourly';
  const [hour = '', minute = ''] = time.split(':');

  function chooseRule(rule: string): void {
    // 'hourly 2' becomes the frequency 'hourly' and the interval 2. 'daily' has no second part, so
    // the change leaves the interval out and the schedule keeps its earlier one. The cast holds
    // because only values from `rules` arrive here.
    const [chosen, hoursBetween] = rule.split(' ') as [ScheduleFrequency, string?];
    onChange({ frequency: chosen, ...(hoursBetween && { interval: Number(hoursBetween) }) });
  }

  // Used in both layouts below. The hour is written back even when it is not shown: choosing 15 at
  // '09:30' gives '09:15', so the 9 is still there after a change from hourly to daily.
  const minuteSelect = (
    <Select
      aria-label="分钟"
      className="w-18 tabular-nums"
      disabled={disabled}
      options={minutes}
      value={minute}
      onValueChange={(chosen) => onChange({ time: `${hour}:${chosen}` })}
    />
  );
  return (
    <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
      <Row label="重复">
        <Select
          aria-label="重复"
          className="w-32"
          disabled={disabled}
          options={rules}
          value={isHourly ? `hourly ${interval}` : frequency}
          onValueChange={chooseRule}
        />
        {frequency === 'weekly' && (
          <Select
            aria-label="星期"
            className="w-24"
            disabled={disabled}
            options={weekdays}
            value={String(weekday)}
            onValueChange={(chosen) => onChange({ weekday: Number(chosen) })}
          />
        )}
        {frequency === 'monthly' && (
          <Select
            aria-label="日期"
            className="w-24"
            disabled={disabled}
            options={monthDays}
            value={String(monthDay)}
            onValueChange={(chosen) => onChange({ monthDay: Number(chosen) })}
          />
        )}
      </Row>
      {isHourly ? (
        <Row label="分钟">第{minuteSelect}分</Row>
      ) : (
        <Row label="时间">
          <Select
            aria-label="小时"
            className="w-18 tabular-nums"
            disabled={disabled}
            options={hours}
            value={hour}
            onValueChange={(chosen) => onChange({ time: `${chosen}:${minute}` })}
          />
          :{minuteSelect}
        </Row>
      )}
    </div>
  );
}
