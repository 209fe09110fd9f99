import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import { rmSync } from '../config/busyFiles.ts';
import type { Client, JsonObject } from '../contracts.ts';
import { Database, databasePath } from './database.ts';
import { Locks } from './locks.ts';
import { Sessions, type SessionServices } from './sessions.ts';
import { SessionStore } from './sessionStore.ts';

/** A data root with a database, gone after the tests of a file; the user's own stays as it is. */
export function openTestStore() {
  const root = mkdtempSync(join(tmpdir(), 'sessions-'));
  vi.stubEnv('NIMBREL_PATH_ROOT', root);
  const database = new Database(databasePath(root));
  afterAll(() => {
    database.close();
    rmSync(root, { recursive: true });
  });
  return { root, database, store: new SessionStore(database) };
}

/** Sessions without any setting but the given ones, among which stand secrets and prompts too. */
export function testSessions(
  { database, store }: ReturnType<typeof openTestStore>,
  services: Pick<SessionServices, 'providers' | 'openExtension'>,
  settings: JsonObject = {},
): Sessions {
  const text = (key: string) => (typeof settings[key] === 'string' ? settings[key] : undefined);
  const config = {
    read: async (key: string) => settings[key],
    readAll: async () => settings,
    secret: async (key: string) => text(key),
    enabledExtensions: async () => [],
    customPrompt: async (name: string) => text(name),
  };
  return new Sessions({ store, config, locks: new Locks(database), ...services });
}

/** A window that stays open and gives up every question, unless told otherwise. */
export function testClient(answers: Pick<Client, 'notify'> & Partial<Client>): Client {
  return {
    closed: new AbortController().signal,
    drained: async () => {},
    notifyAtOnce: (work) => work(),
    request: async () => null,
    ...answers,
  };
}
