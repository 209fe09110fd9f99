/*
 * Keeps the list of recently used folders in a JSON file in the user's data folder. Loading and
 * adding both pass through one queue, and both first drop entries that are no longer plain
 * folders, writing the shortened list back. Errors of reading and writing are logged, not thrown,
 * so a damaged file counts as an empty list.
 */
import { lstat, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { app } from 'electron';
import { wasChosenHere } from '../files/project/chosenFolders.ts';
import { writeFileAtomically } from '../lib/atomicWrite.ts';
import { isMissing } from '../lib/checks.ts';
import { SerialQueue } from '../lib/serialQueue.ts';

const LIMIT = 10;

/**
 * Worked out at each call, so a changed `userData` path takes effect at once.
 */
const filePath = () => join(app.getPath('userData'), 'recent-dirs.json');
const store = (dirs: string[]) =>
  writeFileAtomically(filePath(), JSON.stringify({ dirs }, null, 2));

/** `path` first, the others behind it without a repeat. */
function withRecentDirectory(paths: readonly string[], path: string): string[] {
  // A known folder moves to the front instead of appearing twice; with ten others stored, the last
  // one drops out.
  return [path, ...paths.filter((known) => known !== path)].slice(0, LIMIT);
}

async function isPlainFolder(path: string): Promise<boolean> {
  try {
    // `lstat` looks at the entry itself, so a link to a folder does not count as a folder.
    const status = await lstat(path);
    if (status.isSymbolicLink()) {
      console.warn(`Removing symlink from recent directories for security: ${basename(path)}`);
    }
    return status.isDirectory();
  } catch {
    console.warn('Removing inaccessible recent directory');
    return false;
  }
}

async function readStored(): Promise<unknown[]> {
  try {
    const stored: unknown = JSON.parse(await readFile(filePath(), 'utf8'));
    // `Object` turns null or a bare number into an object, so such content ends in the error
    // below, not in a failed lookup.
    const dirs: unknown = Reflect.get(Object(stored), 'dirs');
    if (!Array.isArray(dirs)) throw new Error('The file holds no list');
    return dirs;
  } catch (error) {
    if (!isMissing(error)) console.error('Error loading recent directories:', error);
    return [];
  }
}

/**
 * Must run inside the queue, since it may write.
 */
async function loadAndClean(): Promise<string[]> {
  const stored = await readStored();
  const kept: string[] = [];
  for (const path of stored) {
    if (typeof path === 'string' && (await isPlainFolder(path))) kept.push(path);
  }
  if (kept.length < stored.length) {
    // The cleaned list is still returned when it cannot be saved; the next load tries again.
    await store(kept).catch((error: unknown) => {
      console.error('Error saving recent directory:', error);
    });
  }
  return kept;
}

/** Reading may write too, so that no two of these may overlap. */
const queue = new SerialQueue();

/** The folders used last that still exist, the latest first. */
export function loadRecentDirectories(): Promise<string[]> {
  return queue.add(loadAndClean);
}

/**
 * Where a window without a folder of its own begins: pages add to the list as well, and a window may
 * use the folder that it begins in.
 */
export async function lastChosenDirectory(): Promise<string | undefined> {
  // Existing is not enough: the latest entry that `wasChosenHere` accepts wins, and there may be
  // none.
  for (const path of await loadRecentDirectories()) {
    if (await wasChosenHere(path)) return path;
  }
  return undefined;
}

async function findRefusal(path: string): Promise<string | undefined> {
  try {
    const status = await lstat(path);
    if (status.isSymbolicLink()) return 'symlinks not allowed for security';
    return status.isDirectory() ? undefined : 'not a directory';
  } catch {
    return 'path does not exist or cannot be accessed';
  }
}

/**
 * Resolves even when the folder is refused or the file cannot be written; the log alone tells.
 */
export function addRecentDirectory(path: string): Promise<void> {
  return queue.add(async () => {
    const refusal = await findRefusal(path);
    if (refusal) {
      console.error(`Cannot add recent directory: ${refusal}`);
      return;
    }
    try {
      // Calls `loadAndClean` directly: waiting here for `loadRecentDirectories` would queue a job
      // behind the one that waits for it.
      await store(withRecentDirectory(await loadAndClean(), path));
    } catch (error) {
      console.error('Error saving recent directory:', error);
    }
  });
}
