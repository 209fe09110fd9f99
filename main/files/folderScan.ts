/** Finds what can be named in a message: files and folders below a folder, the likely ones first. */
import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { FolderScan } from '../../shared/files.ts';

/** However large a folder is, looking through it takes no longer than this allows. */
const MOST_LISTINGS = 100;
const MOST_ENTRIES = 500;
const DEEPEST_FOLDER = 5;

const words = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

const firstNames = words(
  'Desktop Documents Downloads Projects Development Code src components icons',
);
const skippedAnywhere = words('.git .svn .hg node_modules __pycache__');
/** Output, caches and the system's own; the names mean something else deep in a project. */
const skippedNearTop = words(
  'target dist build .cache .npm .yarn Library System Applications .Trash',
);
const NEAR_TOP = 2;
const shownHiddenNames = words('.github .vscode .idea .config .gitlab .circleci .azure .jenkins');
const knownExtensions = words(
  `txt md js ts jsx tsx py java cpp c h css html json xml yaml yml toml ini cfg sh bat ps1 rb go rs
   php sql r scala swift kt dart vue svelte astro scss less readme license changelog contributing
   gitignore dockerignore editorconfig prettierrc eslintrc png jpg jpeg gif svg ico webp bmp tiff tif
   ai eps sketch fig xd psd pdf doc docx xls xlsx ppt pptx`,
);
const knownPlainNames = words('readme license changelog contributing dockerfile makefile');

/** Where the folders of all users lie, for a window without a folder. */
const homesFolder = (): string =>
  ({ win32: 'C:\\Users', linux: '/home' })[process.platform as string] ?? '/Users';

function isSkipped(name: string, depth: number): boolean {
  if (skippedAnywhere.has(name)) return true;
  if (depth <= NEAR_TOP && skippedNearTop.has(name)) return true;
  return name.startsWith('.') && !shownHiddenNames.has(name);
}

function isKnownFile(name: string): boolean {
  const lower = name.toLowerCase();
  const dot = lower.lastIndexOf('.');
  return dot < 0 ? knownPlainNames.has(lower) : knownExtensions.has(lower.slice(dot + 1));
}

const { compare } = new Intl.Collator('zh-CN');
const comesBefore = ({ name }: Dirent, { name: other }: Dirent): boolean =>
  (Number(firstNames.has(other)) - Number(firstNames.has(name)) || compare(name, other)) < 0;

/** The first of a folder in order. To sort all names of a very large one would take too long. */
function firstOf(children: readonly Dirent[], count: number): Dirent[] {
  const first: Dirent[] = [];
  for (const child of children) {
    const last = first[count - 1];
    if (last && !comesBefore(child, last)) continue;
    let [start, end] = [0, first.length];
    while (start < end) {
      const middle = (start + end) >> 1;
      if (comesBefore(child, first[middle]!)) end = middle;
      else start = middle + 1;
    }
    first.splice(start, 0, child);
    if (first.length > count) first.pop();
  }
  return first;
}

async function isFolder(child: Dirent): Promise<boolean> {
  if (!child.isSymbolicLink()) return child.isDirectory();
  const target = await stat(join(child.parentPath, child.name)).catch(() => undefined);
  return target?.isDirectory() ?? false;
}

/** Names of a folder that nobody has looked at yet. */
interface Names {
  /** The folder, with a slash at its end; empty for the one that is looked through. */
  above: string;
  depth: number;
  children: Dirent[];
}

/** Without a folder it looks through those of all users. Fails only when the folder itself does. */
export async function scanFolder(folder: unknown): Promise<FolderScan> {
  const root = typeof folder === 'string' && folder.trim() ? folder : homesFolder();
  const entries: FolderScan['entries'] = [];
  const left: Names[] = [];
  let listings = 0;

  async function list(above: string, depth: number): Promise<void> {
    if (depth > DEEPEST_FOLDER || listings === MOST_LISTINGS || entries.length === MOST_ENTRIES) {
      return;
    }
    listings += 1;
    const place = join(root, above);
    const all = await readdir(place, { withFileTypes: true }).catch((error: unknown) => {
      console.error(`Error scanning directory ${place}:`, error);
      if (!above) throw error;
      return [];
    });
    const named = all.filter(
      (child) => !isSkipped(child.name, depth) && (!child.isFile() || isKnownFile(child.name)),
    );
    const children = firstOf(named, MOST_ENTRIES);
    // No folder takes more than half of what is left, so that a large one hides no others.
    const share = Math.ceil((MOST_ENTRIES - entries.length) / 2);
    if (children.length > share) left.push({ above, depth, children: children.splice(share) });
    await take({ above, depth, children });
  }

  /** A folder's own entries come before those of its folders. */
  async function take({ above, depth, children }: Names): Promise<void> {
    const folders: string[] = [];
    for (const child of children) {
      if (entries.length === MOST_ENTRIES) return;
      const { name } = child;
      const isDirectory = await isFolder(child);
      if (!isDirectory && !isKnownFile(name)) continue;
      const path = above + name;
      entries.push({ path, isDirectory });
      if (isDirectory && (depth < DEEPEST_FOLDER - 1 || firstNames.has(name))) {
        folders.push(`${path}/`);
      }
    }
    for (const path of folders) await list(path, depth + 1);
  }

  await list('', 0);
  left.sort((first, second) => first.depth - second.depth);
  for (const names of left) await take(names);
  return { root, entries };
}
