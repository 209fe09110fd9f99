import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readFile, readdir, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { isMissing, lock } from '../../config/changeFile.ts';

const FILE_LIMIT_BYTES = 100_000;
/** Leaves the user room for changes: a file beyond the limit is no longer listed. */
const CATEGORY_LIMIT_BYTES = 90_000;

const reservedNames = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])$/i;

export interface Memory {
  category: string;
  content: string;
}

/** The user's own memories, where the desktop program edits them too. */
export function personalMemoryFolder(): string {
  const home = homedir();
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  switch (process.platform) {
    case 'win32': {
      const data = APPDATA || join(home, 'AppData', 'Roaming');
      return join(data, 'Kestrow', 'nimbrel', 'config', 'memory');
    }
    case 'darwin':
      return join(home, 'Library', 'Application Support', 'nimbrel', 'memory');
    default:
      return join(XDG_CONFIG_HOME || join(home, '.config'), 'nimbrel', 'memory');
  }
}

/** Fails for a folder that is no project, and for links that would lead writes elsewhere. */
export async function projectMemoryFolder(project: string): Promise<string> {
  const folder = await realpath(project);
  const isHome = folder.toLowerCase() === (await realpath(homedir())).toLowerCase();
  if (isHome || dirname(folder) === folder) throw new Error('请先选择具体项目目录');
  const own = join(folder, '.nimbrel');
  const memory = join(own, 'memory');
  for (const path of [own, memory]) {
    const found = await findEntry(path);
    if (found && !found.isDirectory()) throw new Error('项目记忆目录不可用');
  }
  return memory;
}

async function findEntry(path: string) {
  return lstat(path).catch((error: unknown) => {
    if (isMissing(error)) return undefined;
    throw error;
  });
}

export async function listMemories(folder: string): Promise<Memory[]> {
  const names = await readdir(folder).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const categories = names.flatMap((name) => (name.endsWith('.txt') ? [name.slice(0, -4)] : []));
  const memories = await Promise.all(
    categories.filter(isCategory).map(async (category) => {
      const path = join(folder, `${category}.txt`);
      const found = await findEntry(path);
      if (!found?.isFile() || found.size > FILE_LIMIT_BYTES) return [];
      return [{ category, content: (await readFile(path, 'utf8')).trim() }];
    }),
  );
  return memories.flat().toSorted((a, b) => a.category.localeCompare(b.category, 'zh-CN'));
}

/** Every window has an agent that remembers. One lock serves all folders, so projects get none. */
export async function changeMemories<T>(change: () => Promise<T>): Promise<T> {
  const path = `${personalMemoryFolder()}.lock`;
  await mkdir(dirname(path), { recursive: true });
  const unlock = await lock(path);
  try {
    return await change();
  } finally {
    unlock();
  }
}

/** Answers false when the folder already has this memory, in whatever category. */
export async function addMemory(folder: string, { category, content }: Memory): Promise<boolean> {
  const line = content.replace(/\s+/g, ' ').trim();
  const known = await listMemories(folder);
  const lines = known.flatMap((memory) => memory.content.split('\n'));
  if (memoryKey(line) === '' || lines.map(memoryKey).includes(memoryKey(line))) return false;
  const before = await readCategory(folder, category);
  const after = before === '' ? line : `${before}\n${line}`;
  if (Buffer.byteLength(after) > CATEGORY_LIMIT_BYTES) {
    throw new Error('这个分类已写满，请换一个分类。');
  }
  await writeCategory(folder, category, after);
  return true;
}

/** Without a line the whole category goes. Answers false when there was nothing to remove. */
export async function removeMemory(
  folder: string,
  category: string,
  line: string | undefined,
): Promise<boolean> {
  const before = await readCategory(folder, category);
  if (line === undefined) {
    if (!(await findEntry(pathOf(folder, category)))) return false;
    await rm(pathOf(folder, category));
    return true;
  }
  const lines = before.split('\n');
  const kept = lines.filter((known) => memoryKey(known) !== memoryKey(line));
  if (kept.length === lines.length) return false;
  await writeCategory(folder, category, kept.join('\n'));
  return true;
}

async function readCategory(folder: string, category: string): Promise<string> {
  const path = pathOf(folder, category);
  const found = await findEntry(path);
  if (!found) return '';
  if (!found.isFile()) throw new Error('记忆文件无效');
  return (await readFile(path, 'utf8')).trim();
}

async function writeCategory(folder: string, category: string, content: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  const beside = join(folder, `.${randomUUID()}.tmp`);
  await writeFile(beside, content === '' ? '' : `${content}\n`);
  await rename(beside, pathOf(folder, category));
}

function pathOf(folder: string, category: string): string {
  if (!isCategory(category)) throw new Error('记忆分类或内容无效');
  return join(folder, `${category}.txt`);
}

function isCategory(name: string): boolean {
  return /^[\p{L}\p{Nd}_ -]{1,64}$/u.test(name) && !reservedNames.test(name);
}

/** Lines that differ only in spaces, punctuation or case say the same. */
function memoryKey(line: string): string {
  return line.replace(/[\s，。,.!！?？;；:：]/g, '').toLowerCase();
}
