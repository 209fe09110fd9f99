/** The program of the thread that does one job on an Office file. */
import { answerJobs, type JobsOf } from '../../threads/jobThread.ts';

const jobs = {
  listPictures: async () =>
    (await import('../../../shared/office/make/word/markdownTokens.ts')).listPictures,
  createDocument: async () => (await import('./jobs/create.ts')).createDocument,
  createWorkbook: async () => (await import('./jobs/create.ts')).createWorkbook,
  createPresentation: async () => (await import('./jobs/create.ts')).createPresentation,
  readText: async () => (await import('./jobs/readText.ts')).readText,
  replaceText: async () => (await import('./jobs/replaceText.ts')).replaceText,
  setCells: async () => (await import('./jobs/setCells.ts')).setCells,
};

export type OfficeJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
