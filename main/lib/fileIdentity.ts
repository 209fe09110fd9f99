import { realpath } from 'node:fs';
import { lstat, stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { promisify } from 'node:util';
import { type FileIdentity, isSameFile } from '../../agent-server/config/plainFile.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';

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

/** The form on the disk: JSON has no number that holds every inode. */
export const storedIdentity = ({ path, dev, ino }: DirectoryIdentity): JsonObject => ({
  root: path,
  dev: String(dev),
  ino: String(ino),
});

const isDigits = (value: unknown): value is string =>
  typeof value === 'string' && /^\d+$/.test(value);

export function parseIdentity(record: unknown): DirectoryIdentity | undefined {
  const { root, dev, ino } = isObject(record) ? record : {};
  if (typeof root !== 'string' || !isAbsolute(root) || !isDigits(dev) || !isDigits(ino))
    return undefined;
  return { path: root, dev: BigInt(dev), ino: BigInt(ino) };
}
