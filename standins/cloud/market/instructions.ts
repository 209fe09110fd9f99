/*
 * Reads the instructions of an app or skill by id.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

export const instructionsOf = (id: string): string =>
  readFileSync(join(import.meta.dirname, 'instructions', `${id}.md`), 'utf8').trim();
