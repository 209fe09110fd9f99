/** The program of the processes in which the core works on what others made. */
import { answerJobs, type JobsOf } from '../../../agent-server/jobs/jobProgram.ts';

const jobs = {
  createDocument: async () => (await import('../office/libraryDocument.ts')).createOfficeDocument,
  readLibraryFile: async () => (await import('../office/libraryFile.ts')).readLibraryFile,
  scanHistory: async () => (await import('../history/historyScan.ts')).scanHistory,
  readHistory: async () => (await import('../history/historyRecord.ts')).readHistory,
  checkSyntax: async () => (await import('../../agent-host/syntax/checkSyntax.ts')).checkSyntax,
};

export type CoreJobs = JobsOf<typeof jobs>;

answerJobs(jobs);
