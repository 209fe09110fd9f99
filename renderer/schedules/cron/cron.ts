import cronstrue from 'cronstrue';
import 'cronstrue/locales/zh_CN';
import { nextCronRun } from '../../../shared/cron.ts';

const MINUTES_A_DAY = 24 * 60;
/** These are today and the 63 days after it. */
const DAYS_AHEAD = 64;

/** The fields of a cron text, the second in front even where the text leaves it out. */
export function splitCron(cron: string): string[] {
  const fields = cron.trim().split(/\s+/);
  return fields.length === 5 ? ['0', ...fields] : fields;
}

/** Says in words when a cron fires. Throws on one that cannot be read. */
export function cronSentence(cron: string, language: 'en' | 'zh_CN'): string {
  const isChinese = language === 'zh_CN';
  return cronstrue.toString(cron, {
    locale: language,
    use24HourTimeFormat: isChinese,
    logicalAndDayFields: true,
  });
}

const simpleShape = /^0 (\d+) (\d+|\*|\*\/\d+) (\*|\d+) \* (\*|1-5|[0-7])$/;

function dayText(dayOfMonth: string, dayOfWeek: string): string {
  if (dayOfWeek === '1-5') return '工作日';
  if (dayOfWeek !== '*') return `每周${'日一二三四五六'.charAt(Number(dayOfWeek) % 7)}`;
  return dayOfMonth === '*' ? '每天' : `每月${dayOfMonth}日`;
}

function simpleLabel([
  ,
  minute = '',
  hour = '',
  dayOfMonth = '',
  dayOfWeek = '',
]: string[]): string {
  if (!hour.startsWith('*')) {
    const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
    return `${dayText(dayOfMonth, dayOfWeek)} ${time}`;
  }
  const step = Number(hour.slice(2) || 1);
  const hours = step === 1 ? '每小时' : `每 ${step} 小时`;
  const minutes = Number(minute) === 0 ? '' : ` · ${minute} 分`;
  return hours + minutes;
}

function nextText(cron: string, now: Date): string {
  const next = nextCronRun(cron, now);
  const end = new Date(now.getFullYear(), now.getMonth(), now.getDate() + DAYS_AHEAD);
  if (!next || next >= end) return '';
  const minutes = Math.ceil((next.getTime() - now.getTime()) / 60_000);
  if (minutes < 60) return `${minutes}分钟后执行`;
  if (minutes < MINUTES_A_DAY) return `${Math.floor(minutes / 60)}小时后执行`;
  return `${next.getMonth() + 1}月${next.getDate()}日执行`;
}

function orElse<Value>(fallback: Value, work: () => Value): Value {
  try {
    return work();
  } catch {
    return fallback;
  }
}

/**
 * A short label of a schedule's times and, for the shapes that the task dialog writes, when it runs
 * next. A cron that cannot be read is its own label.
 */
export function describeScheduleCron(
  cron: string,
  now = new Date(),
): { label: string; next: string } {
  const fields = splitCron(cron).join(' ');
  const simple = simpleShape.exec(fields);
  if (!simple) return { label: orElse(cron, () => cronSentence(cron, 'zh_CN')), next: '' };
  return { label: simpleLabel(simple), next: orElse('', () => nextText(fields, now)) };
}
