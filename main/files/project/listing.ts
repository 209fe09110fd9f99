/*
 * Lists one folder below a root that the window may use, filtered by a search text. The root is
 * authorised and the folder resolved before reading, and both are checked again afterwards, so
 * entries are not returned if either changed meanwhile. Files appear only with a known type or
 * code extension, while folders need just a fitting name.
 */
import type { Dirent } from 'node:fs';
import { opendir } from 'node:fs/promises';
import { hasCodeLanguage } from '../../../shared/codeLanguages.ts';
import type { ProjectFileListing } from '../../../shared/files.ts';
import { contentTypeForName, isSafeFileName, MAX_NAME_LENGTH } from './names.ts';
import { authorizedRoot, folderBelow, isRealPath } from './roots.ts';

const MAX_ENTRIES = 100;

function isListed(entry: Dirent, search: string): boolean {
  const { name } = entry;
  if (!isSafeFileName(name) || !name.toLowerCase().includes(search)) return false;
  const isKnown = contentTypeForName(name) !== undefined || hasCodeLanguage(name);
  return entry.isDirectory() || (entry.isFile() && isKnown);
}

async function readEntries(folder: string, search: string) {
  const entries: ProjectFileListing['entries'] = [];
  for await (const entry of await opendir(folder)) {
    if (!isListed(entry, search)) continue;
    // Asked before adding, so exactly 100 matches give `more: false` and only the 101st sets it.
    if (entries.length === MAX_ENTRIES) return { entries, more: true };
    entries.push({ name: entry.name, directory: entry.isDirectory() });
  }
  return { entries, more: false };
}

/** Folders first; null when the window may not use `givenRoot`. */
export async function listProjectFolder(
  windowId: number,
  givenRoot: unknown,
  parts: unknown,
  search: unknown,
): Promise<ProjectFileListing | null> {
  const root = await authorizedRoot(windowId, givenRoot);
  if (root === null) return null;
  if (typeof search !== 'string' || search.length > MAX_NAME_LENGTH)
    throw new Error('无效搜索条件');
  const folder = await folderBelow(root, parts);
  const { entries, more } = await readEntries(folder, search.trim().toLowerCase());
  if ((await authorizedRoot(windowId, root)) !== root || !(await isRealPath(folder))) {
    throw new Error('目录已更改');
  }
  const names = new Intl.Collator('zh-CN', { numeric: true });
  // Sorts only what was read: beyond the limit these are the first 100 matches in the directory's
  // order, not by name. Numeric order puts 2 before 10.
  entries.sort(
    (a, b) => Number(b.directory) - Number(a.directory) || names.compare(a.name, b.name),
  );
  return { root, entries, more };
}
