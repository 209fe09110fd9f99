/** The program of the processes in which the agent server works on what others made. */
import { answerJobs, type JobsOf } from './jobProgram.ts';

const create = () => import('../extensions/office/jobs/create.ts');

const jobs = {
  listPictures: async () =>
    (await import('../../shared/office/make/word/markdownTokens.ts')).listPictures,
  createDocument: async () => (await create()).createDocument,
  createWorkbook: async () => (await create()).createWorkbook,
  createPresentation: async () => (await create()).createPresentation,
  readText: async () => (await import('../extensions/office/jobs/readText.ts')).readText,
  replaceText: async () => (await import('../extensions/office/jobs/replaceText.ts')).replaceText,
  changeWorkbookFile: async () =>
    (await import('../extensions/office/jobs/changeWorkbookFile.ts')).changeWorkbookFile,
  arrangePdf: async () => (await import('../extensions/office/jobs/arrangePdf.ts')).arrangePdf,
  scalePicture: async () => (await import('../pictures/scalePicture.ts')).scalePicture,
  repairDatabase: async () => (await import('../sessions/repairDatabase.ts')).repairDatabase,
};

export type AgentJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
