import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** Where Playwright looks for the browser of a channel; on Windows below the programs' folders. */
const places: Record<string, Partial<Record<NodeJS.Platform, string>> | undefined> = {
  msedge: {
    linux: '/opt/microsoft/msedge/msedge',
    darwin: '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    win32: 'Microsoft/Edge/Application/msedge.exe',
  },
  chrome: {
    linux: '/opt/google/chrome/chrome',
    darwin: '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    win32: 'Google/Chrome/Application/chrome.exe',
  },
};

function programFolders(): string[] {
  if (process.platform !== 'win32') return [''];
  const { env } = process;
  const usual = ['Program Files', 'Program Files (x86)'].map(
    (name) => `${env['HOMEDRIVE'] ?? 'C:'}\\${name}`,
  );
  const named = ['LOCALAPPDATA', 'PROGRAMFILES', 'PROGRAMFILES(X86)'].map((name) => env[name]);
  return [...named.flatMap((folder) => folder || []), ...usual];
}

/** Other arguments than the application's own may lead to a browser anywhere: those are tried. */
export function isBrowserMissing([option, value = '', ...more]: readonly string[]): boolean {
  if (more.length > 0 || process.env['PLAYWRIGHT_MCP_EXECUTABLE_PATH']) return false;
  if (option === '--executable-path') return !existsSync(value);
  const place = option === '--browser' && places[value]?.[process.platform];
  return !!place && !programFolders().some((folder) => existsSync(join(folder, place)));
}
