/*
 * Shows the scheduled tasks as a dashboard, or one task's detail page once its id is chosen, with
 * a dialog for saving laid over the dashboard. One `ScheduleList` holds the tasks for the life of
 * the view; the dashboard reads its state, and both the actions and the dialog's save go through
 * it. The dialog opens from a user action or from a recipe link in the navigation state. A save
 * ends with a fresh fetch of the list before the dialog closes, and a failure keeps the dialog
 * open with its input.
 */
import { useEffect, useMemo, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { getErrorMessage, isRecipeDeclinedError } from '../agent/connection/agentErrors.ts';
import { askToSchedule } from '../agent/recipes/recipeConsent.ts';
import { scheduleSavedRecipe } from '../agent/recipes/savedRecipes.ts';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { z } from '../agent/records/zod.ts';
import { useStore } from '../lib/store.ts';
import { announceChange } from '../shell/config/otherWindows.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { showSuccessToast } from '../shell/toasts/toasts.ts';
import { recordUsageEvent } from '../shell/usageEvents.ts';
import type { ScheduleSubmission } from './dialog/scheduleForm.ts';
import { ScheduleModal } from './dialog/ScheduleModal.tsx';
import { ScheduleDetailView } from './detail/ScheduleDetailView.tsx';
import { ScheduleList } from './scheduleList.ts';
import { createSchedule, updateScheduleCron } from './scheduleService.ts';
import { TaskDashboard } from './TaskDashboard.tsx';
import { useTaskMetadata } from './tasks/taskMetadata.ts';
import { useScheduleActions } from './useScheduleActions.ts';

const messages = defineMessages({
  updated: { id: 'schedulesView.scheduleUpdated', defaultMessage: 'Schedule Updated' },
  updatedText: {
    id: 'schedulesView.scheduleUpdatedMsg',
    defaultMessage: 'Successfully updated schedule "{id}"',
  },
});

/** The link of a recipe that another screen wants scheduled. */
const linkState = z.object({ pendingScheduleDeepLink: z.string() });

/**
 * Creates a task from a saved recipe or from one given in full. Both ways wait for `askToSchedule`
 * first, so a rejection there means that nothing is scheduled and no usage event is recorded; it
 * ends in the `catch` of `save`.
 */
async function createFrom(submission: Exclude<ScheduleSubmission, string>): Promise<void> {
  if (submission.sourceType === 'saved') {
    const { recipeId, recipe, cron } = submission;
    await scheduleSavedRecipe(recipeId, cron, await askToSchedule(recipe, recipeId));
    // Only this branch works on a stored recipe, so only here are the other windows told that
    // recipes changed.
    announceChange('recipes');
  } else {
    const { id, recipe, cron } = submission;
    const { extensions, allowedTexts } = await askToSchedule(recipe);
    // The spread comes first, so the extensions returned by `askToSchedule` replace the recipe's
    // own.
    await createSchedule({ id, recipe: { ...recipe, extensions }, cron, allowedTexts });
  }
  recordUsageEvent('schedule');
}

interface DialogProps {
  /** The task whose times change; none for a new one. */
  job: ScheduledJob | undefined;
  deepLink: string | undefined;
  name: string;
  list: ScheduleList;
  onClose: () => void;
}

function SavingDialog({ job, deepLink, name, list, onClose }: DialogProps) {
  const { formatMessage } = useIntl();
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState<string>();
  // A string is a new cron expression for the existing `job`; an object describes a task to
  // create. After a success the saving state is not reset, because `onClose` takes the dialog
  // away.
  const save = async (submission: ScheduleSubmission) => {
    setSaving(true);
    setError(undefined);
    try {
      if (typeof submission !== 'string') await createFrom(submission);
      else if (job) {
        await updateScheduleCron(job.id, submission);
        const msg = formatMessage(messages.updatedText, { id: name });
        showSuccessToast({ title: formatMessage(messages.updated), msg });
      }
      // Awaited before closing, so the dialog stays in its saving state until the list has been
      // asked for again.
      await list.fetch();
      onClose();
    } catch (failure) {
      // Declining is the user's choice and not a failure: no error is shown or logged, and the
      // dialog stays open for another try.
      if (isRecipeDeclinedError(failure)) return setSaving(false);
      console.error('Failed to save schedule:', failure);
      setError(getErrorMessage(failure, 'Unknown error saving schedule.'));
      setSaving(false);
    }
  };
  return (
    <ScheduleModal
      schedule={job}
      initialDeepLink={deepLink}
      isLoadingExternally={isSaving}
      apiErrorExternally={error}
      onSubmit={(submission) => void save(submission)}
      onClose={onClose}
    />
  );
}

/** The agent's scheduled tasks, or one of them. */
export function SchedulesView() {
  const { key: place, pathname, state: navigationState } = useLocation();
  const navigate = useNavigate();
  const metadata = useTaskMetadata();
  // The initializer runs at the first render only. A list built in the render body would be a new
  // one each time, and its state would be lost.
  const [list] = useState(() => new ScheduleList());
  const { jobs, error, isLoading, lockedIds } = useStore(list.state);
  const does = useScheduleActions(list, metadata);
  const [detailId, setDetailId] = useState<string>();
  const [dialog, setDialog] = useState<{ job?: ScheduledJob }>();
  // `safeParse` does not throw, so navigation state that is null or of another shape simply gives
  // no link.
  const deepLink = linkState.safeParse(navigationState).data?.pendingScheduleDeepLink;

  const isListShown = detailId === undefined;
  // What `follow` returns becomes the cleanup of the effect, so following stops while a task's
  // detail is shown. `place` is the key of the location: navigating here again, even to the same
  // path, starts it anew.
  useEffect(() => (isListShown ? list.follow() : undefined), [list, isListShown, place]);

  // Kept between renders because the dashboard derives its memoised tile actions from this object;
  // a new one at each render would make all tiles render again.
  const actions = useMemo(
    () => ({
      refresh: () => void list.fetch(),
      run: (id: string) => void does.run(id),
      stop: (id: string) => void does.stop(id),
      toggle: does.toggle,
      remove: (id: string) => void does.askAndRemove(id),
      edit: (job: ScheduledJob) => setDialog({ job }),
      // An empty object is truthy, so the dialog opens, and without a `job` it creates a task.
      advanced: () => setDialog({}),
      detail: setDetailId,
    }),
    [list, does],
  );
  // Clearing `dialog` is not enough when a link opened the dialog, since `deepLink` alone keeps it
  // shown. Replacing the entry by the bare path drops the navigation state and with it the link.
  const closeDialog = () => {
    setDialog(undefined);
    // Neither going back nor a reload may ask again.
    if (deepLink) void navigate(pathname, { replace: true });
  };

  // This return has to stay below every hook, since React needs the same hooks in the same order
  // at each render.
  if (detailId !== undefined) {
    return (
      <ScheduleDetailView scheduleId={detailId} onNavigateBack={() => setDetailId(undefined)} />
    );
  }
  const job = dialog?.job;
  return (
    <>
      <TaskDashboard
        jobs={jobs}
        error={error}
        pending={isLoading}
        lockedIds={lockedIds}
        metadata={metadata}
        actions={actions}
      />
      {(dialog || deepLink) && (
        <SavingDialog
          job={job}
          deepLink={deepLink}
          name={job ? metadata.read(job.id)?.title || job.id : ''}
          list={list}
          onClose={closeDialog}
        />
      )}
    </>
  );
}
