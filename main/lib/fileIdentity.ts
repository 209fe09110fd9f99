import { realpath } from 'node:fs';
import { lstat, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { type FileIdentity, isSameFile } from '../../agent-server/config/plainFile.ts';

/**
 * The path with its links followed. `realpath` of `fs/promises` would also put a server's name in
 * place of a network drive's letter, so that every path on such a drive would look like a detour.
 */
export const followLinks = promisify(realpath);

export interface DirectoryIdentity extends FileIdentity {
  /** The real path, without links. */
  path: string;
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
