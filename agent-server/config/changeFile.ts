import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { rename, rm } from './busyFiles.ts';

const LOCK_LIMIT_MS = 10_000;
const LOCK_STEP_MS = 15;

export async function readTextFile(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}

/**
 * Changes a file that several agent servers share: locks it, reads it anew, writes the changed text
 * beside it and puts that in its place. `change` answers undefined to leave the file as it is.
 */
export function changeFile(
  path: string,
  mode: number,
  change: (text: string | undefined) => string | undefined,
): Promise<void> {
  const changed = (lastChanges.get(path) ?? Promise.resolve()).then(() =>
    changeLocked(path, mode, change),
  );
  const forget = () => {
    if (lastChanges.get(path) === ended) lastChanges.delete(path);
  };
  const ended = changed.then(forget, forget);
  lastChanges.set(path, ended);
  return changed;
}

/** Changes of this program follow each other: many that look for the lock at once slow each other down. */
const lastChanges = new Map<string, Promise<void>>();

async function changeLocked(
  path: string,
  mode: number,
  change: (text: string | undefined) => string | undefined,
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const unlock = await lock(`${path}.lock`);
  try {
    const text = change(await readTextFile(path));
    if (text !== undefined) await replaceFile(path, mode, text);
  } finally {
    unlock();
  }
}

/**
 * Windows notes in a second content of a file that it came from the internet. Office opens such a
 * file protected, also when an edited one takes its place. A disk without room for it stops nothing.
 */
export async function copyDownloadMark(from: string, to: string): Promise<void> {
  // Elsewhere this is the name of another file.
  if (process.platform !== 'win32') return;
  const mark = ':Zone.Identifier';
  await readFile(from + mark)
    .then((content) => writeFile(to + mark, content))
    .catch(() => undefined);
}

/** `lastCheck` runs once `beside` is on the disk; its failure leaves `path` as it is. */
export async function replaceFile(
  path: string,
  mode: number,
  content: string | Uint8Array,
  lastCheck?: (beside: string) => Promise<void>,
): Promise<void> {
  // A name may have 255 bytes, and a character up to three of them.
  const beside = join(dirname(path), `${basename(path).slice(0, 60)}.${randomUUID()}.tmp`);
  try {
    const file = await open(beside, 'wx', mode);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await lastCheck?.(beside);
    await rename(beside, path);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}

/** Creates a file as a whole or not at all, also on a full disk. A taken name fails with EEXIST. */
export function createFile(
  path: string,
  mode: number,
  content: string | Uint8Array,
  lastCheck?: () => void,
): Promise<void> {
  return replaceFile(path, mode, content, () => {
    lastCheck?.();
    return writeFile(path, '', { flag: 'wx' });
  });
}

/**
 * An empty database serves as the lock file: the operating system drops its lock with the process
 * that held it, so a crash leaves nothing to clean up.
 */
export async function lock(path: string, limitMs = LOCK_LIMIT_MS): Promise<() => void> {
  const { DatabaseSync } = await import('node:sqlite');
  const deadline = performance.now() + limitMs;
  for (;;) {
    const database = new DatabaseSync(path, { timeout: 0, open: false });
    try {
      database.open();
      database.exec('BEGIN EXCLUSIVE');
      return () => database.close();
    } catch (error) {
      if (database.isOpen) database.close();
      if (!isBusy(error)) {
        throw new Error('配置不能写入，请检查磁盘空间和文件夹的权限。', { cause: error });
      }
      if (performance.now() > deadline) {
        throw new Error('另一个进程正在更改配置，请稍后重试。', { cause: error });
      }
    }
    await sleep(LOCK_STEP_MS);
  }
}

function isBusy(error: unknown): boolean {
  return error instanceof Error && 'errcode' in error && error.errcode === 5;
}
