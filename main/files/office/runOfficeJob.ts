import { extname } from 'node:path';
import { runInThread } from '../../../agent-server/threads/jobThread.ts';
import type { OfficeJobs } from './officeWorker.ts';

/** It lies beside this file among the sources, and beside every piece of the bundle. */
const program = new URL(`officeWorker${extname(import.meta.url)}`, import.meta.url);
/** The agent waits no longer for an answer. */
const LIMIT_MS = 35_000;

/** Windows and agents are served while the job runs. */
export async function runOfficeJob<Name extends keyof OfficeJobs>(
  name: Name,
  ...args: Parameters<OfficeJobs[Name]>
): Promise<Awaited<ReturnType<OfficeJobs[Name]>>> {
  const limit = AbortSignal.timeout(LIMIT_MS);
  try {
    return await runInThread<OfficeJobs, Name>(program, name, args, limit);
  } catch (cause) {
    throw limit.aborted ? new Error('文档处理时间过长，请拆分后重试。', { cause }) : cause;
  }
}
