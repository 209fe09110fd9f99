import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder of sessions, settings and keys, shared by all agent servers of the user. */
export function dataRoot(): string {
  return process.env['NIMBREL_PATH_ROOT'] || join(homedir(), '.nimbrel');
}
