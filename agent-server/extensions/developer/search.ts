import { createReadStream, type Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, isAbsolute, join, relative, sep } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { z } from 'zod';
import { isOpenTo } from '../chatFolder.ts';
import { ownTool, success, text, type OwnTool } from '../ownTools.ts';
import { IgnoreRules } from './ignoredFiles.ts';
import { inspectPath, isInside, privatePlaces, realPath, resolvePath } from './places.ts';
import { readBytes } from './readBytes.ts';
import { decodeText } from './textEncoding.ts';
import { TextSearch } from './textSearch.ts';

const TREE_LIMIT = 500;
const SEARCH_LIMIT_MS = 20_000;
const SEARCHED_FILE_BYTES = 2_000_000;
/** The start of a larger file tells whether it is text. */
const SAMPLE_BYTES = 4_000;
const DOCUMENT = /\.(?:docx?|xlsx?|pptx?|pdf|wps|et|dps)$/i;
const NAMED_UNREAD = 5;
/** To wait for each file by itself would take most of the time. */
const READ_AT_ONCE = 32;

/** Folders with more files than anybody wants to see. */
const skipped = new Set(['.git', '.hg', '.svn', '.venv', '__pycache__', 'node_modules']);

export const searchTools: readonly OwnTool[] = [
  ownTool({
    name: 'tree',
    description: 'List the files and folders below a folder.',
    input: z.object({ path: z.string().optional().describe('The working folder when left out') }),
    readOnly: true,
    inspect: ({ path }, workingDir) => inspectPath(path || '.', workingDir),
    async run({ path }, { workingDir, signal }) {
      const folder = resolvePath(path || '.', workingDir);
      const place = await realPath(folder);
      const tree = await listTree(place, await leftOutOf(place, workingDir), signal);
      return success(text([folder, ...tree].join('\n')));
    },
  }),
  ownTool({
    name: 'search_files',
    description:
      'Find a text or a regular expression in the names and in the content of files, ignoring ' +
      'case, or file names by a pattern such as *.ts. What .gitignore leaves out, and the ' +
      'settings in the home folder (~/.*), are searched only when `path` names them.',
    input: z.object({
      pattern: z.string().min(1),
      path: z
        .string()
        .optional()
        .describe('Folder or file to search; the working folder when left out'),
    }),
    readOnly: true,
    inspect: ({ path }, workingDir, sessionId) =>
      inspectPath(path || '.', workingDir, { isOpen: async (real) => isOpenTo(sessionId, real) }),
    async run({ pattern, path }, { workingDir, signal }) {
      if (pattern.includes('\n'))
        throw new Error('Lines are searched one by one: take a text within one.');
      const named = resolvePath(path || '.', workingDir);
      const place = await realPath(named);
      const shown = fromWorkingDir(named, workingDir);
      const matches = (await stat(place)).isFile()
        ? await searchFile(place, shown, new TextSearch(pattern))
        : await searchFolder(
            place,
            new TextSearch(pattern, shown.replace(/[^/]$/, '$&/')),
            await leftOutOf(place, workingDir),
            signal,
          );
      return success(text(matches.join('\n') || 'Nothing found.'));
    },
  }),
];

/** Spells a path so that the next call finds it. */
const fromWorkingDir = (path: string, workingDir: string): string =>
  (isInside(workingDir, path) ? relative(workingDir, path) : path).replaceAll(sep, '/');

/** Where keys and settings lie is looked into only when the call names it, and the user has seen that. */
async function leftOutOf(folder: string, workingDir: string): Promise<(path: string) => boolean> {
  const isPrivate = await privatePlaces(workingDir);
  return isPrivate(folder) ? () => false : isPrivate;
}

interface Entry {
  name: string;
  path: string;
  children: Entry[] | undefined;
  /** The rules of the folder that the entry lies in. */
  rules: IgnoreRules | undefined;
}

/** Reads level by level, so that a large folder does not hide its neighbours. */
async function listTree(
  folder: string,
  isLeftOut: (path: string) => boolean,
  signal: AbortSignal,
): Promise<string[]> {
  const top: Entry = { name: '', path: folder, children: [], rules: await rulesAbove(folder) };
  let count = 0;
  let level = [top];
  while (level.length > 0 && count < TREE_LIMIT) {
    const next: Entry[] = [];
    for (const entry of level) {
      signal.throwIfAborted();
      if (count >= TREE_LIMIT) break;
      const { found, rules } = await readFolder(entry.path, entry.rules, entry === top);
      const children = found.map((item) => ({
        name: item.isDirectory() ? `${item.name}/` : item.name,
        path: join(entry.path, item.name),
        children: undefined,
        rules,
      }));
      // The settings of programs would leave no place for the user's own files in the home folder.
      const kinds = Object.groupBy(children, ({ path }) => (isLeftOut(path) ? 'settings' : 'own'));
      const { own = [], settings = [] } = kinds;
      entry.children = [...own, ...settings];
      count += found.length;
      const isRead = ({ name, path }: Entry) =>
        name.endsWith('/') && !skipped.has(name.slice(0, -1)) && !rules?.leavesOut(path, true);
      next.push(...own.filter(isRead));
    }
    level = next;
  }
  return drawTree(top.children ?? [], '  ');
}

