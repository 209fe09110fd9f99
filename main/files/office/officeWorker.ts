/** The program of the thread that does one job on an Office file. */
import { answerJobs, type JobsOf } from '../../../agent-server/threads/jobThread.ts';

const jobs = {
  createDocument: async () => (await import('./libraryDocument.ts')).createOfficeDocument,
  readLibraryFile: async () => (await import('./libraryFile.ts')).readLibraryFile,
};

export type OfficeJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
