import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import type { Job, JobAnswer, JobRequest } from './jobProgram.ts';

const HEAP_LIMIT_MB = 1_024;
/** The next document often follows soon, and finds the process with its libraries. */
const WAIT_MS = 60_000;
/** A process that has grown beyond this would keep the memory while it waits. */
const MOST_WAITING_BYTES = 256 * 2 ** 20;
/** Folders and the time zone: no key, proxy or option of Node. */
const passedOn = ['HOME', 'USERPROFILE', 'SystemRoot', 'TMPDIR', 'TEMP', 'TMP', 'TZ'];

/** The process ended before it had answered: what it worked on was too much for it. */
export class JobTooLarge extends Error {
  override readonly name = 'JobTooLarge';
}

function startProcess(node: string, program: string): ChildProcess {
  const known = Object.fromEntries(passedOn.map((name) => [name, process.env[name]]));
  const child = spawn(node, [`--max-old-space-size=${HEAP_LIMIT_MB}`, program], {
    // The desktop application's own program is then a Node as well.
    env: { ...known, ELECTRON_RUN_AS_NODE: '1' },
    // What the libraries print about a file would otherwise end in the log.
    stdio: ['pipe', 'ignore', 'ignore', 'ipc'],
    // Files go over as they are.
    serialization: 'advanced',
    windowsHide: true,
  });
  // Whoever waits for an answer hears of it; without a listener it would end this process.
  return child.on('error', () => undefined);
}

async function answerOf(
  child: ChildProcess,
  request: JobRequest,
  signal: AbortSignal,
): Promise<JobAnswer> {
  const lost = new AbortController();
  const lose = () => lost.abort();
  child.once('exit', lose);
  // A process that could not be started has no end either.
  child.once('error', lose);
  try {
    child.send(request);
    const over = AbortSignal.any([signal, lost.signal]);
    const [answer] = await once(child, 'message', { signal: over });
    return answer as JobAnswer;
  } catch (cause) {
    if (lost.signal.aborted) {
      throw new JobTooLarge('This was too much for the process that worked on it.', { cause });
    }
    // Whoever hears of the stop may go on with the files that it worked on.
    if (child.kill('SIGKILL')) await once(child, 'exit');
    throw cause;
  } finally {
    child.off('exit', lose);
    child.off('error', lose);
  }
}

/**
 * Runs jobs on what others made, such as their documents. Each has a process for itself meanwhile,
 * so that whatever the content does to that ends nobody else. One of them waits for the next job.
 */
export class JobProcesses<Jobs extends Record<keyof Jobs, Job>> {
  readonly #program: string;
  readonly #node: string;
  #waiting: ChildProcess | undefined;
  #end: NodeJS.Timeout | undefined;

  /** The program calls `answerJobs`. */
  constructor(program: URL, node = process.execPath) {
    this.#program = fileURLToPath(program);
    this.#node = node;
  }

  /** Fails with `JobTooLarge` or the job's own words. A stop is obeyed at once. */
  async run<Name extends keyof Jobs>(
    name: Name,
    args: Parameters<Jobs[Name]>,
    signal: AbortSignal,
  ): Promise<Awaited<ReturnType<Jobs[Name]>>> {
    signal.throwIfAborted();
    const child = this.#take();
    const answer = await answerOf(child, { name, args }, signal);
    this.#leave(child, answer.memory);
    if ('error' in answer) throw new Error(answer.error);
    return answer.result as Awaited<ReturnType<Jobs[Name]>>;
  }

  #take(): ChildProcess {
    const waiting = this.#waiting;
    this.#waiting = undefined;
    clearTimeout(this.#end);
    if (!waiting?.connected) return startProcess(this.#node, this.#program);
    waiting.ref();
    waiting.channel?.ref();
    return waiting;
  }

  #leave(child: ChildProcess, memory: number): void {
    if (this.#waiting || memory > MOST_WAITING_BYTES) return void child.kill('SIGKILL');
    this.#waiting = child;
    // The waiting process must not keep this one running.
    child.unref();
    child.channel?.unref();
    this.#end = setTimeout(() => {
      this.#waiting = undefined;
      child.kill('SIGKILL');
    }, WAIT_MS).unref();
  }
}