function drawTree(entries: readonly Entry[], indent: string): string[] {
  const lines = entries.slice(0, TREE_LIMIT).flatMap(({ name, children }) => {
    const unread = name.endsWith('/') && children === undefined;
    return [`${indent}${name}${unread ? ' …' : ''}`, ...drawTree(children ?? [], `${indent}  `)];
  });
  const more = entries.length - TREE_LIMIT;
  return more > 0 ? [...lines, `${indent}… ${more} more`] : lines;
}

async function searchFile(file: string, shown: string, search: TextSearch): Promise<string[]> {
  const content = decodeText(await readBytes(file))?.text;
  if (content === undefined) throw new Error(`${file} is not text.`);
  // The call has just named a file elsewhere, and each line would repeat the long path.
  search.addContent(isAbsolute(shown) ? basename(shown) : shown, content);
  return search.result(true);
}

async function searchFolder(
  folder: string,
  search: TextSearch,
  isLeftOut: (path: string) => boolean,
  signal: AbortSignal,
): Promise<string[]> {
  const deadline = performance.now() + SEARCH_LIMIT_MS;
  let hasIgnored = false;
  const onIgnored = () => (hasIgnored = true);
  const unread: string[] = [];
  // To read all files takes long, so names come first.
  for (const isReading of search.isForNames ? [false, true] : [true]) {
    for await (const paths of inGroups(filesBelow(folder, isLeftOut, onIgnored), READ_AT_ONCE)) {
      signal.throwIfAborted();
      const contents = isReading ? await Promise.all(paths.map(readText)) : [];
      for (const [index, path] of paths.entries()) {
        const shown = relative(folder, path).replaceAll(sep, '/');
        search.addName(shown);
        const content = contents[index];
        if (content === null) unread.push(search.above + shown);
        if (isReading) search.addFile(shown, content ?? undefined);
        if (search.isFull) return search.result(false);
      }
      if (performance.now() > deadline) return search.result(false);
    }
    if (search.hasFound) break;
  }
  const matches = search.result(true);
  if (matches.length === 0)
    matches.push(`Nothing found${hasIgnored ? ' outside of what .gitignore leaves out' : ''}.`);
  return unread.length > 0 ? [...matches, describeUnread(unread)] : matches;
}

function describeUnread(paths: readonly string[]): string {
  const more = paths.length > NAMED_UNREAD ? ` and ${paths.length - NAMED_UNREAD} more` : '';
  const named = paths.slice(0, NAMED_UNREAD).join(', ');
  return `[Not searched, as documents or too large: ${named}${more}]`;
}

async function* inGroups<T>(items: AsyncIterable<T>, size: number): AsyncGenerator<T[]> {
  let group: T[] = [];
  for await (const item of items) {
    if (group.push(item) < size) continue;
    yield group;
    group = [];
  }
  if (group.length > 0) yield group;
}

async function* filesBelow(
  top: string,
  isLeftOut: (path: string) => boolean,
  onIgnored: () => void,
): AsyncGenerator<string> {
  const folders = [{ folder: top, above: await rulesAbove(top) }];
  for (let next = folders.shift(); next !== undefined; next = folders.shift()) {
    const { folder, above } = next;
    const { found, rules } = await readFolder(folder, above, folder === top);
    for (const entry of found) {
      const path = join(folder, entry.name);
      if (isLeftOut(path)) continue;
      if (rules?.leavesOut(path, entry.isDirectory())) onIgnored();
      else if (entry.isFile()) yield path;
      else if (entry.isDirectory() && !skipped.has(entry.name))
        folders.push({ folder: path, above: rules });
    }
  }
}

/** What the project around a folder leaves out of version control. */
const rulesAbove = (folder: string) =>
  IgnoreRules.above(folder, (place) =>
    stat(join(place, '.git')).then(
      () => true,
      () => false,
    ),
  );

/** Folders first, by name. One that may not be read counts as empty, except the one asked for. */
async function readFolder(folder: string, above: IgnoreRules | undefined, asked: boolean) {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (asked) throw error;
    return [];
  });
  const rank = (entry: Dirent) => (entry.isDirectory() ? 0 : 1);
  const found = entries.sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
  const hasRules = found.some(({ name }) => name === '.gitignore');
  return { found, rules: hasRules ? await IgnoreRules.in(folder, above) : above };
}

/** Null for a file that has text, but none that a search among others could see. */
async function readText(path: string): Promise<string | null | undefined> {
  const { size, blocks } = await stat(path).catch(() => ({ size: 0, blocks: 0 }));
  // Files of the system that claim to be empty may be endless, or wait for something to happen.
  if (size === 0) return undefined;
  const isWhole = size <= SEARCHED_FILE_BYTES;
  // To read a part of what lies only in the cloud may fetch all of it.
  if (!isWhole && blocks === 0) return DOCUMENT.test(path) ? null : undefined;
  const reading = isWhole ? readFile(path) : buffer(createReadStream(path, { end: SAMPLE_BYTES }));
  const bytes = await reading.catch(() => Buffer.of(0));
  const text = decodeText(bytes, { isStart: !isWhole })?.text;
  if (isWhole && text !== undefined) return text;
  return text !== undefined || DOCUMENT.test(path) ? null : undefined;
}
