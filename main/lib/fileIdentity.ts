import { constants, realpath, type BigIntStats } from 'node:fs';
import { lstat, open, stat, type FileHandle } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';

/**
 * The path with its links followed. `realpath` of `fs/promises` would also put a server's name in
 * place of a network drive's letter, so that every path on such a drive would look like a detour.
 */
export const followLinks = promisify(realpath);

/** Which folder or file was meant, whatever bears its name later. */
export interface FileIdentity {
  dev: bigint;
  ino: bigint;
}

export interface DirectoryIdentity extends FileIdentity {
  /** The real path, without links. */
  path: string;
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

export async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (status) => status.isDirectory(),
    () => false,
  );
}

/** The folder that a path leads to, or undefined when it leads to something else. */
export async function findDirectoryIdentity(path: string): Promise<DirectoryIdentity | undefined> {
  const real = await followLinks(resolve(path));
  const status = await lstat(real, { bigint: true });
  return status.isDirectory() ? { path: real, dev: status.dev, ino: status.ino } : undefined;
}

/** The path still names this very folder and no link stands on the way. */
export async function isSameDirectory(directory: DirectoryIdentity): Promise<boolean> {
  try {
    const status = await lstat(directory.path, { bigint: true });
    return (
      status.isDirectory() &&
      isSameFile(status, directory) &&
      (await followLinks(directory.path)) === directory.path
    );
  } catch {
    return false;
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
