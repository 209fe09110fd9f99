/** Heavy work in a thread of its own: nobody else waits for it meanwhile. */
import { once } from 'node:events';
import { parentPort, Worker } from 'node:worker_threads';
import { messageOf } from '../contracts.ts';

type Job = (...args: never[]) => unknown;
/** Each entry loads its job, and with it only the libraries that this job needs. */
type JobTable = Record<string, () => Promise<Job>>;
export type JobsOf<Table extends JobTable> = {
  [Name in keyof Table]: Awaited<ReturnType<Table[Name]>>;
};
interface JobRequest {
  name: string;
  args: never[];
}
type JobAnswer = { result: unknown } | { error: string };

const MEMORY_LIMIT_MB = 1_024;

async function answerOf(table: JobTable, { name, args }: JobRequest): Promise<JobAnswer> {
  try {
    const job = await table[name]!();
    return { result: await job(...args) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

/** The whole of a thread's program. */
export function answerJobs(table: JobTable): void {
  const port = parentPort;
  port?.on('message', async (request: JobRequest) => {
    port.postMessage(await answerOf(table, request));
  });
}

/** Stays for many jobs, of which one runs at a time. It starts with the first. */
export class JobThread<Jobs extends Record<keyof Jobs, Job>> {
  readonly #program: URL;
  #worker: Worker | undefined;

  constructor(program: URL) {
    this.#program = program;
  }

  #start(): Worker {
    const worker = new Worker(this.#program, {
      resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
      // What the libraries print about a file would otherwise end in the log.
      stdout: true,
      stderr: true,
    });
    // Whoever waits for an answer hears of it; without a listener it would end this process.
    return worker.on('error', () => undefined);
  }

  /** A stop is obeyed at once. What the transfer list names goes over without a copy. */
  async run<Name extends keyof Jobs>(
    name: Name,
    args: Parameters<Jobs[Name]>,
    signal: AbortSignal,
    transferList: readonly ArrayBuffer[] = [],
  ): Promise<Awaited<ReturnType<Jobs[Name]>>> {
    signal.throwIfAborted();
    this.#worker ??= this.#start();
    this.#worker.postMessage({ name, args }, transferList);
    const [answer] = (await once(this.#worker, 'message', { signal }).catch(async (error) => {
      await this.end();
      throw error;
    })) as [JobAnswer];
    if ('error' in answer) throw new Error(answer.error);
    return answer.result as Awaited<ReturnType<Jobs[Name]>>;
  }

  /** The next job starts another thread. */
  async end(): Promise<void> {
    const worker = this.#worker;
    this.#worker = undefined;
    await worker?.terminate();
  }
}

/** Runs one job in a thread that ends with it, so that no library stays in memory. */
export async function runInThread<Jobs extends Record<keyof Jobs, Job>, Name extends keyof Jobs>(
  program: URL,
  name: Name,
  args: Parameters<Jobs[Name]>,
  signal: AbortSignal,
  transferList: readonly ArrayBuffer[] = [],
): Promise<Awaited<ReturnType<Jobs[Name]>>> {
  const thread = new JobThread<Jobs>(program);
  try {
    return await thread.run(name, args, signal, transferList);
  } finally {
    void thread.end();
  }
}
