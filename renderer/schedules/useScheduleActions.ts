/*
 * Carries out the user's commands on scheduled tasks and reports each outcome. The service calls
 * run inside `list.whileLocked` under the task's id, and a successful change is followed by a
 * fresh fetch of the list. Pausing, killing and removing go through `attempt`, which turns a
 * failure into `false` so that the steps after it are skipped. Running a task handles its own
 * errors, because the list is fetched again even when the run fails.
 */
import { useMemo } from 'react';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { showConfirmDialog } from '../shell/dialogs/messageBox.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { showErrorToast, showSuccessToast } from '../shell/toasts/toasts.ts';
import type { ScheduleList } from './scheduleList.ts';
import {
  deleteSchedule,
  killScheduleJob,
  pauseSchedule,
  runScheduleNow,
  unpauseSchedule,
} from './scheduleService.ts';
import type { TaskMetadata } from './tasks/taskMetadata.ts';

const messages = defineMessages({
  paused: { id: 'schedulesView.schedulePaused', defaultMessage: 'Schedule Paused' },
  pausedText: {
    id: 'schedulesView.schedulePausedMsg',
    defaultMessage: 'Successfully paused schedule "{id}"',
  },
  pauseError: { id: 'schedulesView.pauseError', defaultMessage: 'Pause Schedule Error' },
  unpaused: { id: 'schedulesView.scheduleUnpaused', defaultMessage: 'Schedule Unpaused' },
  unpausedText: {
    id: 'schedulesView.scheduleUnpausedMsg',
    defaultMessage: 'Successfully unpaused schedule "{id}"',
  },
  unpauseError: { id: 'schedulesView.unpauseError', defaultMessage: 'Unpause Schedule Error' },
  jobKilled: { id: 'schedulesView.jobKilled', defaultMessage: 'Job Killed' },
  killError: { id: 'schedulesView.killError', defaultMessage: 'Kill Job Error' },
});

/** What can be done with the tasks of a list; each tells the user how it went. */
export function useScheduleActions(list: ScheduleList, metadata: TaskMetadata) {
  const { formatMessage } = useIntl();
  // The same actions object is returned until `formatMessage`, `list` or `metadata` changes, so
  // `list` and `metadata` should be stable references.
  return useMemo(() => {
    // An empty title falls back to the id too, not just missing metadata.
    const nameOf = (id: string) => metadata.read(id)?.title || id;

    // Answers whether `work` succeeded instead of throwing. A failure reaches the console and the
    // list; a toast is added only when `errorTitle` is given, which removal leaves out.
    async function attempt(
      id: string,
      doing: string,
      work: () => Promise<unknown>,
      errorTitle?: string,
    ): Promise<boolean> {
      list.fail('');
      try {
        await work();
        return true;
      } catch (error) {
        console.error(`Failed while ${doing} "${id}":`, error);
        const msg = getErrorMessage(error, `Unknown error ${doing} "${id}".`);
        list.fail(msg);
        if (errorTitle) showErrorToast({ title: errorTitle, msg });
        return false;
      }
    }

    const setPaused = (id: string, isPaused: boolean) =>
      list.whileLocked(id, async () => {
        const [title, text, error] = isPaused
          ? [messages.paused, messages.pausedText, messages.pauseError]
          : [messages.unpaused, messages.unpausedText, messages.unpauseError];
        const change = () => (isPaused ? pauseSchedule(id) : unpauseSchedule(id));
        const doing = isPaused ? 'pausing' : 'unpausing';
        // `attempt` has already reported the failure, so neither the success toast nor the fetch
        // follows.
        if (!(await attempt(id, doing, change, formatMessage(error)))) return;
        const msg = formatMessage(text, { id: nameOf(id) });
        showSuccessToast({ title: formatMessage(title), msg });
        await list.fetch();
      });

    return {
      toggle: ({ id, paused }: ScheduledJob) => setPaused(id, !paused),

      /** The promise lasts as long as the run does. */
      run: async (id: string) => {
        // Checked before locking, so that a second start of a locked task also skips the fetch at
        // the end.
        if (list.state.get().lockedIds.has(id)) return;
        await list.whileLocked(id, async () => {
          list.showRunning(id);
          try {
            const { status } = await runScheduleNow(id);
            // Every status other than 'completed' is announced as a cancelled task.
            const isDone = status === 'completed';
            const msg = isDone ? '执行完成，可在运行记录中查看' : '任务已取消';
            showSuccessToast({ title: nameOf(id), msg });
          } catch (error) {
            const msg = getErrorMessage(error, '请查看任务详情');
            showErrorToast({ title: '未能执行任务', msg });
          }
        });
        // Stands after the lock and outside the `try`, so it follows failed runs as well.
        await list.fetch();
      },

      stop: (id: string) =>
        list.whileLocked(id, async () => {
          const kill = async () => {
            const { message: msg } = await killScheduleJob(id);
            showSuccessToast({ title: formatMessage(messages.jobKilled), msg });
          };
          const title = formatMessage(messages.killError);
          if (await attempt(id, 'killing running job', kill, title)) await list.fetch();
        }),

      askAndRemove: async (id: string) => {
        const confirmed = await showConfirmDialog({
          title: '删除定时任务？',
          message: `「${nameOf(id)}」将从定时任务列表移除。`,
          confirmLabel: '删除任务',
          tone: 'danger',
          icon: 'trash',
        });
        // The lock is taken after the answer, so an open dialog does not hold the task.
        if (!confirmed) return;
        await list.whileLocked(id, async () => {
          if (!(await attempt(id, 'removing schedule', () => deleteSchedule(id)))) return;
          // Forgotten only once the deletion has succeeded; after a failure `nameOf` can still
          // find the title.
          metadata.forget(id);
          await list.fetch();
        });
      },
    };
  }, [formatMessage, list, metadata]);
}
