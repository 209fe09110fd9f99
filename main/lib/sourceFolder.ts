import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** It lies above the folder of the built core, and as far above this file. */
export const projectFolder = join(import.meta.dirname, '..', '..');

/** Looks in the project's folder too, since a link starts the application in any folder. */
export function findInSource(...path: string[]): string {
  const here = join(process.cwd(), ...path);
  const own = join(projectFolder, ...path);
  return !existsSync(here) && existsSync(own) ? own : here;
}
