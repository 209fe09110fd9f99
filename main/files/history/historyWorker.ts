/** The program of the thread that looks through the history of other programs. */
import { answerJobs, type JobsOf } from '../../../agent-server/threads/jobThread.ts';

const jobs = {
  scanHistory: async () => (await import('./historyScan.ts')).scanHistory,
  readHistory: async () => (await import('./historyRecord.ts')).readHistory,
};

export type HistoryJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
