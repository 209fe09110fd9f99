/** The program of the thread that does one job on an Office file. */
import { answerJob, type JobsOf } from '../../../agent-server/threads/jobThread.ts';

const jobs = {
  createDocument: async () => (await import('./libraryDocument.ts')).createOfficeDocument,
  readTextPage: async () => (await import('./textPage.ts')).readTextPage,
  readReference: async () => (await import('./referenceFile.ts')).readReferenceFile,
};

export type OfficeJobs = JobsOf<typeof jobs>;

void answerJob(jobs);
