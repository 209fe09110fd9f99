import type { Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { z } from 'zod';
import { ownTool, success, text, type OwnTool } from '../ownTools.ts';
import { inspectPath, privatePlaces, realPath, resolvePath } from './places.ts';
import { decodeText } from './textEncoding.ts';

const TREE_LIMIT = 500;
const MATCH_LIMIT = 200;
const LINE_LIMIT = 300;
const SEARCH_LIMIT_MS = 20_000;
const SEARCHED_FILE_BYTES = 2_000_000;

/** Folders with more files than anybody wants to see. */
const skipped = new Set(['.git', '.hg', '.svn', '.venv', '__pycache__', 'node_modules']);

const inspect = ({ path }: { path?: string | undefined }, workingDir: string) =>
  inspectPath(path || '.', workingDir);

export const searchTools: readonly OwnTool[] = [
  ownTool({
    name: 'tree',
    description: 'List the files and folders below a folder.',
    input: z.object({ path: z.string().optional().describe('The working folder when left out') }),
    readOnly: true,
    inspect,
    async run({ path }, { workingDir, signal }) {
      const folder = resolvePath(path || '.', workingDir);
      return success(text([folder, ...(await listTree(folder, signal))].join('\n')));
    },
  }),
  ownTool({
    name: 'search_files',
    description:
      'Find a text in the names and in the content of files, ignoring case. A pattern with * or ? ' +
      'is compared with file names only. The settings in the home folder (~/.*) are searched only ' +
      'when `path` names them.',
    input: z.object({
      pattern: z.string().min(1),
      path: z.string().optional().describe('Folder to search; the working folder when left out'),
    }),
    readOnly: true,
    inspect,
    async run({ pattern, path }, { workingDir, signal }) {
      const folder = await realPath(resolvePath(path || '.', workingDir));
      const isPrivate = await privatePlaces(workingDir);
      // Where keys lie is searched only when the call names it, and the user has seen that.
      const files = filesBelow(folder, isPrivate(folder) ? () => false : isPrivate);
      return success(text(await search(folder, files, pattern, signal)));
    },
  }),
];

interface Entry {
  name: string;
  path: string;
  children: Entry[] | undefined;
}

/** Reads level by level, so that a large folder does not hide its neighbours. */
async function listTree(folder: string, signal: AbortSignal): Promise<string[]> {
  const top: Entry = { name: '', path: folder, children: [] };
  let count = 0;
  let level = [top];
  while (level.length > 0 && count < TREE_LIMIT) {
    const next: Entry[] = [];
    for (const entry of level) {
      signal.throwIfAborted();
      if (count >= TREE_LIMIT) break;
      const found = await readFolder(entry.path, entry === top);
      entry.children = found.map((item) => ({
        name: item.isDirectory() ? `${item.name}/` : item.name,
        path: join(entry.path, item.name),
        children: undefined,
      }));
      count += found.length;
      const folders = found.flatMap((item, index) =>
        item.isDirectory() && !skipped.has(item.name) ? [entry.children?.[index]] : [],
      );
      next.push(...folders.filter((item) => item !== undefined));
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

async function search(
  folder: string,
  files: AsyncIterable<string>,
  pattern: string,
  signal: AbortSignal,
): Promise<string> {
  const matches: string[] = [];
  const named = nameTest(pattern);
  const inside = /[*?]/.test(pattern) ? null : pattern.toLowerCase();
  const deadline = performance.now() + SEARCH_LIMIT_MS;
  for await (const path of files) {
    signal.throwIfAborted();
    const shown = relative(folder, path);
    if (named(shown)) matches.push(shown);
    if (inside !== null) {
      for (const line of await matchingLines(path, inside)) matches.push(`${shown}:${line}`);
    }
    if (matches.length >= MATCH_LIMIT || performance.now() > deadline) {
      return [...matches.slice(0, MATCH_LIMIT), '[Stopped here; there may be more.]'].join('\n');
    }
  }
  return matches.join('\n') || 'Nothing found.';
}

async function* filesBelow(
  folder: string,
  isLeftOut: (path: string) => boolean,
): AsyncGenerator<string> {
  const folders = [folder];
  for (let next = folders.shift(); next !== undefined; next = folders.shift()) {
    for (const entry of await readFolder(next, next === folder)) {
      const path = join(next, entry.name);
      if (isLeftOut(path)) continue;
      if (entry.isFile()) yield path;
      else if (entry.isDirectory() && !skipped.has(entry.name)) folders.push(path);
    }
  }
}

/** Folders first, by name. One that may not be read counts as empty, except the one asked for. */
async function readFolder(folder: string, asked: boolean): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (asked) throw error;
    return [];
  });
  const rank = (entry: Dirent) => (entry.isDirectory() ? 0 : 1);
  return entries.sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}

function nameTest(pattern: string): (path: string) => boolean {
  const wanted = pattern.toLowerCase();
  if (!/[*?]/.test(pattern)) return (path) => fileName(path).toLowerCase().includes(wanted);
  const whole = /[\\/]/.test(pattern);
  return (path) => matchesWildcards((whole ? path : fileName(path)).toLowerCase(), wanted);
}

function fileName(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? path;
}

/** `*` stands for any text, `?` for one character; linear, whatever the pattern. */
function matchesWildcards(value: string, pattern: string): boolean {
  let at = 0;
  let next = 0;
  let star = -1;
  let resume = 0;
  while (at < value.length) {
    if (pattern[next] === '*') {
      star = next;
      next += 1;
      resume = at;
    } else if (pattern[next] === '?' || pattern[next] === value[at]) {
      next += 1;
      at += 1;
    } else if (star >= 0) {
      next = star + 1;
      resume += 1;
      at = resume;
    } else {
      return false;
    }
  }
  return /^\**$/.test(pattern.slice(next));
}

async function matchingLines(path: string, wanted: string): Promise<string[]> {
  const { size } = await stat(path).catch(() => ({ size: 0 }));
  // Files of the system that claim to be empty may be endless, or wait for something to happen.
  if (size === 0 || size > SEARCHED_FILE_BYTES) return [];
  const content = decodeText(await readFile(path).catch(() => Buffer.alloc(0)))?.text;
  if (!content?.toLowerCase().includes(wanted)) return [];
  return content.split('\n').flatMap((line, index) => {
    const found = line.toLowerCase().indexOf(wanted);
    if (found < 0) return [];
    const start = Math.max(0, found - LINE_LIMIT / 2);
    const end = start + LINE_LIMIT;
    const shown = line.slice(start, end).trim().toWellFormed();
    return [`${index + 1}: ${start > 0 ? '…' : ''}${shown}${end < line.length ? '…' : ''}`];
  });
}
