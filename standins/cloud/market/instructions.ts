import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** What a model is told for a skill or an app. */
export const instructionsOf = (id: string): string =>
  readFileSync(join(import.meta.dirname, 'instructions', `${id}.md`), 'utf8').trim();
