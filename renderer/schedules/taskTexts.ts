import type { ScheduledJob } from '../agent/records/sessions.ts';
import type { LocalTaskMetadata } from './tasks/taskMetadata.ts';

/** Tasks of the product's own form have ids that nobody can read. */
const OWN_ID = 'ov-';

export function taskTitle(id: string, local: LocalTaskMetadata | undefined): string {
  if (local?.title) return local.title;
  return id.startsWith(OWN_ID) ? `定时任务 ${id.slice(OWN_ID.length).slice(0, 6)}` : id;
}

const dateAndTime = new Intl.DateTimeFormat('zh-CN', { dateStyle: 'medium', timeStyle: 'short' });

/** Empty when there is no such time. */
export function formatRunTime(time: string | null | undefined): string {
  const date = new Date(time ?? '');
  return Number.isNaN(date.getTime()) ? '' : dateAndTime.format(date);
}

export function taskSummary({ lastRun }: ScheduledJob, local: LocalTaskMetadata | undefined) {
  return local?.summary || `上次运行 · ${formatRunTime(lastRun) || '暂无记录'}`;
}
