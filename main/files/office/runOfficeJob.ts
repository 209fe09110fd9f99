/*
 * Runs one named job in coreProcesses under a time limit and rewords a timeout or an oversized job
 * for the user.
 */
import { JobTooLarge } from '../../../agent-server/jobs/jobProcess.ts';
import type { CoreJobs } from '../jobs/coreJobs.ts';
import { coreProcesses } from '../jobs/coreProcesses.ts';

/** The agent waits no longer for an answer. */
const LIMIT_MS = 35_000;

export async function runOfficeJob<Name extends keyof CoreJobs>(
  name: Name,
  ...args: Parameters<CoreJobs[Name]>
): Promise<Awaited<ReturnType<CoreJobs[Name]>>> {
  const limit = AbortSignal.timeout(LIMIT_MS);
  try {
    return await coreProcesses.run(name, args, limit);
  } catch (cause) {
    // Asked first, so whatever error the abort brings counts as the timeout.
    if (limit.aborted) throw new Error('文档处理时间过长，请拆分后重试。', { cause });
    if (!(cause instanceof JobTooLarge)) throw cause;
    throw new Error('文档内容过大，请拆分后重试。', { cause });
  }
}
