/*
 * Drives session loading with fake extensions whose start, rest and close the tests control or
 * record. The first test holds a start open past the one-second wait and then fails it. The second
 * loads 43 sessions in turn and reads from shared sets which extensions still run or stay
 * connected.
 */
import { expect, test } from 'vitest';
import { openTestStore, testClient, testSessions } from './testSessions.ts';

const opened = openTestStore();

test('a conversation opens while an extension still starts, and its failure is told later', async () => {
  const start = Promise.withResolvers<never>();
  const sessions = testSessions(opened, {
    providers: {
      has: async () => true,
      defaultModel: async () => ({ provider: '', model: '' }),
      choose: async () => Promise.reject(new Error('No model')),
    },
    openExtension: () => start.promise,
  });
  const { id } = opened.store.create({
    workingDir: opened.root,
    type: 'user',
    mode: 'approve',
    provider: '',
    model: '',
    extensions: [{ key: 'slow', record: { type: 'builtin', name: 'slow' } }],
  });
  const told: unknown[] = [];
  const client = testClient({ notify: (_method, params) => void told.push(params) });

  const { extensionResults } = await sessions.load(client, id);
  expect(extensionResults).toEqual([]);

  // Loading has already sent the replay updates, so they are cleared to leave the late notice as
  // the single entry.
  told.length = 0;
  start.reject(new Error('no such program'));
  await expect.poll(() => told).toHaveLength(1);
  expect(told).toMatchObject([
    { update: { status: { type: 'notice', message: '扩展 slow 没有启动：no such program' } } },
  ]);
});

test('looking through many sessions keeps the programs of a few and the tools of some', async () => {
  const awake = new Set<string>();
  const connected = new Set<string>();
  const busy = new Set<string>();
  const sessions = testSessions(opened, {
    providers: {
      has: async () => true,
      defaultModel: async () => ({ provider: '', model: '' }),
      choose: async () => Promise.reject(new Error('No model')),
    },
    openExtension: async (_record, { sessionId }) => {
      awake.add(sessionId);
      connected.add(sessionId);
      return {
        tools: () => [],
        call: async () => ({ content: [], failed: false }),
        rest: async () => void awake.delete(sessionId),
        isBusy: () => busy.has(sessionId),
        close: async () => void connected.delete(sessionId),
      };
    },
  });
  const ids = Array.from({ length: 43 }, () => {
    const extensions = [{ key: 'web', record: { type: 'builtin', name: 'web' } }];
    const values = { workingDir: opened.root, type: 'user', mode: 'approve' } as const;
    return opened.store.create({ ...values, provider: '', model: '', extensions }).id;
  });
  const client = testClient({ notify: () => {} });
  const [serving = '', forgotten = ''] = ids;
  // A busy extension may be put to rest but must not be closed, so this oldest session stays in
  // `connected` though not in `awake`.
  busy.add(serving);
  for (const id of ids) await sessions.load(client, id);
  await expect.poll(() => [...awake]).toEqual(ids.slice(-10));
  // Of 43 sessions the 33 before the last 10 rest, and the first 3 of those are due to be let go;
  // the busy one is spared, so 41 remain. Polling is needed because loading does not await the
  // closing.
  await expect.poll(() => [...connected]).toEqual([serving, ...ids.slice(-40)]);
  // `forgotten` is the second session, already closed, so this has to open its extension again.
  await sessions.ready(forgotten);
  expect(connected).toContain(forgotten);
});
