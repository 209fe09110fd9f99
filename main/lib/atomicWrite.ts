import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { rename, renameSync, rm, rmSync } from '../../agent-server/config/busyFiles.ts';

export interface AtomicWriteOptions {
  /** Permission bits of the written file; without them those of any new file. */
  mode?: number | undefined;
}

function temporaryNameFor(path: string): string {
  return join(dirname(path), `.${basename(path)}.${randomUUID()}.tmp`);
}

/** Fails when the name is taken. Once it has succeeded, the content is on the disk. */
export async function writeNewFile(
  path: string,
  content: string | Uint8Array,
  mode?: number,
): Promise<void> {
  const file = await open(path, 'wx', mode);
  try {
    // The process's mask may have taken bits away from the mode asked for.
    if (mode !== undefined && process.platform !== 'win32') await file.chmod(mode);
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Readers see the old content or the new one, also after a crash or on a full disk. */
export async function writeFileAtomically(
  path: string,
  content: string | Uint8Array,
  { mode }: AtomicWriteOptions = {},
): Promise<void> {
  const temporary = temporaryNameFor(path);
  try {
    await writeNewFile(temporary, content, mode);
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** The same, for callers that must have written before they go on. */
export function writeFileAtomicallySync(
  path: string,
  content: string,
  { mode }: AtomicWriteOptions = {},
): void {
  const temporary = temporaryNameFor(path);
  try {
    const file = openSync(temporary, 'wx', mode);
    try {
      const bytes = Buffer.from(content);
      let written = 0;
      while (written < bytes.length) written += writeSync(file, bytes, written);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
