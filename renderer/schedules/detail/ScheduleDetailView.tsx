/*
 * Shows one schedule: its state, the actions that can be taken on it and its recent sessions.
 * ScheduleDetailView draws the page frame and mounts Detail only for a non-empty ID. Detail
 * creates one ScheduleDetail, and the sections subscribe to its stores for the schedule, the
 * sessions and the busy flags. Actions run through that same object to the schedule service and
 * report by toast, while loading errors appear inside the section they concern.
 */
import { CircleStop, Info, Pause, Play } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { ScheduledJob, SessionInfo } from '../../agent/records/sessions.ts';
import { useStore } from '../../lib/store.ts';
import { defineMessages, type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { useSetView } from '../../shell/navigation/useSetView.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { BackButton } from '../../shell/ui/BackButton.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { PageLayout } from '../../shell/ui/PageLayout.tsx';
import { ScrollArea } from '../../shell/ui/ScrollArea.tsx';
import { describeScheduleCron } from '../cron/cron.ts';
import { ScheduleModal } from '../dialog/ScheduleModal.tsx';
import { createdAtOf } from '../runHistory.ts';
import {
  inspectScheduleJob,
  killScheduleJob,
  pauseSchedule,
  runScheduleNow,
  unpauseSchedule,
  updateScheduleCron,
} from '../scheduleService.ts';
import { useTaskMetadata } from '../tasks/taskMetadata.ts';
import { Waiting } from '../Waiting.tsx';
import { formatDateWithZone, formatDuration, ScheduleDetail } from './scheduleDetail.ts';

/**
 * Names in braces must match the values passed to formatMessage, such as id, count or path.
 * Similar entries serve different places: paused is the badge beside the title, while pausedTitle
 * and pausedText fill the toast after pausing. Likewise notFound is the page heading when no ID is
 * given, and notFoundError is the text handed to ScheduleDetail.
 */
const messages = defineMessages({
  notFound: { id: 'scheduleDetailView.scheduleNotFound', defaultMessage: 'Schedule Not Found' },
  noScheduleId: {
    id: 'scheduleDetailView.noScheduleId',
    defaultMessage: 'No schedule ID provided. Return to schedules list.',
  },
  title: { id: 'scheduleDetailView.scheduleDetails', defaultMessage: 'Schedule Details' },
  viewingScheduleId: {
    id: 'scheduleDetailView.viewingScheduleId',
    defaultMessage: 'Viewing Schedule ID: {id}',
  },
  information: {
    id: 'scheduleDetailView.scheduleInformation',
    defaultMessage: 'Schedule Information',
  },
  loading: { id: 'scheduleDetailView.loadingSchedule', defaultMessage: 'Loading schedule...' },
  errorPrefix: { id: 'scheduleDetailView.errorPrefix', defaultMessage: 'Error: {error}' },
  currentlyRunning: {
    id: 'scheduleDetailView.currentlyRunning',
    defaultMessage: 'Currently Running',
  },
  paused: { id: 'scheduleDetailView.paused', defaultMessage: 'Paused' },
  scheduleLabel: { id: 'scheduleDetailView.scheduleLabel', defaultMessage: 'Schedule:' },
  lastRun: { id: 'scheduleDetailView.lastRun', defaultMessage: 'Last Run:' },
  currentSession: { id: 'scheduleDetailView.currentSession', defaultMessage: 'Current Session:' },
  processStarted: { id: 'scheduleDetailView.processStarted', defaultMessage: 'Process Started:' },
  actions: { id: 'scheduleDetailView.actions', defaultMessage: 'Actions' },
  runNow: { id: 'scheduleDetailView.runScheduleNow', defaultMessage: 'Run Schedule Now' },
  edit: { id: 'scheduleDetailView.editSchedule', defaultMessage: 'Edit Schedule' },
  unpause: { id: 'scheduleDetailView.unpauseSchedule', defaultMessage: 'Unpause Schedule' },
  pause: { id: 'scheduleDetailView.pauseSchedule', defaultMessage: 'Pause Schedule' },
  inspect: { id: 'scheduleDetailView.inspectRunningJob', defaultMessage: 'Inspect Running Job' },
  kill: { id: 'scheduleDetailView.killRunningJob', defaultMessage: 'Kill Running Job' },
  cannotModifyRunning: {
    id: 'scheduleDetailView.cannotModifyRunning',
    defaultMessage: "Cannot trigger or modify a schedule while it's already running.",
  },
  pausedWarning: {
    id: 'scheduleDetailView.pausedWarning',
    defaultMessage:
      'This schedule is paused and will not run automatically. Use "Run Schedule Now" to trigger it manually or unpause to resume automatic execution.',
  },
  recentSessions: { id: 'scheduleDetailView.recentSessions', defaultMessage: 'Recent Sessions' },
  loadingSessions: {
    id: 'scheduleDetailView.loadingSessions',
    defaultMessage: 'Loading sessions...',
  },
  noSessions: {
    id: 'scheduleDetailView.noSessions',
    defaultMessage: 'No sessions found for this schedule.',
  },
  sessionId: { id: 'scheduleDetailView.sessionId', defaultMessage: 'Session ID: {id}' },
  created: { id: 'scheduleDetailView.created', defaultMessage: 'Created: {date}' },
  messages: { id: 'scheduleDetailView.messages', defaultMessage: 'Messages: {count}' },
  dir: { id: 'scheduleDetailView.dir', defaultMessage: 'Dir: {path}' },
  idLabel: { id: 'scheduleDetailView.idLabel', defaultMessage: 'ID:' },
  completed: { id: 'scheduleDetailView.scheduleCompleted', defaultMessage: 'Run completed' },
  completedSession: {
    id: 'scheduleDetailView.completedSession',
    defaultMessage: 'Session: {sessionId}',
  },
  runError: { id: 'scheduleDetailView.runScheduleError', defaultMessage: 'Run Schedule Error' },
  unpaused: { id: 'scheduleDetailView.scheduleUnpaused', defaultMessage: 'Schedule Unpaused' },
  unpausedText: { id: 'scheduleDetailView.unpausedMsg', defaultMessage: 'Unpaused "{id}"' },
  pausedTitle: { id: 'scheduleDetailView.schedulePaused', defaultMessage: 'Schedule Paused' },
  pausedText: { id: 'scheduleDetailView.pausedMsg', defaultMessage: 'Paused "{id}"' },
  pauseError: {
    id: 'scheduleDetailView.pauseUnpauseError',
    defaultMessage: 'Pause/Unpause Error',
  },
  jobKilled: { id: 'scheduleDetailView.jobKilled', defaultMessage: 'Job Killed' },
  killError: { id: 'scheduleDetailView.killJobError', defaultMessage: 'Kill Job Error' },
  inspection: { id: 'scheduleDetailView.jobInspection', defaultMessage: 'Job Inspection' },
  inspectNoInfo: {
    id: 'scheduleDetailView.inspectNoInfo',
    defaultMessage: 'No detailed information available',
  },
  inspectError: { id: 'scheduleDetailView.inspectJobError', defaultMessage: 'Inspect Job Error' },
  updated: { id: 'scheduleDetailView.scheduleUpdated', defaultMessage: 'Schedule Updated' },
  updatedText: { id: 'scheduleDetailView.updatedMsg', defaultMessage: 'Updated "{id}"' },
  updateError: {
    id: 'scheduleDetailView.updateScheduleError',
    defaultMessage: 'Update Schedule Error',
  },
  notFoundError: {
    id: 'scheduleDetailView.scheduleNotFoundError',
    defaultMessage: 'Schedule not found',
  },
});

/**
 * The heading is level two: below the page's h1 and above the h3 with the schedule's title in
 * Information.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="grid gap-2">
      <h2 className="text-md font-semibold">{title}</h2>
      {children}
    </section>
  );
}

function Row({ label, children }: { label: string; children: ReactNode }) {
  // A fragment keeps dt and dd direct children of the dl, whose grid has two columns. A wrapping
  // element would take up a single cell and break the alignment of labels and values.
  return (
    <>
      <dt className="text-text-secondary">{label}</dt>
      <dd className="wrap-anywhere tabular-nums">{children}</dd>
    </>
  );
}

/**
 * Needs a loaded schedule; Detail shows the waiting text or the error until there is one.
 */
function Information({ schedule }: { schedule: ScheduledJob }) {
  const { formatMessage } = useIntl();
  // Title and summary come from the task metadata, not from the schedule, and there may be none
  // for this ID. An empty title counts as missing too, so the heading falls back to the schedule's
  // ID.
  const local = useTaskMetadata().read(schedule.id);
  // The session and the start time are shown only while currentlyRunning is set, so values that
  // outlast a run do not appear as current.
  const { currentlyRunning, currentSessionId, jobStartTime, lastRun } = schedule;
  // Only the label of describeScheduleCron is used here, not its next-run text. A cron that cannot
  // be read is its own label, so the row still shows something.
  return (
    <div className="grid gap-2 rounded-lg border p-4 text-sm">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <h3 className="text-md font-semibold wrap-anywhere">{local?.title || schedule.id}</h3>
        {currentlyRunning && (
          <span className="flex items-center gap-1.5">
            <span
              aria-hidden
              className="size-2 animate-[ov-pulse_1.6s_ease-in-out_infinite] rounded-full bg-accent"
            />
            {formatMessage(messages.currentlyRunning)}
          </span>
        )}
        {schedule.paused && (
          <span className="flex items-center gap-1 text-text-secondary">
            <Pause aria-hidden className="size-3.5" />
            {formatMessage(messages.paused)}
          </span>
        )}
      </div>
      {local?.summary && <p className="wrap-anywhere text-text-secondary">{local.summary}</p>}
      <dl className="grid grid-cols-[max-content_1fr] gap-x-4 gap-y-1">
        <Row label={formatMessage(messages.scheduleLabel)}>
          {describeScheduleCron(schedule.cron).label}
        </Row>
        <Row label={formatMessage(messages.lastRun)}>{formatDateWithZone(lastRun)}</Row>
        {currentlyRunning && currentSessionId && (
          <Row label={formatMessage(messages.currentSession)}>{currentSessionId}</Row>
        )}
        {currentlyRunning && jobStartTime && (
          <Row label={formatMessage(messages.processStarted)}>
            {formatDateWithZone(jobStartTime)}
          </Row>
        )}
      </dl>
    </div>
  );
}

/**
 * The whole card is one button that opens the session in the pair view, with its ID as the session
 * to resume.
 */
function SessionCard({ session }: { session: SessionInfo }) {
  const { formatMessage } = useIntl();
  const setView = useSetView();
  const { sessionId: id, title, cwd, updatedAt, _meta } = session;
  // Only a null or undefined title is replaced by the ID. An empty title stays empty here, and the
  // card then shows the "Session ID" message instead.
  const heading = title ?? id;
  // The count is read from loose metadata, so it is shown only if it is a number. The type test,
  // unlike a test for truth, lets a count of 0 appear.
  const count = _meta?.['messageCount'];
  return (
    <li>
      <button
        type="button"
        className="grid size-full content-start gap-1 rounded-lg border p-3.5 text-left text-xs text-text-secondary hover:bg-background-secondary"
        onClick={() => setView('pair', { resumeSessionId: id, disableAnimation: true })}
      >
        <b title={heading} className="truncate text-md text-text-primary">
          {heading || formatMessage(messages.sessionId, { id })}
        </b>
        <span className="tabular-nums">
          {formatMessage(messages.created, {
            date: formatDateWithZone(createdAtOf(session) ?? updatedAt),
          })}
        </span>
        {typeof count === 'number' && <span>{formatMessage(messages.messages, { count })}</span>}
        {cwd && (
          <span title={cwd} className="truncate">
            {formatMessage(messages.dir, { path: cwd })}
          </span>
        )}
        <span className="truncate">
          {formatMessage(messages.idLabel)} <span className="font-mono">{id}</span>
        </span>
      </button>
    </li>
  );
}

function RecentSessions({ detail }: { detail: ScheduleDetail }) {
  const { formatMessage } = useIntl();
  // Until there is a value the list counts as empty, so the length test below needs no check for
  // undefined.
  const { value: sessions = [], isLoading, error } = useStore(detail.sessions);
  // Sessions at hand stay visible during a reload and below an error. The waiting text appears
  // only with an empty list, and "No sessions found" only when neither loading nor an error
  // explains the emptiness, so a failed load is not passed off as an empty result.
  return (
    <Section title={formatMessage(messages.recentSessions)}>
      {error && <ErrorLine text={formatMessage(messages.errorPrefix, { error })} />}
      {sessions.length > 0 ? (
        <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(260px,100%),1fr))] gap-3">
          {sessions.map((session) => (
            <SessionCard key={session.sessionId} session={session} />
          ))}
        </ul>
      ) : isLoading ? (
        <Waiting text={formatMessage(messages.loadingSessions)} />
      ) : (
        !error && (
          <p className="text-sm text-text-secondary">{formatMessage(messages.noSessions)}</p>
        )
      )}
    </Section>
  );
}

