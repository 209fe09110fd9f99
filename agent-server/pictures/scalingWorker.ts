/** The program of the thread that makes pictures smaller. */
import { answerJobs, type JobsOf } from '../threads/jobThread.ts';

const jobs = { scale: async () => (await import('./scalePicture.ts')).scalePicture };

export type ScalingJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
