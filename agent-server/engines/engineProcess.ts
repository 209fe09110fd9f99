import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { extname } from 'node:path';
import { isSea } from 'node:sea';
import { fileURLToPath } from 'node:url';
import { commandEnvironment } from '../config/environment.ts';
import type { EngineAnswer, EngineJobs, EngineRequest, JobContext } from './engineProgram.ts';

/** The engine's process ended before it had answered. The next job starts another one. */
export class EngineCrash extends Error {
  constructor() {
    super('本机引擎意外退出了。');
    this.name = 'EngineCrash';
  }
}

type JobName = keyof EngineJobs;
type Params<Name extends JobName> = Parameters<EngineJobs[Name]>[0];
type Result<Name extends JobName> = Awaited<ReturnType<EngineJobs[Name]>>;
type Event<Name extends JobName> =
  Parameters<EngineJobs[Name]> extends [unknown, JobContext<infer Sent>] ? Sent : never;

interface Waiting {
  onEvent(event: unknown): void;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** An engine is this program, started once more. A single executable needs no script for it. */
function engineCommand(): string[] {
  if (isSea()) return ['engine'];
  const start = extname(import.meta.url) === '.ts' ? '../start.ts' : 'nimbrel.mjs';
  return [fileURLToPath(new URL(start, import.meta.url)), 'engine'];
}

/**
 * Runs native engines in a process of their own: it starts with the first job, and neither a crash
 * nor the engine's memory touches this one.
 */
export class EngineProcess {
  readonly #waiting = new Map<number, Waiting>();
  #child: ChildProcess | undefined;
  #jobs = 0;

  get isRunning(): boolean {
    return this.#child !== undefined;
  }

  get isBusy(): boolean {
    return this.#waiting.size > 0;
  }

  get pid(): number | undefined {
    return this.#child?.pid;
  }

  /** Fails with `EngineCrash`, the engine's own words, or the reason of `signal`. */
  async run<Name extends JobName>(
    name: Name,
    params: Params<Name>,
    signal: AbortSignal,
    onEvent: (event: Event<Name>) => void = () => {},
  ): Promise<Result<Name>> {
    signal.throwIfAborted();
    const child = (this.#child ??= this.#start());
    const id = (this.#jobs += 1);
    const send = (request: EngineRequest) => child.connected && child.send(request);
    const answer = new Promise<unknown>((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject, onEvent: onEvent as Waiting['onEvent'] });
    });
    const cancel = () => {
      send({ id, cancelled: true });
      this.#waiting.get(id)?.reject(signal.reason as Error);
    };
    signal.addEventListener('abort', cancel, { once: true });
    try {
      send({ id, name, params });
      return (await answer) as Result<Name>;
    } finally {
      signal.removeEventListener('abort', cancel);
      this.#waiting.delete(id);
    }
  }

  /** Frees the engine's memory; whoever waits gets `reason`. The next job starts another process. */
  async end(reason: Error = new EngineCrash()): Promise<void> {
    const child = this.#child;
    if (!child) return;
    const ended = once(child, 'close');
    child.kill('SIGKILL');
    // A job that comes now must not go to the process that ends.
    this.#lose(child, reason);
    await ended;
  }

  #start(): ChildProcess {
    const child = spawn(process.execPath, engineCommand(), {
      env: commandEnvironment(),
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      // Sound goes over as it is.
      serialization: 'advanced',
      windowsHide: true,
    });
    child.on('message', (answer: EngineAnswer) => this.#take(answer));
    // A process that could not start has no other event.
    child.once('error', () => this.#lose(child));
    child.once('close', () => this.#lose(child));
    return child;
  }

  #lose(child: ChildProcess, reason: Error = new EngineCrash()): void {
    if (this.#child !== child) return;
    this.#child = undefined;
    this.#waiting.forEach((waiting) => waiting.reject(reason));
  }

  #take(answer: EngineAnswer): void {
    const waiting = this.#waiting.get(answer.id);
    if ('event' in answer) waiting?.onEvent(answer.event);
    else if ('error' in answer) waiting?.reject(new Error(answer.error));
    else waiting?.resolve(answer.result);
  }
}