/** What can be done with the schedule; each action tells how it went. */
function useDetailActions(detail: ScheduleDetail, id: string) {
  const { formatMessage } = useIntl();
  // The actions keep their identity between renders and are rebuilt only when the detail, the ID
  // or formatMessage changes.
  return useMemo(() => {
    // The title is a descriptor and is translated here; msg must already be finished text, since
    // some of it comes from the service.
    const tell = (title: MessageDescriptor, msg: ReactNode) =>
      showSuccessToast({ title: formatMessage(title), msg });
    // Takes the title and the fallback first and returns the handler that later receives the
    // error. The fallback is a plain string for getErrorMessage, not a message descriptor.
    const failing = (title: MessageDescriptor, fallback: string) => (error: unknown) =>
      showErrorToast({ title: formatMessage(title), msg: getErrorMessage(error, fallback) });
    // Work signals failure by throwing. Each success toast therefore comes after the awaited
    // service call: a rejected call skips it, and the handler given to detail.act is there for the
    // error.
    const act = (title: MessageDescriptor, fallback: string, work: () => Promise<void>) =>
      detail.act(work, failing(title, fallback));
    return {
      // A run goes through detail.run instead of act, but it gets the same kind of error handler.
      run: () =>
        detail.run(
          async () => {
            // Only a completed run that names its session is announced. With another status, or
            // with no session ID, the call ends without a toast.
            const { status, sessionId } = await runScheduleNow(id);
            if (status === 'completed' && sessionId) {
              tell(messages.completed, formatMessage(messages.completedSession, { sessionId }));
            }
          },
          failing(messages.runError, 'Failed to trigger schedule'),
        ),
      // Takes the wanted state rather than toggling: true pauses, false unpauses. Both directions
      // share one error title, while their success toasts differ.
      setPaused: (isPaused: boolean) =>
        act(messages.pauseError, 'Operation failed', async () => {
          await (isPaused ? pauseSchedule(id) : unpauseSchedule(id));
          if (isPaused) tell(messages.pausedTitle, formatMessage(messages.pausedText, { id }));
          else tell(messages.unpaused, formatMessage(messages.unpausedText, { id }));
        }),
      kill: () =>
        act(messages.killError, 'Failed to kill job', async () => {
          // The service's own message becomes the toast text. It is awaited as an argument, so
          // tell is not called if killing fails.
          tell(messages.jobKilled, (await killScheduleJob(id)).message);
        }),
      inspect: () =>
        act(messages.inspectError, 'Failed to inspect job', async () => {
          const { sessionId, runningDurationSeconds } = await inspectScheduleJob(id);
          // Formatted before it is known whether there is a session. Without a session ID the text
          // built from it is dropped and the toast says that no details are available.
          const duration = formatDuration(runningDurationSeconds);
          const text = `Session: ${sessionId}\nRunning for: ${duration}`;
          tell(messages.inspection, sessionId ? text : formatMessage(messages.inspectNoInfo));
        }),
      // Resolves to whether the update went through, which the edit dialog needs in order to
      // decide if it may close.
      setCron: async (cron: string) => {
        // The work given to act returns nothing, so success is carried out of it by this variable.
        // It stays false if the update throws or the work is not run.
        let isDone = false;
        await act(messages.updateError, 'Failed to update schedule', async () => {
          await updateScheduleCron(id, cron);
          tell(messages.updated, formatMessage(messages.updatedText, { id }));
          // Set last, after the awaited update, so that a rejected call cannot reach it.
          isDone = true;
        });
        return isDone;
      },
    };
  }, [detail, id, formatMessage]);
}

