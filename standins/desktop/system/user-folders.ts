/*
 * Finds the user's standard folders. An environment variable comes first, then the entry in
 * `user-dirs.dirs`, then an English name in the home folder. The file is read anew whenever the
 * variable is not set.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const xdgNames = {
  desktop: ['XDG_DESKTOP_DIR', 'Desktop'],
  documents: ['XDG_DOCUMENTS_DIR', 'Documents'],
  downloads: ['XDG_DOWNLOAD_DIR', 'Downloads'],
  music: ['XDG_MUSIC_DIR', 'Music'],
  pictures: ['XDG_PICTURES_DIR', 'Pictures'],
  videos: ['XDG_VIDEOS_DIR', 'Videos'],
} as const;

export function isUserFolder(name: string): name is keyof typeof xdgNames {
  // An own-property check keeps inherited names such as `toString` from passing as folders.
  return Object.hasOwn(xdgNames, name);
}

export function configurationFolder(): string {
  return process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config');
}

/** The folders as the desktop names them for this user, often in the user's language. */
export function userFolder(name: keyof typeof xdgNames): string {
  const [variable, fallback] = xdgNames[name];
  const given = process.env[variable] ?? readUserFolders().get(variable);
  // `$HOME` is replaced only as a whole first part: `$HOME/Musik` changes, `$HOMEWORK` does not.
  // An empty value also leads to the fallback.
  return given?.replace(/^\$HOME(?=\/|$)/, homedir()) || join(homedir(), fallback);
}

function readUserFolders(): Map<string, string> {
  try {
    const text = readFileSync(join(configurationFolder(), 'user-dirs.dirs'), 'utf8');
    const lines = text.matchAll(/^(XDG_\w+_DIR)="(.*)"$/gm);
    return new Map(Array.from(lines, ([, variable = '', folder = '']) => [variable, folder]));
  } catch {
    return new Map();
  }
}
