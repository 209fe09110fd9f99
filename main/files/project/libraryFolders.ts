/** The folder for what the cloud library makes: chosen once per account, granted per window. */
import { hash } from 'node:crypto';
import { join, resolve } from 'node:path';
import { app } from 'electron';
import { canEncrypt } from '../../cloud/secureStorage.ts';
import { readSecureStore, writeSecureStore } from '../../cloud/secureStore.ts';
import {
  findDirectoryIdentity,
  isSameDirectory,
  parseIdentity,
  storedIdentity,
  type DirectoryIdentity,
} from '../../lib/fileIdentity.ts';

export interface LibraryClaim {
  readonly windowId: number;
  readonly owner: string;
  /** True while the window exists and the account is the same. */
  readonly isActive: () => boolean;
}

const grants = new Map<number, { folder: DirectoryIdentity; isActive: () => boolean }>();

const storedChoice = (owner: string) =>
  join(app.getPath('userData'), 'library-folders', `${hash('sha256', owner)}.enc`);

function grant({ windowId, isActive }: LibraryClaim, folder: DirectoryIdentity): string | null {
  if (!isActive()) return null;
  grants.set(windowId, { folder, isActive });
  return folder.path;
}

export const revokeLibraryFolder = (windowId: number): void => void grants.delete(windowId);

/** Without secure storage the choice lasts as long as the window. */
export async function rememberLibraryFolder(
  claim: LibraryClaim,
  path: string,
): Promise<string | null> {
  const folder = await findDirectoryIdentity(path).catch(() => undefined);
  if (!folder) throw new Error('请选择可访问的文件夹。');
  if (claim.isActive() && canEncrypt()) {
    await writeSecureStore(storedChoice(claim.owner), storedIdentity(folder));
  }
  return grant(claim, folder);
}

export async function restoreLibraryFolder(claim: LibraryClaim): Promise<string | null> {
  const before = grants.get(claim.windowId);
  const folder = parseIdentity(await readSecureStore(storedChoice(claim.owner)));
  if (!folder || !(await isSameDirectory(folder))) return null;
  // A choice that was made meanwhile is the newer one.
  return grants.get(claim.windowId) === before ? grant(claim, folder) : null;
}

export async function authorizedLibraryFolder(
  windowId: number,
  root: string,
): Promise<string | null> {
  const granted = grants.get(windowId);
  if (granted?.folder.path !== resolve(root) || !(await isSameDirectory(granted.folder)))
    return null;
  return grants.get(windowId) === granted && granted.isActive() ? granted.folder.path : null;
}
