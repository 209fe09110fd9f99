/** The program of the thread that repairs the database. */
import { answerJobs, type JobsOf } from '../threads/jobThread.ts';

const jobs = { repair: async () => (await import('./repairDatabase.ts')).repairDatabase };

export type RepairJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
