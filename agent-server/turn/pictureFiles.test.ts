import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ModelMessage } from '../contracts.ts';
import { isOpenTo } from '../extensions/chatFolder.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';

const opened = openTestStore();

test('tools find the pictures of a message as files, also in a copy of its chat', async () => {
  const { root, store } = opened;
  vi.stubEnv('NIMBREL_PATH_ROOT', root);
  const requests: ModelMessage[][] = [];
  const model = { provider: 'scripted', model: 'one' };
  async function* answer({ messages }: { messages: ModelMessage[] }) {
    requests.push(structuredClone(messages));
    yield { type: 'text' as const, text: 'Done' };
    yield { type: 'end' as const, reason: 'stop' as const };
  }
  const chosen = { ...model, contextLimit: 9_000, seesImages: true, engine: { stream: answer } };
  const providers = {
    has: async () => true,
    defaultModel: async () => model,
    choose: async () => chosen,
  };
  const sessions = testSessions(opened, { providers, openExtension: vi.fn() });
  const client = testClient({ notify: () => {} });
  const { session } = await sessions.create(client, root, 'user', []);
  const say = async (id: string, ...pictures: { data: string; _meta?: { path: string } }[]) => {
    const images = pictures.map((one) => ({ type: 'image' as const, mimeType: '', ...one }));
    await sessions.prompt(client, id, [{ type: 'text', text: 'Use them' }, ...images]);
    return requests.at(-1)!;
  };
  const placesIn = ([message]: ModelMessage[]) =>
    /"Use them.*order: (.*)\]/.exec(JSON.stringify(message!.parts[0]))![1]!.split(', ');

  const pasted = 'iVBORw0KGgoA';
  const first = await say(
    session.id,
    { data: 'iVBORw0KGgoB', _meta: { path: '/a.jpg' } },
    { data: pasted },
  );
  const [own, copy = ''] = placesIn(first);
  expect(own).toBe('/a.jpg');
  expect(readFileSync(copy).toString('base64')).toBe(pasted);
  expect(isOpenTo(session.id, copy)).toBe(true);
  // What is stored, and with it the title, knows nothing of the places.
  expect(store.messages(session.id)[0]!.parts[0]).toEqual({ type: 'text', text: 'Use them' });
  expect((await say(session.id)).slice(0, 1)).toEqual(first);

  const { id } = store.fork(store.get(session.id)!, {});
  await sessions.delete(session.id);
  const copied = placesIn(await say(id))[1]!;
  expect(readFileSync(copied)).toHaveLength(9);
  expect(isOpenTo(id, copied)).toBe(true);

  // Nothing can be written there any more, as on a full disk.
  const folder = dirname(copied);
  rmSync(folder, { recursive: true });
  writeFileSync(folder, '');
  expect(placesIn(await say(id))).toEqual(['/a.jpg', copied]);
});
