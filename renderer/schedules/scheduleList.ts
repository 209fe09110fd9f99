import { dequal } from 'dequal/lite';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { scheduledRuns } from '../agent/session/scheduledRuns.ts';
import { latestOnly } from '../lib/latestOnly.ts';
import { createStore } from '../lib/store.ts';
import { listSchedules } from './scheduleService.ts';

const POLL_STEP_MS = 15_000;

interface ScheduleListState {
  readonly jobs: readonly ScheduledJob[];
  /** The user waits for the list; the quiet looks in between do not count. */
  readonly isLoading: boolean;
  /** What went wrong last; empty when all is well. */
  readonly error: string;
  /** The tasks that something is being done to. */
  readonly lockedIds: ReadonlySet<string>;
}

/** The scheduled tasks as one screen shows them. */
export class ScheduleList {
  readonly state = createStore<ScheduleListState>({
    jobs: [],
    isLoading: true,
    error: '',
    lockedIds: new Set(),
  });
  readonly #ask = latestOnly();
  #isFollowed = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  #change(changes: Partial<ScheduleListState>): void {
    this.state.set({ ...this.state.get(), ...changes });
  }

  /** Reads the list now and then again and again. Returns the function that ends that. */
  follow(): () => void {
    this.#isFollowed = true;
    void this.fetch();
    // A run that began or ended here is seen at once.
    const stop = scheduledRuns.subscribe(() => {
      if (this.state.get().lockedIds.size === 0) void this.#read();
    });
    return () => {
      stop();
      this.#isFollowed = false;
      clearTimeout(this.#timer);
    };
  }

  /** An answer from before a change must not undo it on the screen, so nothing is read meanwhile. */
  #waitForNext(): void {
    clearTimeout(this.#timer);
    if (!this.#isFollowed || this.state.get().lockedIds.size > 0) return;
    this.#timer = setTimeout(() => {
      if (document.hidden) this.#waitForNext();
      else void this.#read();
    }, POLL_STEP_MS);
  }

  fetch(): Promise<void> {
    this.#change({ isLoading: true });
    return this.#read();
  }

  async #read(): Promise<void> {
    const isLatest = this.#ask();
    const { error: earlier } = this.state.get();
    try {
      const jobs = await listSchedules();
      if (!isLatest()) return;
      const { jobs: known } = this.state.get();
      // Mostly nothing has changed, and nothing is then drawn again.
      this.#change({ jobs: dequal(jobs, known) ? known : jobs, isLoading: false });
      // What went wrong since then still has to be read.
      if (this.state.get().error === earlier) this.fail('');
    } catch (failure) {
      console.error('Failed to fetch schedules:', failure);
      if (!isLatest()) return;
      const error = getErrorMessage(failure, 'An unknown error occurred while fetching schedules.');
      this.#change({ error, isLoading: false });
    }
    this.#waitForNext();
  }

  fail(error: string): void {
    this.#change({ error });
  }

  /** The run that was just asked for is seen at once, not only with the next answer. */
  showRunning(id: string): void {
    const show = (job: ScheduledJob) => (job.id === id ? { ...job, currentlyRunning: true } : job);
    this.#change({ jobs: this.state.get().jobs.map(show) });
  }

  /** Locks the task while `work` lasts. A task that is locked already is left alone. */
  async whileLocked(id: string, work: () => Promise<void>): Promise<void> {
    const { lockedIds } = this.state.get();
    if (lockedIds.has(id)) return;
    this.#change({ lockedIds: new Set([...lockedIds, id]) });
    clearTimeout(this.#timer);
    try {
      await work();
    } finally {
      const others = [...this.state.get().lockedIds].filter((locked) => locked !== id);
      this.#change({ lockedIds: new Set(others) });
      this.#waitForNext();
    }
  }
}
