import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder of sessions, settings and keys, shared by all agent servers of the user. */
export function dataRoot(): string {
  return process.env['NIMBREL_PATH_ROOT'] || join(homedir(), '.nimbrel');
}

/** Each scheduled task works in a folder of its own in there. */
export const jobsFolder = (root: string): string => join(root, 'data', 'jobs');
