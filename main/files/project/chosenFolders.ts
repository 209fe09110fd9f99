/** The folders that the user picked in a window. Each stays usable until the window closes. */
import { resolve } from 'node:path';
import type { BrowserWindow } from 'electron';
import {
  findDirectoryIdentity,
  isSameDirectory,
  type DirectoryIdentity,
} from '../../lib/fileIdentity.ts';
import { releaseWithWindow } from '../../lib/windowResources.ts';

/** By window, then by path: the real one, and the one through links under which it was picked. */
const chosen = new Map<number, Map<string, DirectoryIdentity>>();

export async function grantChosenFolder(window: BrowserWindow, path: string): Promise<void> {
  const { id } = window;
  const folder = await findDirectoryIdentity(path).catch(() => undefined);
  if (!folder) return;
  const folders = chosen.get(id) ?? new Map<string, DirectoryIdentity>();
  chosen.set(id, folders.set(resolve(path), folder).set(folder.path, folder));
  releaseWithWindow(window, () => chosen.delete(id));
}

/** The real path of `root`, while it is the very folder that was picked. */
export async function authorizedChosenFolder(
  windowId: number,
  root: string,
): Promise<string | null> {
  const folder = chosen.get(windowId)?.get(resolve(root));
  return folder && (await isSameDirectory(folder)) ? folder.path : null;
}
