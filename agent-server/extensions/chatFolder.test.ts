import { mkdirSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openTestStore, testSessions } from '../sessions/testSessions.ts';
import { chatFolder, clearChatFolders, isOpenTo, outputFolder } from './chatFolder.ts';
import { OutputFile } from './developer/outputFile.ts';

const testStore = openTestStore();

test('what tools keep for a chat goes with it, and old output before', async () => {
  const { root, store } = testStore;
  for (const id of ['chat', 'gone', 'deleted/..']) {
    mkdirSync(outputFolder(id), { recursive: true });
    for (const name of ['old', 'new']) writeFileSync(join(outputFolder(id), name), '');
    utimesSync(join(outputFolder(id), 'old'), 0, 0);
    writeFileSync(join(chatFolder(id), 'known-files'), '');
  }
  await clearChatFolders(root, (id) => id !== 'gone');
  expect(readdirSync(join(root, 'state', 'chats'))).toEqual(['chat', 'deleted%2F..']);
  expect(readdirSync(chatFolder('chat'))).toEqual(['known-files', 'output']);
  expect(readdirSync(outputFolder('chat'))).toEqual(['new']);

  const providers = { choose: vi.fn(), has: vi.fn(), defaultModel: vi.fn() };
  const sessions = testSessions({ ...testStore, store }, { providers, openExtension: vi.fn() });
  await sessions.delete('deleted/..');
  expect(readdirSync(join(root, 'state', 'chats'))).toEqual(['chat']);
});

test('a link in the place of the output opens and removes no files of the user', async () => {
  const { root } = testStore;
  const photos = join(root, 'photos');
  const names = Array.from({ length: 30 }, (_, index) => `${index}.jpg`);
  mkdirSync(photos);
  for (const name of names) {
    writeFileSync(join(photos, name), '');
    utimesSync(join(photos, name), 0, 0);
  }
  mkdirSync(chatFolder('linked'), { recursive: true });
  symlinkSync(photos, outputFolder('linked'), 'junction');
  expect(isOpenTo('linked', join(photos, '1.jpg'))).toBe(false);
  expect(new OutputFile('linked', 1).path).toBeUndefined();
  await clearChatFolders(root, () => true);
  expect(readdirSync(photos)).toHaveLength(names.length);
});
