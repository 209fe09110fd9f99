import { access, constants } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import type { ExtensionRecord } from '../contracts.ts';
import { bundledCommand, findOwnOpener, lacksWhatItNeeds } from './ownExtensions.ts';

/**
 * The desktop program configures its extensions on every system, also where their programs do not
 * exist. Sessions do without those; what the user has added is tried and reported.
 */
export async function isInstalled(record: ExtensionRecord): Promise<boolean> {
  const command = bundledCommand(record);
  if (command === undefined) return true;
  if (findOwnOpener(record)) return !lacksWhatItNeeds(record);
  // The application's launchers run inside this program or not at all: no chat waits for a search.
  if (/^orvane-[a-z]+(?:\.cmd)?$/.test(command)) return false;
  const folders = /[\\/]/.test(command) ? [''] : (process.env['PATH'] ?? '').split(delimiter);
  const endings = process.platform === 'win32' ? ['', '.exe', '.cmd', '.bat'] : [''];
  const places = folders.flatMap((folder) => endings.map((end) => join(folder, command + end)));
  const found = places.map((place) => access(place, constants.X_OK));
  return Promise.any(found).then(
    () => true,
    () => false,
  );
}

export async function installedOf(records: readonly ExtensionRecord[]): Promise<ExtensionRecord[]> {
  const installed = await Promise.all(records.map(isInstalled));
  return records.filter((_, index) => installed[index]);
}
