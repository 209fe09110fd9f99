import { constants, type BigIntStats } from 'node:fs';
import { lstat, open, type FileHandle } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';

/** Which folder or file was meant, whatever bears its name later. */
export interface FileIdentity {
  dev: bigint;
  ino: bigint;
}

export function isSameFile(one: FileIdentity, other: FileIdentity): boolean {
  return one.dev === other.dev && one.ino === other.ino;
}

export class NotPlainFileError extends Error {
  override readonly name = 'NotPlainFileError';
  readonly reason: 'link' | 'not a file' | 'hard links' | 'changed';

  constructor(path: string, reason: NotPlainFileError['reason']) {
    super(`Refused to open ${path}: ${reason}`);
    this.reason = reason;
  }
}

const noLink = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW;
const noWait = process.platform === 'win32' ? 0 : constants.O_NONBLOCK;

/** Opening for reading never waits for the other end of a pipe. */
export const readFlags = constants.O_RDONLY | noWait;

export interface OpenFile {
  file: FileHandle;
  status: BigIntStats;
}

export interface OpenPlainFileOptions {
  /** A file that has further names elsewhere is accepted. */
  allowHardLinks?: boolean;
}

/**
 * Opens a regular file for reading, never through a link, and makes sure that it is the one that
 * was looked at. The caller closes it.
 */
export async function openPlainFile(
  path: string,
  { allowHardLinks = false }: OpenPlainFileOptions = {},
): Promise<OpenFile> {
  const seen = await lstat(path, { bigint: true });
  if (seen.isSymbolicLink()) throw new NotPlainFileError(path, 'link');
  if (!seen.isFile()) throw new NotPlainFileError(path, 'not a file');
  const file = await open(path, readFlags | noLink);
  try {
    const status = await file.stat({ bigint: true });
    if (!status.isFile() || !isSameFile(status, seen)) {
      throw new NotPlainFileError(path, 'changed');
    }
    if (!allowHardLinks && status.nlink !== 1n) throw new NotPlainFileError(path, 'hard links');
    return { file, status };
  } catch (error) {
    await file.close();
    throw error;
  }
}

/**
 * The start of what a folder brings along, `mostBytes` at most. The folder may come from a stranger:
 * a link could lead to keys, and a pipe or a huge file would never end.
 */
export async function readPlainFile(path: string, mostBytes: number): Promise<Buffer> {
  const { file } = await openPlainFile(path, { allowHardLinks: true });
  return buffer(file.createReadStream({ end: mostBytes - 1 }));
}
