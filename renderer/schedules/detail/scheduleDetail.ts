import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { ScheduledJob, SessionInfo } from '../../agent/records/sessions.ts';
import { scheduledRuns } from '../../agent/session/scheduledRuns.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { locale } from '../../shell/i18n.ts';
import { listSchedules, listScheduleSessions } from '../scheduleService.ts';

const SHOWN_SESSIONS = 20;

/** Something that is read again now and then. What was read stays when a later read fails. */
interface Reading<Value> {
  readonly value?: Value;
  readonly isLoading: boolean;
  /** The agent's words. */
  readonly error?: string | undefined;
}

function reader<Value>(store: Store<Reading<Value>>, failure: string, read: () => Promise<Value>) {
  const ask = latestOnly();
  return async (): Promise<void> => {
    const isLatest = ask();
    store.set({ ...store.get(), isLoading: true, error: undefined });
    try {
      const value = await read();
      if (isLatest()) store.set({ value, isLoading: false });
    } catch (problem) {
      const error = getErrorMessage(problem, failure);
      if (isLatest()) store.set({ ...store.get(), isLoading: false, error });
    }
  };
}

export class ScheduleDetail {
  readonly schedule = createStore<Reading<ScheduledJob>>({ isLoading: true });
  readonly sessions = createStore<Reading<SessionInfo[]>>({ isLoading: true });
  readonly isBusy = createStore(false);
  /** A run that was begun here has not answered yet: it can be looked at and stopped meanwhile. */
  readonly isRunAsked = createStore(false);
  readonly reloadSchedule: () => Promise<void>;
  readonly reloadSessions: () => Promise<void>;

  constructor(id: string, notFound: string) {
    this.reloadSchedule = reader(this.schedule, 'Failed to fetch schedule', async () => {
      const found = (await listSchedules()).find((job) => job.id === id);
      if (!found) throw new Error(notFound);
      return found;
    });
    this.reloadSessions = reader(this.sessions, 'Failed to fetch sessions', () =>
      listScheduleSessions(id, SHOWN_SESSIONS),
    );
  }

  /** Reads all now, and again when a run begins or ends. Returns the function that ends that. */
  follow(): () => void {
    const read = () => {
      void this.reloadSchedule();
      void this.reloadSessions();
    };
    read();
    return scheduledRuns.subscribe(read);
  }

  async run(work: () => Promise<void>, fail: (error: unknown) => void): Promise<void> {
    if (this.isRunAsked.get()) return;
    this.isRunAsked.set(true);
    try {
      await work();
    } catch (error) {
      fail(error);
    }
    await Promise.all([this.reloadSchedule(), this.reloadSessions()]);
    this.isRunAsked.set(false);
  }

  /** Does one thing at a time. Then the schedule is read again, as a failure may mean it changed. */
  async act(work: () => Promise<void>, fail: (error: unknown) => void): Promise<void> {
    if (this.isBusy.get()) return;
    this.isBusy.set(true);
    try {
      await work();
    } catch (error) {
      fail(error);
    }
    await this.reloadSchedule();
    this.isBusy.set(false);
  }
}

const dateFormat = new Intl.DateTimeFormat(locale, {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
  second: '2-digit',
  timeZoneName: 'short',
});

export function formatDateWithZone(text: string | null | undefined): string {
  if (!text) return 'N/A';
  const date = new Date(text);
  return Number.isNaN(date.getTime()) ? 'Invalid Date' : dateFormat.format(date);
}

export function formatDuration(seconds: number | null | undefined): string {
  return seconds ? `${Math.floor(seconds / 60)}m ${seconds % 60}s` : 'Unknown';
}
