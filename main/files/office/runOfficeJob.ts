import { extname } from 'node:path';
import { runInThread } from '../../../agent-server/threads/jobThread.ts';
import type { OfficeJobs } from './officeWorker.ts';

/** It lies beside this file among the sources, and beside every piece of the bundle. */
const program = new URL(`officeWorker${extname(import.meta.url)}`, import.meta.url);
/** The agent waits no longer for an answer. */
const LIMIT_MS = 35_000;

/** Memory that belongs to nobody else and need not be copied. */
const buffersIn = (args: readonly unknown[]) =>
  args.flat().flatMap((arg) => (arg instanceof Uint8Array ? [arg.buffer as ArrayBuffer] : []));

/** Windows and agents are served while the job runs. It takes over the memory of its arguments. */
export async function runOfficeJob<Name extends keyof OfficeJobs>(
  name: Name,
  ...args: Parameters<OfficeJobs[Name]>
): Promise<Awaited<ReturnType<OfficeJobs[Name]>>> {
  const limit = AbortSignal.timeout(LIMIT_MS);
  try {
    return await runInThread<OfficeJobs, Name>(program, name, args, limit, buffersIn(args));
  } catch (cause) {
    if (limit.aborted) throw new Error('文档处理时间过长，请拆分后重试。', { cause });
    const { code } = cause as NodeJS.ErrnoException;
    if (code !== 'ERR_WORKER_OUT_OF_MEMORY') throw cause;
    throw new Error('文档内容过大，请拆分后重试。', { cause });
  }
}
