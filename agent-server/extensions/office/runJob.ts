import { extname } from 'node:path';
import { runInThread } from '../../threads/jobThread.ts';
import type { OfficeJobs } from './officeWorker.ts';

/** It lies beside this file among the sources, and beside every piece of the bundle. */
const program = new URL(`officeWorker${extname(import.meta.url)}`, import.meta.url);

/** Answers keep streaming while the job runs. */
export async function runJob<Name extends keyof OfficeJobs>(
  name: Name,
  args: Parameters<OfficeJobs[Name]>,
  limitSeconds: number,
  stop?: AbortSignal,
): Promise<Awaited<ReturnType<OfficeJobs[Name]>>> {
  const limit = AbortSignal.timeout(limitSeconds * 1_000);
  try {
    const signal = AbortSignal.any(stop ? [stop, limit] : [limit]);
    return await runInThread<OfficeJobs, Name>(program, name, args, signal);
  } catch (cause) {
    if (limit.aborted)
      throw new Error(`The work did not end in ${limitSeconds} seconds.`, { cause });
    if ((cause as NodeJS.ErrnoException).code !== 'ERR_WORKER_OUT_OF_MEMORY') throw cause;
    throw new Error('The file holds too much for this tool; use the shell to look into it.', {
      cause,
    });
  }
}
