/** Heavy work in a thread of its own, which ends with the job: nobody waits for it meanwhile. */
import { once } from 'node:events';
import { parentPort, Worker, workerData } from 'node:worker_threads';
import { messageOf } from '../contracts.ts';

type Job = (...args: never[]) => unknown;
/** Each entry loads its job, and with it only the libraries that this job needs. */
type JobTable = Record<string, () => Promise<Job>>;
export type JobsOf<Table extends JobTable> = {
  [Name in keyof Table]: Awaited<ReturnType<Table[Name]>>;
};
type JobAnswer = { result: unknown } | { error: string };

const MEMORY_LIMIT_MB = 1_024;

async function answerOf(table: JobTable): Promise<JobAnswer> {
  const { name, args } = workerData as { name: string; args: never[] };
  try {
    const job = await table[name]!();
    return { result: await job(...args) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

/** The whole of a thread's program. */
export async function answerJob(table: JobTable): Promise<void> {
  parentPort?.postMessage(await answerOf(table));
}

/**
 * A stop is obeyed at once, and no library stays in memory. What the transfer list names goes over
 * without a copy.
 */
export async function runInThread<Jobs extends Record<keyof Jobs, Job>, Name extends keyof Jobs>(
  program: URL,
  name: Name,
  args: Parameters<Jobs[Name]>,
  signal: AbortSignal,
  transferList: readonly ArrayBuffer[] = [],
): Promise<Awaited<ReturnType<Jobs[Name]>>> {
  const worker = new Worker(program, {
    workerData: { name, args },
    transferList: [...transferList],
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
    // What the libraries print about a file would otherwise end in the log.
    stdout: true,
    stderr: true,
  });
  try {
    const [answer] = (await once(worker, 'message', { signal })) as [JobAnswer];
    if ('error' in answer) throw new Error(answer.error);
    return answer.result as Awaited<ReturnType<Jobs[Name]>>;
  } finally {
    void worker.on('error', () => undefined).terminate();
  }
}
