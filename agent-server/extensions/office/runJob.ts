import { once } from 'node:events';
import { extname } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { JobAnswer, OfficeJobs } from './officeWorker.ts';

/** It lies beside this file among the sources, and beside every piece of the bundle. */
const program = new URL(`officeWorker${extname(import.meta.url)}`, import.meta.url);
const MEMORY_LIMIT_MB = 1_024;

/**
 * In a thread of its own, which ends with the job: answers keep streaming meanwhile, a stop is
 * obeyed at once, and no library stays in memory.
 */
export async function runJob<Name extends keyof OfficeJobs>(
  name: Name,
  args: Parameters<OfficeJobs[Name]>,
  limitSeconds: number,
  stop?: AbortSignal,
): Promise<Awaited<ReturnType<OfficeJobs[Name]>>> {
  const limit = AbortSignal.timeout(limitSeconds * 1_000);
  const worker = new Worker(program, {
    workerData: { name, args },
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
    // What the libraries print about a file would otherwise end in the log.
    stdout: true,
    stderr: true,
  });
  try {
    const signal = AbortSignal.any(stop ? [stop, limit] : [limit]);
    const [answer] = (await once(worker, 'message', { signal })) as [JobAnswer];
    if ('error' in answer) throw new Error(answer.error);
    return answer.result as Awaited<ReturnType<OfficeJobs[Name]>>;
  } catch (cause) {
    if (limit.aborted)
      throw new Error(`The work did not end in ${limitSeconds} seconds.`, { cause });
    throw cause;
  } finally {
    void worker.on('error', () => undefined).terminate();
  }
}
