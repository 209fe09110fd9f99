import { closeSync, openSync, readFileSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Database } from './database.ts';
import { VISIBLE } from './messages.ts';
import { type Damage, openDatabase } from './openDatabase.ts';
import { SessionStore } from './sessionStore.ts';
import { openTestStore } from './testSessions.ts';

const { root } = openTestStore();
const CHATS = 20;
const MESSAGES = 30;
const LONG = 7;
const settings = {
  workingDir: '/project',
  type: 'user',
  mode: 'approve',
  provider: 'demo',
  model: 'one',
} as const;

function fill(store: SessionStore): void {
  for (let chat = 0; chat < CHATS; chat += 1) {
    const { id } = store.create({ ...settings, name: `${chat}` });
    for (let index = 0; index < MESSAGES; index += 1) {
      const text = '说明'.repeat(index === LONG ? 5_000 : 50);
      store.saveMessage(id, {
        id: `m${index}`,
        role: 'user',
        created: index,
        parts: [{ type: 'text', text }],
        metadata: VISIBLE,
      });
    }
  }
}

const countAll = (store: SessionStore) => {
  const { sessions } = store.list({ types: ['user'], limit: 100, text: '' });
  const messages = sessions.reduce((sum, { id }) => sum + store.messages(id).length, 0);
  return { chats: sessions.length, messages };
};

test.each([
  ['of an index', 'sessions_by_activity', 'leaf', 0],
  ['of the chats', 'sessions', 'leaf', 0],
  ['of the messages', 'messages', 'leaf', 20],
  ['of one long message', 'messages', 'overflow', 1],
])('a damaged page %s costs only what stood on it', async (_, table, kind, mostLost) => {
  const path = join(root, `${table}-${kind}.db`);
  const other = new Database(path);
  fill(new SessionStore(other));
  other.run('PRAGMA wal_checkpoint(TRUNCATE)');
  const page = other.get(
    'SELECT pageno FROM dbstat WHERE name = ? AND pagetype = ? LIMIT 1',
    table,
    kind,
  );
  other.close();
  const file = openSync(path, 'r+');
  writeSync(file, Buffer.alloc(4_096, 0xa7), 0, 4_096, (Number(page?.['pageno']) - 1) * 4_096);
  closeSync(file);

  const told: Damage[] = [];
  const tell = (_database: Database, damage: Damage) => void told.push(damage);
  const opened = await Promise.all([openDatabase(path, tell), openDatabase(path, tell)]);
  const [one, two] = opened.map((database) => new SessionStore(database));
  // Where the page was not met at once, the first that needs it has it repaired.
  await expect.poll(() => countAll(one!)).toMatchObject({ chats: expect.any(Number) });
  await expect.poll(() => told).toHaveLength(1);
  const { messages } = countAll(two!);
  expect(messages).toBeGreaterThanOrEqual(CHATS * MESSAGES - mostLost);
  const { id } = two!.create({ ...settings, name: 'new' });
  expect(one!.get(id)?.name).toBe('new');
  expect(readFileSync(told[0]!.kept).includes(Buffer.alloc(4_096, 0xa7))).toBe(true);
  for (const database of opened) database.close();
});

test('a file that is no database is kept, and only once replaced by an empty one', async () => {
  const path = join(root, 'damaged.db');
  writeFileSync(path, 'rubbish'.repeat(1_000));
  const told: Damage[] = [];
  const open = () => openDatabase(path, (_database, damage) => void told.push(damage));
  for (const replaced of await Promise.all([open(), open()])) {
    expect(countAll(new SessionStore(replaced))).toEqual({ chats: 0, messages: 0 });
    replaced.close();
  }
  expect(told.map(({ kept }) => readFileSync(kept, 'utf8').slice(0, 7))).toEqual(['rubbish']);
});
