import type { AgentJobs } from '../../jobs/agentJobs.ts';
import { JobTooLarge } from '../../jobs/jobProcess.ts';
import { agentProcesses } from '../../jobs/agentProcesses.ts';

export async function runJob<Name extends keyof AgentJobs>(
  name: Name,
  args: Parameters<AgentJobs[Name]>,
  limitSeconds: number,
  stop?: AbortSignal,
): Promise<Awaited<ReturnType<AgentJobs[Name]>>> {
  const limit = AbortSignal.timeout(limitSeconds * 1_000);
  try {
    const signal = AbortSignal.any(stop ? [stop, limit] : [limit]);
    return await agentProcesses.run(name, args, signal);
  } catch (cause) {
    if (limit.aborted)
      throw new Error(`The work did not end in ${limitSeconds} seconds.`, { cause });
    if (!(cause instanceof JobTooLarge)) throw cause;
    throw new Error('The file holds too much for this tool; use the shell to look into it.', {
      cause,
    });
  }
}
