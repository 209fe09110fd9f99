import * as sync from 'node:fs';
import * as files from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * Renames and removals for both programs. Windows refuses them while another program has the file
 * open: a virus scanner right after each change, or a reader of our own. That takes milliseconds, so
 * the refusal counts only when it lasts.
 */

const BUSY_LIMIT_MS = 2_000;
const BUSY_STEP_MS = 10;
const BUSY_CODES = new Set(['EACCES', 'EBUSY', 'EPERM']);

/** Answers when to give up. Elsewhere these codes mean what they say, and waiting changes nothing. */
const patience = () => performance.now() + (process.platform === 'win32' ? BUSY_LIMIT_MS : 0);

const isOver = (error: unknown, deadline: number) =>
  performance.now() >= deadline ||
  !BUSY_CODES.has((error as NodeJS.ErrnoException | undefined)?.code ?? '');

const whenFree =
  <Args extends unknown[]>(work: (...args: Args) => Promise<void>) =>
  async (...args: Args): Promise<void> => {
    for (const deadline = patience(); ; await sleep(BUSY_STEP_MS)) {
      try {
        return await work(...args);
      } catch (error) {
        if (isOver(error, deadline)) throw error;
      }
    }
  };

const whenFreeSync = <Args extends unknown[]>(work: (...args: Args) => void) => {
  const clock = new Int32Array(new SharedArrayBuffer(4));
  return (...args: Args): void => {
    for (const deadline = patience(); ; Atomics.wait(clock, 0, 0, BUSY_STEP_MS)) {
      try {
        return work(...args);
      } catch (error) {
        if (isOver(error, deadline)) throw error;
      }
    }
  };
};

export const rename = whenFree((from: string, to: string) => files.rename(from, to));
export const rm = whenFree((path: string, options?: sync.RmOptions) => files.rm(path, options));
export const rmdir = whenFree((path: string) => files.rmdir(path));
export const renameSync = whenFreeSync((from: string, to: string) => sync.renameSync(from, to));
export const rmSync = whenFreeSync((path: string, options?: sync.RmOptions) => {
  sync.rmSync(path, options);
});
