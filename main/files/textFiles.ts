import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** "~" and what follows it stand for the home folder. */
export function expandHome(path: string): string {
  if (typeof path !== 'string' || !path.startsWith('~')) return path;
  const isSeparated = path[1] === '/' || (process.platform === 'win32' && path[1] === '\\');
  return join(homedir(), path.slice(isSeparated ? 2 : 1));
}

/** Written in place, the user's file keeps its permissions, and a link still leads to it. */
export async function writeTextFile(path: string, text: string): Promise<boolean> {
  try {
    await writeFile(expandHome(path), text);
    return true;
  } catch (error) {
    console.error('Error writing to file:', error);
    return false;
  }
}

export async function ensureDirectory(path: string): Promise<boolean> {
  try {
    await mkdir(expandHome(path), { recursive: true });
    return true;
  } catch (error) {
    console.error('Error creating directory:', error);
    return false;
  }
}

export async function listFiles(path: string, suffix?: string): Promise<string[]> {
  try {
    const names = await readdir(expandHome(path));
    return suffix ? names.filter((name) => name.endsWith(suffix)) : names;
  } catch (error) {
    console.error('Error listing files:', error);
    return [];
  }
}
