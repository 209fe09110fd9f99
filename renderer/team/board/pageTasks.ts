/*
 * Picks the tasks that a page lists; pages without a rule of their own get the list as it is.
 */
import type { WorkbenchPage } from './pages.ts';
import type { WorkbenchTask } from './workbenchTasks.ts';

const inReview: ReadonlySet<string> = new Set(['review', 'revise', 'approved']);

export function tasksOnPage(
  tasks: readonly WorkbenchTask[],
  page: WorkbenchPage,
): readonly WorkbenchTask[] {
  if (page === 'review') return tasks.filter(({ status }) => inReview.has(status));
  if (page !== 'calendar') return tasks;
  // The filter makes a new array, so sorting leaves the caller's list alone.
  return tasks
    .filter(({ scheduled }) => scheduled)
    .sort(
      ({ scheduled: first }, { scheduled: second }) =>
        Number(first > second) - Number(first < second),
    );
}
