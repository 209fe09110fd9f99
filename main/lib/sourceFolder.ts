import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** It lies above the folder of the built core, and as far above this file. */
export const projectFolder = join(import.meta.dirname, '..', '..');

/**
 * Something that a start from source uses: in the current folder, else in the project's own, since a
 * link starts the application in any folder.
 */
export function findInSource(...path: string[]): string {
  const here = join(process.cwd(), ...path);
  const own = join(projectFolder, ...path);
  return !existsSync(here) && existsSync(own) ? own : here;
}