function Actions({ detail, id }: { detail: ScheduleDetail; id: string }) {
  const { formatMessage } = useIntl();
  // Undefined until the schedule has loaded, hence the optional accesses below.
  const { value: schedule } = useStore(detail.schedule);
  const isBusy = useStore(detail.isBusy);
  const [isEditing, setEditing] = useState(false);
  const does = useDetailActions(detail, id);
  const isRunAsked = useStore(detail.isRunAsked);
  // A run asked for counts as running even if the loaded schedule does not say so yet. With no
  // schedule loaded and no run asked for, this is false.
  const isRunning = isRunAsked || (schedule?.currentlyRunning ?? false);
  // These buttons are disabled only while busy. Whether a run allows them is settled below by
  // showing or leaving them out, not by disabling them.
  const button = (text: MessageDescriptor, icon: ReactNode, act: () => void) => (
    <Button size="sm" variant="outline" disabled={isBusy} onClick={act}>
      {icon}
      {formatMessage(text)}
    </Button>
  );
  // Running now needs just the ID, so its button is there even without a loaded schedule. Editing
  // and pausing read the schedule and give way to inspecting and killing during a run. The dialog
  // needs both the editing flag and a schedule, and its external loading state follows isBusy.
  return (
    <Section title={formatMessage(messages.actions)}>
      <div className="flex flex-wrap gap-2">
        <Button size="sm" disabled={isBusy || isRunning} onClick={() => void does.run()}>
          <Play aria-hidden />
          {formatMessage(messages.runNow)}
        </Button>
        {schedule && !isRunning && (
          <>
            {button(messages.edit, <kindIcons.schedule aria-hidden />, () => setEditing(true))}
            {schedule.paused
              ? button(messages.unpause, <Play aria-hidden />, () => void does.setPaused(false))
              : button(messages.pause, <Pause aria-hidden />, () => void does.setPaused(true))}
          </>
        )}
        {isRunning && (
          <>
            {button(messages.inspect, <Info aria-hidden />, () => void does.inspect())}
            {button(messages.kill, <CircleStop aria-hidden />, () => void does.kill())}
          </>
        )}
      </div>
      {isRunning && (
        <p className="text-sm text-text-secondary">{formatMessage(messages.cannotModifyRunning)}</p>
      )}
      {schedule?.paused && (
        <p className="text-sm text-text-secondary">{formatMessage(messages.pausedWarning)}</p>
      )}
      {isEditing && schedule && (
        <ScheduleModal
          schedule={schedule}
          isLoadingExternally={isBusy}
          onClose={() => setEditing(false)}
          onSubmit={async (cron) => {
            // The dialog may submit something other than a string, and only a string is sent as a
            // new cron. The type test comes first, so nothing is sent otherwise. The dialog closes
            // only when setCron resolves to true; after a failed update it stays open beside the
            // error toast.
            if (typeof cron === 'string' && (await does.setCron(cron))) setEditing(false);
          }}
        />
      )}
    </Section>
  );
}

