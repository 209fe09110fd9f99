/*
 * Lets the user build a cron expression from a period and a few fields, or type one directly. The
 * fields live in one state object, and both the expression and its check are derived from it at
 * each render, so they cannot disagree. Edits pass through the functions of `cronPickerState.ts`,
 * which hold the rules, while the code here chooses the visible fields and words the problems.
 * Whenever the expression or its validity changes, both are reported to the owner, who has to heed
 * validity before saving.
 */
import {
  type ComponentProps,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useState,
} from 'react';
import { defineMessages, type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import {
  changePickerState,
  checkPickerState,
  type CronPickerState,
  type CronProblem,
  cronPickerPeriods,
  cronToPickerState,
  largestDay,
  pickerStateToCron,
  tidyPickerState,
} from './cronPickerState.ts';

const messages = defineMessages({
  every: { id: 'cronPicker.every', defaultMessage: 'Every' },
  mode: { id: 'cronPicker.mode', defaultMessage: 'Mode' },
  cronExpression: { id: 'cronPicker.cronExpression', defaultMessage: 'Cron expression' },
  inMonth: { id: 'cronPicker.inMonth', defaultMessage: 'in' },
  startingMonth: { id: 'cronPicker.startingMonth', defaultMessage: 'starting month' },
  onDay: { id: 'cronPicker.onDay', defaultMessage: 'on day' },
  on: { id: 'cronPicker.on', defaultMessage: 'on' },
  at: { id: 'cronPicker.at', defaultMessage: 'at' },
  atMinute: { id: 'cronPicker.atMinute', defaultMessage: 'at minute' },
  atSecond: { id: 'cronPicker.atSecond', defaultMessage: 'at second' },
});

/**
 * Keyed by the period values of the picker state, because the period menu looks its labels up by
 * value.
 */
const periods = defineMessages({
  minute: { id: 'cronPicker.minute', defaultMessage: 'Minute' },
  hour: { id: 'cronPicker.hour', defaultMessage: 'Hour' },
  day: { id: 'cronPicker.day', defaultMessage: 'Day' },
  week: { id: 'cronPicker.week', defaultMessage: 'Week' },
  month: { id: 'cronPicker.month', defaultMessage: 'Month' },
  quarter: { id: 'cronPicker.quarter', defaultMessage: 'Quarter' },
  year: { id: 'cronPicker.year', defaultMessage: 'Year' },
  custom: { id: 'cronPicker.custom', defaultMessage: 'Custom cron' },
});

const monthNames = defineMessages({
  january: { id: 'cronPicker.january', defaultMessage: 'January' },
  february: { id: 'cronPicker.february', defaultMessage: 'February' },
  march: { id: 'cronPicker.march', defaultMessage: 'March' },
  april: { id: 'cronPicker.april', defaultMessage: 'April' },
  may: { id: 'cronPicker.may', defaultMessage: 'May' },
  june: { id: 'cronPicker.june', defaultMessage: 'June' },
  july: { id: 'cronPicker.july', defaultMessage: 'July' },
  august: { id: 'cronPicker.august', defaultMessage: 'August' },
  september: { id: 'cronPicker.september', defaultMessage: 'September' },
  october: { id: 'cronPicker.october', defaultMessage: 'October' },
  november: { id: 'cronPicker.november', defaultMessage: 'November' },
  december: { id: 'cronPicker.december', defaultMessage: 'December' },
});
/**
 * The order matters: `Object.values` keeps the order of declaration, and a month's value is its
 * position plus one, so March at index 2 becomes "3".
 */
const months = Object.values(monthNames);

const weekdayNames = defineMessages({
  sunday: { id: 'cronPicker.sunday', defaultMessage: 'Sunday' },
  monday: { id: 'cronPicker.monday', defaultMessage: 'Monday' },
  tuesday: { id: 'cronPicker.tuesday', defaultMessage: 'Tuesday' },
  wednesday: { id: 'cronPicker.wednesday', defaultMessage: 'Wednesday' },
  thursday: { id: 'cronPicker.thursday', defaultMessage: 'Thursday' },
  friday: { id: 'cronPicker.friday', defaultMessage: 'Friday' },
  saturday: { id: 'cronPicker.saturday', defaultMessage: 'Saturday' },
});
/**
 * Sunday has to stay first, as the position is the value: Sunday is "0" and Saturday "6".
 */
const weekdays = Object.values(weekdayNames);

/**
 * Keyed by the kind of problem. The kind "unreadable" has no entry because it brings its own text,
 * and the problem itself fills in `{max}`.
 */
const problems = defineMessages({
  day: { id: 'cronPicker.invalidDayOfMonth', defaultMessage: 'Day must be between 1 and {max}' },
  empty: { id: 'cronPicker.emptyCronError', defaultMessage: 'Cron expression cannot be empty' },
  noNumber: { id: 'cronPicker.missingNumber', defaultMessage: 'Enter a number from 0 to 59' },
  neverComes: { id: 'cronPicker.neverComes', defaultMessage: 'This date never comes' },
});

/**
 * These values go into the state as they are; together with an hour from 1 to 12 they give the
 * time of day.
 */
const halves = [
  { value: 'AM', label: 'AM' },
  { value: 'PM', label: 'PM' },
] as const;

/**
 * The visible label is hidden from screen readers because the fields inside carry their own
 * `aria-label`; otherwise the same words could be read twice.
 */
function Labelled({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex items-center gap-2">
      <span aria-hidden className="text-sm text-text-secondary">
        {label}
      </span>
      {children}
    </div>
  );
}

/**
 * The limits suit minutes and seconds. Props are spread last, so the day and hour fields can
 * replace them. The limits do not stop anyone from typing a number outside them, so the state
 * still has to be checked.
 */
const NumberInput = (props: ComponentProps<typeof Input>) => (
  <Input type="number" min={0} max={59} className="w-16 px-2 tabular-nums" {...props} />
);

interface CronPickerProps {
  /** The schedule as it is stored, not the times chosen so far; none for a new one. */
  schedule?: { readonly cron: string } | undefined;
  /** Called with the expression at first and after every change, even while it is not valid. */
  onChange: (cron: string) => void;
  /**
   * Called together with `onChange`, right after it. True means that the check gave a description
   * and not a problem.
   */
  isValid: (isValid: boolean) => void;
}

/** Chooses when something is repeated, and says it as a cron expression with seconds. */
export function CronPicker({ schedule, ...reports }: CronPickerProps) {
  // A new schedule counts as an empty expression. As this text is also the key, a stored schedule
  // with other times mounts a new `Picker`, and unsaved edits are dropped.
  const cron = schedule?.cron ?? '';
  // A fresh record with the same times must not take away what is being typed.
  return <Picker key={cron} initialCron={cron} {...reports} />;
}

function Picker({
  initialCron,
  onChange,
  isValid,
}: Omit<CronPickerProps, 'schedule'> & { initialCron: string }) {
  const { formatMessage } = useIntl();
  // The stored expression is read once, when the picker mounts; later changes to it arrive only
  // through the new key.
  const [state, setState] = useState(() => cronToPickerState(initialCron));
  const messageId = useId();
  const { period } = state;
  const cron = pickerStateToCron(state);
  // Either a text that describes the schedule or an object that names the problem. Both end up in
  // the line under the fields, in different colours.
  const check = checkPickerState(state);
  const canRun = typeof check === 'string';

  // An effect event sees the latest callbacks without being a dependency, so an owner that passes
  // new functions at each render does not cause another report.
  const report = useEffectEvent(() => {
    onChange(cron);
    isValid(canRun);
  });
  // Runs once after mounting, so the owner learns the initial expression without any edit, and
  // then only if one of the two values differs. An edit that leaves both as they were reports
  // nothing.
  useEffect(() => report(), [cron, canRun]);

  // Edits go through `changePickerState` and not through a plain spread, so that rules between
  // fields have one place.
  const change = (changes: Partial<CronPickerState>) => setState(changePickerState(state, changes));
  // Called when the hour or minute field loses the focus. Doing it at each keystroke would change
  // a number while it is still being typed.
  const tidy = () => setState(tidyPickerState(state));
  // Values are texts, counted from `first`: the months from 1 give "1" to "12", the weekdays from
  // 0 give "0" to "6".
  const options = (names: readonly MessageDescriptor[], first: number) =>
    names.map((name, index) => ({ value: String(first + index), label: formatMessage(name) }));
  // An unreadable expression is explained by its own text. For the others the kind selects the
  // message: a day problem with a `max` of 30 reads "Day must be between 1 and 30".
  const explain = (problem: CronProblem) =>
    problem.kind === 'unreadable' ? problem.text : formatMessage(problems[problem.kind], problem);

  /** A field under its label; the label is also its accessible name. */
  const number = (
    label: MessageDescriptor,
    field: 'second' | 'minute' | 'dayOfMonth',
    limits: ComponentProps<typeof Input> = {},
  ) => (
    <Labelled label={formatMessage(label)}>
      <NumberInput
        aria-label={formatMessage(label)}
        value={state[field]}
        onChange={({ currentTarget }) => change({ [field]: currentTarget.value })}
        {...limits}
      />
    </Labelled>
  );
  // A menu under its label. Weekdays are numbered from 0, months and quarters from 1; for a
  // quarter the value is the month it starts in, so the menu offers just the first three.
  const choice = (
    label: MessageDescriptor,
    field: 'dayOfWeek' | 'month' | 'quarter',
    names: readonly MessageDescriptor[],
  ) => (
    <Labelled label={formatMessage(label)}>
      <Select
        aria-label={formatMessage(label)}
        className="w-32"
        options={options(names, field === 'dayOfWeek' ? 0 : 1)}
        value={state[field]}
        onValueChange={(value) => change({ [field]: value })}
      />
    </Labelled>
  );

  // True for day, week, month, quarter and year. An hourly schedule asks for the minute alone, one
  // for every minute asks for the second, and a custom one has its times in the expression.
  const hasTime = period !== 'minute' && period !== 'hour' && period !== 'custom';
  // These periods fall on a day of the month. The upper limit of that field comes from
  // `largestDay(state)`, so it follows the other choices.
  const hasDay = period === 'month' || period === 'quarter' || period === 'year';
  // "Every" reads on into the name of a period, which would make no sense before the custom entry,
  // so that one is labelled as a mode.
  const periodLabel = formatMessage(period === 'custom' ? messages.mode : messages.every);
  return (
    <div className="grid gap-2">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <Labelled label={periodLabel}>
          <Select
            aria-label={periodLabel}
            className="w-36"
            options={cronPickerPeriods.map((value) => ({
              value,
              label: formatMessage(periods[value]),
            }))}
            value={period}
            onValueChange={(value) => change({ period: value })}
          />
        </Labelled>
        {period === 'custom' && (
          <Input
            aria-label={formatMessage(messages.cronExpression)}
            aria-describedby={messageId}
            className="w-56 font-mono text-sm"
            spellCheck={false}
            value={state.custom}
            onChange={({ currentTarget }) => change({ custom: currentTarget.value })}
          />
        )}
        {period === 'quarter' && choice(messages.startingMonth, 'quarter', months.slice(0, 3))}
        {period === 'year' && choice(messages.inMonth, 'month', months)}
        {hasDay && number(messages.onDay, 'dayOfMonth', { min: 1, max: largestDay(state) })}
        {period === 'week' && choice(messages.on, 'dayOfWeek', weekdays)}
        {hasTime && (
          <Labelled label={formatMessage(messages.at)}>
            <NumberInput
              aria-label={formatMessage(periods.hour)}
              min={1}
              max={12}
              value={state.hour}
              onChange={({ currentTarget }) => change({ hour: currentTarget.value })}
              onBlur={tidy}
            />
            <span aria-hidden>:</span>
            <NumberInput
              aria-label={formatMessage(periods.minute)}
              value={state.minute}
              onChange={({ currentTarget }) => change({ minute: currentTarget.value })}
              onBlur={tidy}
            />
            <Select
              aria-label="AM / PM"
              className="w-20"
              options={halves}
              value={state.half}
              onValueChange={(half) => change({ half })}
            />
          </Labelled>
        )}
        {period === 'hour' && number(messages.atMinute, 'minute')}
        {period === 'minute' && number(messages.atSecond, 'second')}
      </div>
      <output
        id={messageId}
        className={canRun ? 'text-sm text-text-secondary' : 'text-sm text-text-danger'}
      >
        {canRun ? check : explain(check)}
      </output>
    </div>
  );
}
