/*
 * Starts `contractCore.ts` as a child process and lets a test run functions inside it. Each `run`
 * sends a numbered order and leaves its promise in `answers`, where the reply with the same number
 * settles it. When the process exits, the promises still waiting are rejected, so a test does not
 * hang on a dead core.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type * as Electron from 'electron';

type Work<Args extends unknown[], Result> = (electron: typeof Electron, ...args: Args) => Result;

export interface TestCore {
  process: ChildProcess;
  /** Runs the function inside the core, which sees nothing of what surrounds it here. */
  run<Args extends unknown[], Result>(
    work: Work<Args, Result>,
    ...args: Args
  ): Promise<Awaited<Result>>;
  stop(): Promise<void>;
}

export function startCore(userData: string, ...args: string[]): TestCore {
  const core = fork(
    join(import.meta.dirname, 'contractCore.ts'),
    [`--user-data-dir=${userData}`, ...args],
    {
      execArgv: ['--import', new URL('../register.mjs', import.meta.url).href],
      env: { ...process.env, DESKTOP_HEADLESS: 'true', DESKTOP_KEY_FILE: 'true' },
    },
  );
  const answers = new Map<number, PromiseWithResolvers<any>>();
  core.on('message', ({ id, result, error }: any) => {
    if (error === undefined) answers.get(id)?.resolve(result);
    else answers.get(id)?.reject(new Error(error));
    answers.delete(id);
  });
  core.on('exit', () => {
    for (const { reject } of answers.values()) reject(new Error('The core has ended'));
  });
  let lastId = 0;
  return {
    process: core,
    run(work, ...workArgs) {
      const id = ++lastId;
      const answer = Promise.withResolvers<any>();
      answers.set(id, answer);
      // Only the source text travels, so the function must take whatever it needs from `args`.
      // Arguments and results have to survive the serialization of process messages.
      core.send({ id, source: work.toString(), args: workArgs });
      return answer.promise;
    },
    async stop() {
      // A process that has already ended emits no second `exit`, and waiting for one would never
      // finish.
      if (core.exitCode !== null || core.signalCode !== null) return;
      // The listener is in place before the signal is sent, so the exit cannot be missed.
      const exit = once(core, 'exit');
      core.kill('SIGTERM');
      await exit;
    },
  };
}
