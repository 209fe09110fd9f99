import { nextCronRun } from '../../shared/cron.ts';
import type { Job, JobStore } from './jobStore.ts';

/** Another process may add a job and end before its time. */
const LOOK_STEP_MS = 10_000;
/** What is later than this was missed, mostly because the computer slept. It is not made up for. */
const LATE_MS = 30_000;

/**
 * Runs each job at its times. Every agent server does so, and the first to claim a time runs it: so
 * it runs once, whichever windows are open. `look` follows changes at once.
 */
export function startScheduler(
  jobs: JobStore,
  run: (job: Pick<Job, 'id'>) => void,
): { look(): void; stop(): void } {
  /** The next time of each job. Those of before a job was seen are past. */
  let planned = new Map<string, { cron: string; due: number }>();
  let timer: NodeJS.Timeout | undefined;
  let lastLook = 0;

  const planOf = (cron: string, now: number) => ({
    cron,
    due: Number(nextCronRun(cron, new Date(now)) ?? Infinity),
  });

  function runDue(): number {
    const now = Date.now();
    // The clock was set back.
    if (now < lastLook) planned.clear();
    lastLook = now;
    const next = jobs.active().map((job) => {
      const known = planned.get(job.id);
      const plan = known?.cron === job.cron ? known : planOf(job.cron, now);
      if (plan.due > now) return [job.id, plan] as const;
      if (now - plan.due < LATE_MS && jobs.claim(job, plan.due)) run(job);
      return [job.id, planOf(job.cron, now)] as const;
    });
    planned = new Map(next);
    return Math.min(now + LOOK_STEP_MS, ...next.map(([, { due }]) => due));
  }

  function look(): void {
    clearTimeout(timer);
    let next = Date.now() + LOOK_STEP_MS;
    try {
      next = runDue();
    } catch {
      // The database is busy or the disk is full; the next look follows.
    }
    timer = setTimeout(look, Math.max(next - Date.now(), 1)).unref();
  }

  look();
  return { look, stop: () => clearTimeout(timer) };
}
