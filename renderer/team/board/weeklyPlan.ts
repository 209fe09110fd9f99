import { type ExpertRoleKey, expertRoles } from '../../../shared/expertRoles.ts';
import {
  taskName,
  type TaskVersion,
  taskStatusLabels,
  type WorkbenchTask,
} from './workbenchTasks.ts';
import { removeText, storeText } from '../../lib/localTexts.ts';

const DAY_MS = 86_400_000;
/** Beijing is this far ahead of UTC all year. */
const BEIJING_OFFSET_MS = 28_800_000;

/** A week from Monday 00:00 in Beijing. */
export interface PlanWeek {
  /** The dates of this Monday and the next one, as YYYY-MM-DD. */
  readonly start: string;
  readonly end: string;
  readonly startMs: number;
  readonly endMs: number;
  /** The week's first and last day. */
  readonly description: string;
}

const longDate = new Intl.DateTimeFormat('zh-CN', { dateStyle: 'long', timeZone: 'UTC' });
const isoDate = (day: number) => new Date(day).toISOString().slice(0, 10);

export function beijingWeek(now: number = Date.now()): PlanWeek {
  const inBeijing = now + BEIJING_OFFSET_MS;
  const weekday = (new Date(inBeijing).getUTCDay() + 6) % 7;
  const monday = (Math.floor(inBeijing / DAY_MS) - weekday) * DAY_MS;
  const startMs = monday - BEIJING_OFFSET_MS;
  return {
    start: isoDate(monday),
    end: isoDate(monday + 7 * DAY_MS),
    startMs,
    endMs: startMs + 7 * DAY_MS,
    description: `${longDate.format(monday)} — ${longDate.format(monday + 6 * DAY_MS)}`,
  };
}

function isMadeIn({ startMs, endMs }: PlanWeek, { at }: TaskVersion): boolean {
  const time = Date.parse(at);
  return time >= startMs && time < endMs;
}

/** Tasks without a schedule belong to every week. */
export function tasksOfWeek(tasks: readonly WorkbenchTask[], week: PlanWeek) {
  return tasks.filter(
    ({ scheduled }) => !scheduled || (scheduled >= week.start && scheduled < week.end),
  );
}

/** The tasks of a week whose draft was planned or written in it. */
export const draftsOfWeek = (tasks: readonly WorkbenchTask[], week: PlanWeek) =>
  tasks.filter(
    ({ draft, scheduled, versions = [] }) =>
      draft.trim() && (scheduled || versions.some((version) => isMadeIn(week, version))),
  );

/** Points are added as whole ten-thousandths, so that no sum drifts. */
const POINT_PARTS = 10_000;

/** The points that each role's drafts of the week have cost, and their sum. */
export function pointsOfWeek(tasks: readonly WorkbenchTask[], week: PlanWeek) {
  const parts = new Map<ExpertRoleKey, number>();
  for (const { role, versions = [] } of tasks) {
    for (const version of versions) {
      const points = version.points ?? 0;
      if (!Number.isFinite(points) || points <= 0 || !isMadeIn(week, version)) continue;
      parts.set(role, (parts.get(role) ?? 0) + Math.round(points * POINT_PARTS));
    }
  }
  const sum = [...parts.values()].reduce((total, part) => total + part, 0);
  return {
    used: sum / POINT_PARTS,
    byRole: [...parts].map(([role, part]) => ({ role, points: part / POINT_PARTS })),
  };
}

export function draftsAsMarkdown(tasks: readonly WorkbenchTask[]): string {
  const sections = tasks.map((task) => {
    const { role, status, scheduled, draft } = task;
    const details = [expertRoles[role].name, taskStatusLabels[status], scheduled || '待排期'];
    return `## ${taskName(task)}\n\n${details.join(' · ')}\n\n${draft.trim()}`;
  });
  return `${['# 本周草稿', ...sections].join('\n\n')}\n`;
}

/** The time as MM/DD HH:mm. */
export const shortSchedule = (scheduled: string): string =>
  scheduled ? scheduled.slice(5, 16).replace('T', ' ').replace('-', '/') : '待排期';

export const weeklyBudgetKey = (accountId: string, { start }: PlanWeek) =>
  `orvane:employee-budget:v1:${accountId}:${start}`;

/** Answers 0 when there is no budget. */
export function readWeeklyBudget(key: string): number {
  try {
    const budget = Number(localStorage.getItem(key));
    return Number.isFinite(budget) && budget > 0 ? budget : 0;
  } catch {
    return 0;
  }
}

const MAX_BUDGET = 1_000_000;

/** What was typed as a budget, where 0 clears it. Nothing when it is none. */
export function parseBudget(typed: string): number | undefined {
  const budget = Number(typed);
  return typed.trim() && budget >= 0 && budget <= MAX_BUDGET ? budget : undefined;
}

/** Fails when the storage refuses it. */
export function saveWeeklyBudget(key: string, budget: number): void {
  if (budget) storeText(key, String(budget));
  else removeText(key);
}
