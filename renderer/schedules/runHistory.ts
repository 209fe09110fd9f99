import type { ScheduledJob, SessionInfo } from '../agent/records/sessions.ts';
import { listScheduleSessions } from './scheduleService.ts';

const RUNS_OF_EACH = 20;
const LOADERS = 3;

interface RunEntry {
  /** The session that the run produced. */
  readonly id: string;
  readonly job: string;
  readonly title: string;
  /** Empty when it is not known. */
  readonly time: string;
  readonly hasFailed: boolean;
}

export const createdAtOf = ({ _meta }: SessionInfo): string | undefined => {
  const created = _meta?.['createdAt'];
  return typeof created === 'string' ? created : undefined;
};

const toEntry = (job: string, session: SessionInfo): RunEntry => ({
  id: session.sessionId,
  job,
  title: session.title || '查看会话',
  time: session.updatedAt ?? createdAtOf(session) ?? '',
  hasFailed: session._meta?.['hasFailed'] === true,
});

/** Changes when a task comes or goes, and when one of them begins or ends a run. */
export const runsKey = (jobs: readonly ScheduledJob[]): string =>
  JSON.stringify(jobs.map(({ id, lastRun, currentSessionId }) => [id, lastRun, currentSessionId]));

/** The latest runs of all tasks, newest first. Those of some may be missing. */
export async function loadRuns(
  ids: readonly string[],
  signal: AbortSignal,
): Promise<{ entries: RunEntry[]; isComplete: boolean }> {
  const entries: RunEntry[] = [];
  let isComplete = true;
  const queue = ids.values();
  const load = async () => {
    for (const id of queue) {
      if (signal.aborted) return;
      try {
        const sessions = await listScheduleSessions(id, RUNS_OF_EACH);
        entries.push(...sessions.map((session) => toEntry(id, session)));
      } catch {
        isComplete = false;
      }
    }
  };
  await Promise.all(Array.from({ length: LOADERS }, load));
  const timeOf = ({ time }: RunEntry) => Date.parse(time) || 0;
  return { entries: entries.toSorted((a, b) => timeOf(b) - timeOf(a)), isComplete };
}
