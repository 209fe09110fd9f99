import { lstat, mkdir, readdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { rm } from '../../config/busyFiles.ts';
import { isMissing, lock, replaceFile } from '../../config/changeFile.ts';
import { readPlainFile } from '../../config/plainFile.ts';
import { decodeText } from '../developer/textEncoding.ts';

const FILE_LIMIT_BYTES = 100_000;
/** The user may have written more by hand, and still removes a line. */
const READ_LIMIT_BYTES = 10_000_000;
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

/** The names of all text files, also of those that cannot be listed. */
async function readStems(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  return names.flatMap((name) => (name.endsWith('.txt') ? [name.slice(0, -4)] : []));
}

/** On Windows and macOS "Work" and "work" are one file, so everywhere they are one category. */
function spellingAmong(stems: readonly string[], category: string): string {
  if (stems.includes(category)) return category;
  return stems.find((stem) => stem.toLowerCase() === category.toLowerCase()) ?? category;
}

export async function listMemories(folder: string): Promise<Memory[]> {
  const categories = await readStems(folder);
  const memories = await Promise.all(
    categories.filter(isCategory).map(async (category) => {
      const path = join(folder, `${category}.txt`);
      const found = await findEntry(path);
      if (!found?.isFile() || found.size > FILE_LIMIT_BYTES) return [];
      const content = await readText(path);
      return content === undefined ? [] : [{ category, content }];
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

export const toOneLine = (text: string): string => text.replace(/[\s\u0085]+/g, ' ').trim();

type Merged = 'added' | 'known' | 'no room';

/** Adds a line for each memory that the folder does not have yet, in whatever category. */
async function merge(folder: string, memories: readonly Memory[]): Promise<Merged[]> {
  const stems = await readStems(folder);
  const listed = await listMemories(folder);
  const keys = new Set([
    '',
    ...listed.flatMap(({ content }) => content.split('\n')).map(memoryKey),
  ]);
  const texts = new Map(listed.map(({ category, content }) => [category, content]));
  const changed = new Map<string, string>();
  const outcomes = memories.map((memory): Merged => {
    const line = toOneLine(memory.content);
    if (keys.has(memoryKey(line))) return 'known';
    const category = spellingAmong([...stems, ...changed.keys()], memory.category);
    const before = changed.get(category) ?? texts.get(category);
    // A file that could not be listed must not be replaced.
    if (before === undefined && stems.includes(category)) return 'no room';
    const after = before ? `${before}\n${line}` : line;
    if (Buffer.byteLength(after) > CATEGORY_LIMIT_BYTES) return 'no room';
    changed.set(category, after);
    keys.add(memoryKey(line));
    return 'added';
  });
  for (const [category, text] of changed) await writeCategory(folder, category, text);
  return outcomes;
}

/** Answers how many were added; those for which their category has no room are passed over. */
export async function mergeMemories(folder: string, memories: readonly Memory[]): Promise<number> {
  if (memories.length === 0) return 0;
  return (await merge(folder, memories)).filter((outcome) => outcome === 'added').length;
}

/** Answers false when the folder already has this memory. */
export async function addMemory(folder: string, memory: Memory): Promise<boolean> {
  const [outcome] = await merge(folder, [memory]);
  if (outcome === 'no room') throw new Error('这个分类已写满，请换一个分类。');
  return outcome === 'added';
}

/** Replaces a category. A text that would be too long to be listed again is refused. */
export async function saveCategory(folder: string, category: string, text: string): Promise<void> {
  const content = text.trim();
  if (Buffer.byteLength(`${content}\n`) > FILE_LIMIT_BYTES) throw new Error('记忆分类或内容无效');
  await writeCategory(folder, category, content);
}

export async function deleteCategory(folder: string, category: string): Promise<void> {
  if (!isCategory(category)) throw new Error('记忆分类无效');
  const path = pathOf(folder, category);
  if (!(await lstat(path)).isFile()) throw new Error('记忆文件无效');
  await rm(path);
}

/** Without a line the whole category goes. Answers false when there was nothing to remove. */
export async function removeMemory(
  folder: string,
  category: string,
  line: string | undefined,
): Promise<boolean> {
  if (line === undefined) {
    const path = pathOf(folder, category);
    if (!(await hasFile(path))) return false;
    await rm(path);
    return true;
  }
  const lines = (await readCategory(folder, category)).split('\n');
  const kept = lines.filter((known) => memoryKey(known) !== memoryKey(line));
  if (kept.length === lines.length) return false;
  await writeCategory(folder, category, kept.join('\n'));
  return true;
}

/** Links are never followed: they could lead out of the folder. */
async function hasFile(path: string): Promise<boolean> {
  const found = await findEntry(path);
  if (found && !found.isFile()) throw new Error('记忆文件无效');
  return found !== undefined;
}

async function readCategory(folder: string, category: string): Promise<string> {
  const path = pathOf(folder, category);
  const text = (await hasFile(path)) ? await readText(path) : '';
  // Half a file must not be written back, nor what only looks like its text.
  if (text === undefined) throw new Error('记忆文件无效');
  return text;
}

/** The user's editor may have chosen another encoding. Undefined for what cannot be read whole. */
async function readText(path: string): Promise<string | undefined> {
  const bytes = await readPlainFile(path, READ_LIMIT_BYTES);
  const decoded = bytes.length === READ_LIMIT_BYTES ? null : decodeText(bytes);
  return decoded?.encoding.isDamaged ? undefined : decoded?.text.trim();
}

async function writeCategory(folder: string, category: string, content: string): Promise<void> {
  const path = pathOf(folder, category);
  if (!(await hasFile(path))) await mkdir(folder, { recursive: true });
  await replaceFile(path, 0o666, content === '' ? '' : `${content}\n`);
}

function pathOf(folder: string, category: string): string {
  if (!isCategory(category)) throw new Error('记忆分类或内容无效');
  return join(folder, `${category}.txt`);
}

export function isCategory(name: string): boolean {
  return /^[\p{L}\p{Nd}_ -]{1,64}$/u.test(name) && !reservedNames.test(name);
}

/** Lines that differ only in spaces, punctuation or case say the same. */
function memoryKey(line: string): string {
  return line.replace(/[\s，。,.!！?？;；:：]/g, '').toLowerCase();
}