function Detail({ id }: { id: string }) {
  const { formatMessage } = useIntl();
  // The initializer runs when the component mounts, so this object keeps the ID and the translated
  // text it was given then. A changed id prop would not reach it; the key set in
  // ScheduleDetailView makes a new ID mount a new Detail.
  const [detail] = useState(() => new ScheduleDetail(id, formatMessage(messages.notFoundError)));
  // What follow returns is handed to React as the effect's cleanup, so the arrow must keep
  // returning it. The detail never changes during a mount, so a rerender does not start following
  // again.
  useEffect(() => detail.follow(), [detail]);
  // The error and the schedule are independent: after a failed reload the error line can stand
  // above a schedule that is still held.
  const { value: schedule, isLoading, error } = useStore(detail.schedule);
  // Actions and recent sessions are drawn whether or not the schedule has loaded, because each
  // reads its own stores and handles missing values itself.
  return (
    <ScrollArea className="min-h-0 flex-1" paddingX={6} paddingY={4}>
      <div className="grid max-w-[1100px] gap-6">
        <Section title={formatMessage(messages.information)}>
          {error && <ErrorLine text={formatMessage(messages.errorPrefix, { error })} />}
          {schedule ? (
            <Information schedule={schedule} />
          ) : (
            isLoading && <Waiting text={formatMessage(messages.loading)} />
          )}
        </Section>
        <Actions detail={detail} id={id} />
        <RecentSessions detail={detail} />
      </div>
    </ScrollArea>
  );
}

