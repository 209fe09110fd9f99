import { realpathSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { rm } from '../config/busyFiles.ts';
import { dataRoot } from '../config/dataRoot.ts';
import { isInside } from './developer/places.ts';

/** How long the output of a command can be read after its last change. */
const OUTPUT_LIFE_MS = 14 * 86_400_000;

const foldersOf = (root: string) => join(root, 'state', 'chats');

/** What tools keep beside the messages of a chat. It goes with the chat. */
export function chatFolder(sessionId: string): string {
  return join(foldersOf(dataRoot()), encodeURIComponent(sessionId));
}

export const outputFolder = (sessionId: string): string => join(chatFolder(sessionId), 'output');
export const pictureFolder = (sessionId: string): string => join(chatFolder(sessionId), 'pictures');

/** False for a link that a command has put there: files elsewhere are neither read nor removed. */
function isOwnFolder(folder: string, root: string): boolean {
  try {
    const place = foldersOf(root);
    return (
      realpathSync.native(folder) === join(realpathSync.native(place), relative(place, folder))
    );
  } catch {
    return false;
  }
}

export const hasOwnOutputFolder = (sessionId: string): boolean =>
  isOwnFolder(outputFolder(sessionId), dataRoot());

/** What its own commands have written and its user has shown, a chat may read unasked. */
export function isOpenTo(sessionId: string | undefined, real: string): boolean {
  if (sessionId === undefined) return false;
  return [outputFolder(sessionId), pictureFolder(sessionId)].some(
    (folder) => isOwnFolder(folder, dataRoot()) && isInside(realpathSync.native(folder), real),
  );
}

export async function removeChatFolder(sessionId: string): Promise<void> {
  await rm(chatFolder(sessionId), { recursive: true, force: true });
}

/** Removes the folders of chats that are gone, and old output of the others. */
export async function clearChatFolders(
  root: string,
  isThere: (sessionId: string) => boolean,
): Promise<void> {
  const place = foldersOf(root);
  for (const name of await readdir(place).catch(() => [])) {
    const folder = join(place, name);
    if (!isThere(decodeURIComponent(name))) {
      await rm(folder, { recursive: true, force: true });
      continue;
    }
    if (!isOwnFolder(join(folder, 'output'), root)) continue;
    for (const output of await readdir(join(folder, 'output')).catch(() => [])) {
      const file = join(folder, 'output', output);
      const { mtimeMs } = await lstat(file);
      if (Date.now() - mtimeMs > OUTPUT_LIFE_MS) await rm(file, { force: true });
    }
  }
}
