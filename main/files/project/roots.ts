import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { app } from 'electron';
import { agentRootFolder } from '../../agent-host/localAgentServer.ts';
import { followLinks } from '../../lib/fileIdentity.ts';
import { authorizedJobFolder, authorizedTaskFolder } from '../taskWorkspaces.ts';
import { workingDirectories } from '../workingDirectories.ts';
import { authorizedChosenFolder } from './chosenFolders.ts';
import { authorizedLibraryFolder } from './libraryFolders.ts';
import { isSafeFileName } from './names.ts';

const MAX_DEPTH = 32;

/** The real path of `root` if the window was given that folder; without `root`, its own folder. */
export async function authorizedRoot(windowId: number, root: unknown): Promise<string | null> {
  const own = await workingDirectories.authorizedRoot(windowId, root);
  if (own !== null || typeof root !== 'string' || !isAbsolute(root)) return own;
  return (
    (await authorizedChosenFolder(windowId, root)) ??
    (await authorizedLibraryFolder(windowId, root)) ??
    (await authorizedTaskFolder(app.getPath('documents'), root)) ??
    (await authorizedJobFolder(agentRootFolder(), root))
  );
}

/** No link stands on the way, and the last name is the one on the disk, not a short form of it. */
export async function isRealPath(path: string): Promise<boolean> {
  if ((await followLinks(path)) !== path) return false;
  return (await realpath(path)) === join(await realpath(dirname(path)), basename(path));
}

/** The folder that `parts` name below an authorised root, reached through no link. */
export async function folderBelow(root: string, parts: unknown): Promise<string> {
  if (!Array.isArray(parts) || parts.length > MAX_DEPTH || !parts.every(isSafeFileName)) {
    throw new Error('无效目录');
  }
  let folder = root;
  for (const part of parts) {
    folder = join(folder, part);
    const isPlain = (await lstat(folder)).isDirectory() && (await isRealPath(folder));
    if (!isPlain) throw new Error('目录已更改');
  }
  return folder;
}