interface ScheduleDetailViewProps {
  /**
   * An empty string means that no schedule was given: the heading and the line below it say so,
   * and no Detail is mounted.
   */
  scheduleId: string;
  /**
   * Called by the back button; where it leads is up to the parent.
   */
  onNavigateBack: () => void;
}

export function ScheduleDetailView({ scheduleId, onNavigateBack }: ScheduleDetailViewProps) {
  const { formatMessage } = useIntl();
  // The key ties Detail to one ID. Going straight from one schedule to another remounts it, which
  // replaces the ScheduleDetail and resets the editing flag instead of carrying them over.
  return (
    <PageLayout>
      <header className="flex items-center gap-3 px-6 pt-4 pb-2">
        <BackButton size="sm" showText={false} shape="round" onClick={onNavigateBack} />
        <div className="min-w-0">
          <h1 className="text-heading-sm font-semibold">
            {formatMessage(scheduleId ? messages.title : messages.notFound)}
          </h1>
          <p className="truncate text-xs text-text-tertiary">
            {scheduleId
              ? formatMessage(messages.viewingScheduleId, { id: scheduleId })
              : formatMessage(messages.noScheduleId)}
          </p>
        </div>
      </header>
      {scheduleId && <Detail key={scheduleId} id={scheduleId} />}
    </PageLayout>
  );
}
