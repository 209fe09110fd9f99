/*
 * Finds the program of an installed browser without starting it. On Windows the registry is asked
 * first and the usual folders serve as a fallback; on a Mac only the system's applications folder
 * counts. A path is returned only if its file exists, and undefined means not found or a platform
 * without a search.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { BrowserId } from '../../../shared/bridge.ts';
import { runProcess } from '../../lib/childProcesses.ts';

const browserExecutables = { edge: 'msedge.exe', chrome: 'chrome.exe', qq: 'QQBrowser.exe' };

const windowsFolders = {
  edge: ['Microsoft', 'Edge', 'Application'],
  chrome: ['Google', 'Chrome', 'Application'],
  qq: ['Tencent', 'QQBrowser'],
};

export const macApplications: Partial<Record<BrowserId, string>> = {
  edge: 'Microsoft Edge',
  chrome: 'Google Chrome',
};

/**
 * Four keys result, asked in this order: both HKCU branches, then both HKLM branches, so an
 * installation for the current user wins.
 */
const appPathKeys = ['HKCU', 'HKLM'].flatMap((root) =>
  ['SOFTWARE', 'SOFTWARE\\WOW6432Node'].map(
    (software) => `${root}\\${software}\\Microsoft\\Windows\\CurrentVersion\\App Paths`,
  ),
);

/**
 * `Object.hasOwn` keeps inherited names such as `toString` from passing as browsers.
 */
export function isBrowserId(value: unknown): value is BrowserId {
  return typeof value === 'string' && Object.hasOwn(browserExecutables, value);
}

async function findBrowserInRegistry(browser: BrowserId): Promise<string | undefined> {
  for (const key of appPathKeys) {
    const query = ['query', `${key}\\${browserExecutables[browser]}`, '/ve'];
    const answer = await runProcess('reg.exe', query).catch(() => undefined);
    // From `(Default)  REG_SZ  "C:\a\msedge.exe"` this takes the part after the type, quotes
    // included; the next line strips them. A failed query leaves an empty text, which matches
    // nothing.
    const value = /REG_(?:EXPAND_)?SZ[ \t]+(.*)/.exec(answer?.stdout ?? '')?.[1];
    const path = value?.trim().replaceAll(/^"|"$/g, '');
    if (path && existsSync(path)) return path;
  }
  return undefined;
}

function installLocations(browser: BrowserId): string[] {
  const { env } = process;
  const localData = env['LOCALAPPDATA'] || join(homedir(), 'AppData', 'Local');
  const folders = [env['ProgramFiles'], env['ProgramFiles(x86)'], localData].flatMap((root) =>
    root ? [join(root, ...windowsFolders[browser])] : [],
  );
  if (browser === 'qq') folders.push(join(localData, 'QQBrowser'));
  return folders.map((folder) => join(folder, browserExecutables[browser]));
}

export async function locateBrowser(
  browser: BrowserId,
  platform = process.platform,
): Promise<string | undefined> {
  if (platform === 'win32') {
    return (await findBrowserInRegistry(browser)) ?? installLocations(browser).find(existsSync);
  }
  // QQ Browser has no name here, so `path` is meaningless for it; the test of `name` below comes
  // before the file is looked up.
  const name = macApplications[browser];
  const path = `/Applications/${name}.app/Contents/MacOS/${name}`;
  return platform === 'darwin' && name && existsSync(path) ? path : undefined;
}
