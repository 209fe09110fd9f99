/** The program of the thread that does one job on an Office file. Each job loads its own libraries. */
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../contracts.ts';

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

export type OfficeJobs = { [Name in keyof typeof jobs]: Awaited<ReturnType<(typeof jobs)[Name]>> };
export type JobAnswer = { result: unknown } | { error: string };

async function answer({
  name,
  args,
}: {
  name: keyof OfficeJobs;
  args: unknown[];
}): Promise<JobAnswer> {
  try {
    const job = (await jobs[name]()) as (...args: unknown[]) => unknown;
    return { result: await job(...args) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

void answer(workerData).then((reply) => parentPort?.postMessage(reply));
