/** The program of a process that works on what others made. */
import { Worker } from 'node:worker_threads';
import { messageOf } from '../contracts.ts';

export type Job = (...args: never[]) => unknown;
/** Each entry loads its job, and with it only the libraries that this job needs. */
type JobTable = Record<string, () => Promise<Job>>;
export type JobsOf<Table extends JobTable> = {
  [Name in keyof Table]: Awaited<ReturnType<Table[Name]>>;
};

export interface JobRequest {
  name: PropertyKey;
  args: readonly unknown[];
}
export type JobAnswer = { memory: number } & ({ result: unknown } | { error: string });

/** The limit of the heap does not count the points of pictures and other buffers. */
const MEMORY_LIMIT = 2 * 2 ** 30;

/** A thread, since a job may keep this one busy. The input closes however the parent ends. */
const GUARD = `
  const { Socket } = process.getBuiltinModule('node:net');
  const end = () => process.kill(process.pid, 'SIGKILL');
  new Socket({ fd: 0 }).on('close', end).resume();
  setInterval(() => process.memoryUsage.rss() > ${MEMORY_LIMIT} && end(), 200);`;

let guard: Worker | undefined;

async function answerOf(table: JobTable, { name, args }: JobRequest) {
  try {
    const job = await table[String(name)]!();
    guard ??= new Worker(GUARD, { eval: true });
    return { result: await job(...(args as never[])) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

export function answerJobs(table: JobTable): void {
  process.on('message', async (request: JobRequest) => {
    const answer = await answerOf(table, request);
    process.send?.({ ...answer, memory: process.memoryUsage.rss() } satisfies JobAnswer);
  });
}
