/*
 * Pins down the rules of the plan's week: where it begins and ends, which tasks, drafts and points
 * belong to it, and which budgets are accepted.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  beijingWeek,
  draftsAsMarkdown,
  draftsOfWeek,
  parseBudget,
  pointsOfWeek,
  tasksOfWeek,
} from './weeklyPlan.ts';
import type { WorkbenchTask } from './workbenchTasks.ts';

afterEach(() => vi.unstubAllEnvs());

const task: WorkbenchTask = {
  id: 't1',
  title: '春季上新',
  brief: '',
  role: 'xiaohongshu',
  status: 'review',
  draft: '正文\n',
  review: '',
  scheduled: '',
};
/**
 * Points are NaN unless given, which stands for a version whose cost is not known.
 */
const version = (at: string, points = Number.NaN) => ({ id: at, at, text: '', points });

test.each(['America/Los_Angeles', 'Pacific/Auckland'])(
  'the week turns at Monday 00:00 in Beijing on a machine in %s',
  (zone) => {
    vi.stubEnv('TZ', zone);
    // One millisecond before this moment is still the old week; the moment itself opens the new
    // one.
    const monday = Date.parse('2026-12-28T00:00+08:00');
    expect(beijingWeek(monday - 1)).toEqual({
      start: '2026-12-21',
      end: '2026-12-28',
      startMs: monday - 7 * 86_400_000,
      endMs: monday,
      description: '2026年12月21日 — 2026年12月27日',
    });
    expect(beijingWeek(monday).start).toBe('2026-12-28');
  },
);

test('the week has the tasks planned for it and those without a plan', () => {
  const week = beijingWeek(Date.parse('2026-12-23T12:00Z'));
  // Schedules are Beijing times compared as text, so "2026-12-28T00:00" is not below the end
  // "2026-12-28" and drops out.
  const plans = [
    '',
    '2026-12-20T23:59',
    '2026-12-21T00:00',
    '2026-12-27T23:59',
    '2026-12-28T00:00',
  ];
  const tasks = plans.map((scheduled) => ({ ...task, scheduled }));
  const own = tasksOfWeek(tasks, week);
  expect(own).toEqual([tasks[0], tasks[2], tasks[3]]);

  // 16:00 UTC on Sunday is Monday 00:00 in Beijing, so this draft is just in the week and the one
  // below is a millisecond early.
  const written = { ...task, versions: [version('2026-12-20T16:00:00.000Z')] };
  const older = { ...task, versions: [version('2026-12-20T15:59:59.999Z')] };
  const planned = { ...own[1]!, title: '周一' };
  const drafts = draftsOfWeek([written, older, planned, { ...planned, draft: ' ' }], week);
  expect(draftsAsMarkdown(drafts)).toBe(
    '# 本周草稿\n\n## 春季上新\n\n小红书运营 · 待复核 · 待排期\n\n正文\n\n' +
      '## 周一\n\n小红书运营 · 待复核 · 2026-12-21T00:00\n\n正文\n',
  );
});

test('points count in the week of their draft, without drift', () => {
  const now = '2026-12-23T12:00:00.000Z';
  // Only the first two count: 1000 and 2000 ten-thousandths make 0.3. Unknown or negative points,
  // an unreadable date and an earlier week add nothing.
  const versions = [
    version(now, 0.1),
    version(now, 0.2),
    version(now),
    version(now, -5),
    version('?', 5),
    version('2026-12-10T12:00:00.000Z', 5),
  ];
  // The task is planned for March, yet its points belong to the week in which the versions were
  // made.
  const later = { ...task, scheduled: '2027-03-01T09:00', versions };
  expect(pointsOfWeek([later], beijingWeek(Date.parse(now)))).toEqual({
    used: 0.3,
    byRole: [{ role: 'xiaohongshu', points: 0.3 }],
  });
});

// Number(' ') is 0, so a blank needs a check of its own to differ from a typed 0.
test.each([
  ['0', 0],
  [' 12.5 ', 12.5],
  ['1000000', 1_000_000],
  ['1000000.5', undefined],
  ['-1', undefined],
  [' ', undefined],
  ['一百', undefined],
])('the budget %j is %s', (typed, budget) => expect(parseBudget(typed)).toBe(budget));
