import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { changeFile, readTextFile } from '../config/changeFile.ts';
import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject } from '../contracts.ts';
import type { Provider } from './providers.ts';

/** Providers change, and a local server may be started anew with a larger context. */
const VALID_MS = 24 * 60 * 60 * 1000;

/** What the refusals of one model of one provider have taught. */
export interface Lessons {
  readonly known: JsonObject;
  /** Never fails: what cannot be stored is learnt again. */
  keep(learnt: object): Promise<void>;
}

/** Models that run here say beforehand what they take. */
export const NO_LESSONS: Lessons = { known: {}, keep: async () => {} };

/** Shared by all agent servers. They hold while the provider's settings stay as they are. */
export async function loadLessons(
  root: string,
  provider: Provider,
  model: string,
): Promise<Lessons> {
  const path = join(root, 'state', 'models', `${provider.id}.lessons.json`);
  const plain = provider.settings.filter(({ secret }) => !secret);
  const basis = [model, provider.custom, plain.map(({ name }) => provider.values[name])];
  const key = createHash('sha256').update(JSON.stringify(basis)).digest('hex').slice(0, 16);
  const known = validEntries(await readTextFile(path).catch(() => undefined))[key] ?? {};
  return {
    known,
    async keep(learnt) {
      Object.assign(known, learnt);
      await changeFile(path, 0o600, (text) => {
        const entries = validEntries(text);
        const entry = { model, learntAt: Date.now(), ...entries[key], ...learnt };
        return JSON.stringify({ ...entries, [key]: entry });
      }).catch(() => undefined);
    },
  };
}

function validEntries(text: string | undefined): Record<string, JsonObject> {
  try {
    const entries = Object.entries<unknown>(JSON.parse(text ?? '{}'));
    return Object.fromEntries(
      entries.filter((entry): entry is [string, JsonObject] => isValid(entry[1])),
    );
  } catch {
    return {};
  }
}

function isValid(entry: unknown): boolean {
  return isObject(entry) && Math.abs(Date.now() - Number(entry['learntAt'])) < VALID_MS;
}
