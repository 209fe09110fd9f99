import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import type { Client } from './client.ts';
import { Database, databasePath } from './database.ts';
import { Locks } from './locks.ts';
import { Sessions } from './sessions.ts';
import { SessionStore } from './sessionStore.ts';

const root = mkdtempSync(join(tmpdir(), 'sessions-'));
const database = new Database(databasePath(root));
afterAll(() => {
  database.close();
  rmSync(root, { recursive: true });
});

test('a conversation opens while an extension still starts, and its failure is told later', async () => {
  const store = new SessionStore(database);
  const start = Promise.withResolvers<never>();
  const sessions = new Sessions({
    store,
    locks: new Locks(database),
    config: {
      read: async () => undefined,
      readAll: async () => ({}),
      secret: async () => undefined,
      enabledExtensions: async () => [],
    },
    providers: {
      defaultModel: async () => ({ provider: '', model: '' }),
      choose: async () => Promise.reject(new Error('No model')),
    },
    openExtension: () => start.promise,
  });
  const { id } = store.create({
    workingDir: root,
    type: 'user',
    mode: 'approve',
    provider: '',
    model: '',
    extensions: [{ key: 'slow', record: { type: 'builtin', name: 'slow' } }],
  });
  const told: unknown[] = [];
  const client: Client = {
    closed: new AbortController().signal,
    drained: async () => {},
    notifyAtOnce: (work) => work(),
    notify: (_method, params) => void told.push(params),
    request: async () => null,
  };

  const { extensionResults } = await sessions.load(client, id);
  expect(extensionResults).toEqual([]);

  told.length = 0;
  start.reject(new Error('no such program'));
  await vi.waitFor(() => expect(told).toHaveLength(1));
  expect(told).toMatchObject([
    { update: { status: { type: 'notice', message: '扩展 slow 没有启动：no such program' } } },
  ]);
});
