import { mkdir, readlink, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { dataRoot, jobsFolder } from '../../config/dataRoot.ts';
import type { CallInspection } from '../../contracts.ts';

const LINK_LIMIT = 40;
/** What programs keep in the home folder for themselves: settings, keys and sign-ins. */
const SETTINGS_NAME = /^(?:\..+|AppData|Library)$/i;

export function resolvePath(path: string, workingDir: string): string {
  if (path === '~' || path.startsWith('~/') || path.startsWith(`~${sep}`))
    return join(homedir(), path.slice(1));
  return resolve(workingDir, path);
}

/** Follows a path through all links, also when nothing is there yet. */
export async function realPath(path: string, links = 0): Promise<string> {
  const found = await realpath(path).catch(() => undefined);
  if (found !== undefined || dirname(path) === path) return found ?? path;
  const folder = await realPath(dirname(path), links);
  const entry = join(folder, basename(path));
  const target = await readlink(entry).catch(() => undefined);
  if (target === undefined) return entry;
  if (links >= LINK_LIMIT) throw new Error(`${path} leads through too many links.`);
  // Not joined: behind a link ".." is the folder above its target.
  return realPath(isAbsolute(target) ? target : `${folder}${sep}${target}`, links + 1);
}

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way.split(sep, 1)[0] !== '..' && !isAbsolute(way);
}

/** Makes the folder of a new file. The text, often empty, is for the model to read. */
export async function makeFolderOf(file: string, workingDir: string): Promise<string> {
  const firstMade = await mkdir(dirname(file), { recursive: true });
  return firstMade !== undefined && isInside(firstMade, workingDir)
    ? `\nThe working folder ${workingDir} was gone, so a new one was made. Tell the user, who may have moved or renamed it.`
    : '';
}

/**
 * Tells the real paths where keys lie. To choose the home folder for work does not hand them over;
 * to choose a project among the settings hands over that project, and a scheduled task has its own.
 */
export async function privatePlaces(workingDir: string): Promise<(path: string) => boolean> {
  const [data, home, working] = await Promise.all([
    realPath(dataRoot()),
    realPath(homedir()),
    realPath(workingDir),
  ]);
  return (path) => {
    if (isInside(data, path))
      return !(isInside(jobsFolder(data), working) && isInside(working, path));
    const [name = ''] = relative(home, path).split(sep, 1);
    const isSetting = isInside(home, path) && SETTINGS_NAME.test(name);
    return isSetting && !(isInside(join(home, name), working) && isInside(working, path));
  };
}

interface PathRules {
  /** Off when a link at the end of the path is what is meant. */
  followsLink?: boolean;
  /** Tells real paths that need no word, wherever they are. */
  isOpen?: (real: string) => Promise<boolean>;
}

/** What a path does not say by itself. */
export async function inspectPath(
  path: string,
  workingDir: string,
  { followsLink = true, isOpen }: PathRules = {},
): Promise<CallInspection> {
  const named = resolvePath(path, workingDir);
  // Only to look at another computer's share would send it the user's Windows sign-in.
  if (named.startsWith('\\\\') && !isInside(workingDir, named)) return outside(named);
  const real = followsLink
    ? await realPath(named)
    : join(await realPath(dirname(named)), basename(named));
  const working = await realPath(workingDir);
  const isOutside = !isInside(working, real);
  const isPrivate = (await privatePlaces(workingDir))(real);
  if ((isOutside || isPrivate) && (await isOpen?.(real))) return {};
  const keys = isPrivate && { reachesKeys: true as const };
  if (isOutside) return { ...outside(real), ...keys };
  if (isPrivate) {
    return { warning: `此位置可能存有密钥或登录信息：${real}`, isSensitive: true, ...keys };
  }
  const expected = [named, join(working, relative(workingDir, named))];
  const isAsNamed = expected.some((place) => place.toLowerCase() === real.toLowerCase());
  return isAsNamed ? {} : { warning: `此路径经过链接，实际位置：${real}` };
}

/** Whether a call that reaches several places finds keys in one of them. */
export const reachesKeysIn = (
  places: readonly CallInspection[],
): Pick<CallInspection, 'reachesKeys'> =>
  places.some(({ reachesKeys }) => reachesKeys) ? { reachesKeys: true } : {};

function outside(path: string): CallInspection {
  return { warning: `实际位置在工作目录之外：${path}`, isSensitive: true, file: path };
}
