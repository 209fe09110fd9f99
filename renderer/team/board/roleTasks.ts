/*
 * Groups, counts and finds tasks for the board's panels by role and status, without changing the
 * lists given.
 */
import { type ExpertRoleKey, expertRoles } from '../../../shared/expertRoles.ts';
import type { WorkbenchTask } from './workbenchTasks.ts';

/**
 * The key order in expertRoles sets the order of the groups.
 */
export const expertRoleKeys = Object.keys(expertRoles) as readonly ExpertRoleKey[];

/** The tasks of each role, in the order of the roles; none without a task. */
export function groupByRole(tasks: readonly WorkbenchTask[]) {
  const groups = Map.groupBy(tasks, ({ role }) => role);
  return expertRoleKeys.flatMap((role) => {
    const own = groups.get(role);
    return own ? [{ role, tasks: own }] : [];
  });
}

/**
 * Publishing follows approval, so a published task still counts as passed.
 */
const hasPassed = ({ status }: WorkbenchTask) => status === 'approved' || status === 'published';

export const countPassed = (tasks: readonly WorkbenchTask[]): number =>
  tasks.filter(hasPassed).length;

export const firstInReview = (tasks: readonly WorkbenchTask[]): WorkbenchTask | undefined =>
  tasks.find(({ status }) => status === 'review');

export function sumUpDeliveries(tasks: readonly WorkbenchTask[]) {
  const versions = tasks.flatMap((task) => task.versions ?? []);
  // A version without points adds 0. Rounding to four places below removes the drift of the sum:
  // 0.1 + 0.2 gives 0.3.
  const points = versions.reduce((sum, version) => sum + (version.points ?? 0), 0);
  return {
    tasks: tasks.length,
    versions: versions.length,
    published: tasks.filter(({ status }) => status === 'published').length,
    points: Number(points.toFixed(4)),
  };
}
