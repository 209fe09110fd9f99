/*
 * Runs the list of recent folders against real folders and a real file on disk: its order and
 * limit, the removal of stale entries, and the handling of a file that cannot be parsed.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { beforeEach, expect, test, vi } from 'vitest';
import { addRecentDirectory, loadRecentDirectories } from './recentDirectories.ts';

let folder = '';
const at = (name: string) => join(folder, name);
const stored = () => readFileSync(at('recent-dirs.json'), 'utf8');

// A new data folder for each test, so that no list is carried over from one to the next.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'recent-'));
  app.setPath('userData', folder);
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
});

test('the ten last folders are kept, the latest first, whatever the order of writing', async () => {
  const names = Array.from({ length: 11 }, (_, index) => at(`folder ${index}`));
  for (const name of names) mkdirSync(name);
  // All twelve calls start at once; without the queue they would read the same old list and
  // overwrite each other's entries.
  await Promise.all([...names, names[5]!].map((name) => addRecentDirectory(name)));
  // Folder 5 was added twice and moves to the front: 5, 10, 9, 8, 7, 6, 4, 3, 2, 1. Folder 0 falls
  // off the end.
  const expected = [names[5], ...names.filter((_, index) => index !== 5).reverse()].slice(0, 10);
  expect(await loadRecentDirectories()).toEqual(expected);
});

test('what is gone or a link leaves the list', async () => {
  for (const name of ['kept', 'gone']) mkdirSync(at(name));
  symlinkSync(at('kept'), at('link'));
  await addRecentDirectory(at('link'));
  expect(await loadRecentDirectories()).toEqual([]);
  const dirs = ['link', 'gone', 'kept'].map(at);
  // Written by hand, because adding the link is refused.
  writeFileSync(at('recent-dirs.json'), JSON.stringify({ dirs }));
  rmSync(at('gone'), { recursive: true });
  expect(await loadRecentDirectories()).toEqual([at('kept')]);
  expect(JSON.parse(stored())).toEqual({ dirs: [at('kept')] });
});

test('a broken file stays until a folder is added', async () => {
  writeFileSync(at('recent-dirs.json'), '{ broken');
  expect(await loadRecentDirectories()).toEqual([]);
  // Nothing was read and nothing dropped, so loading has no reason to write.
  expect(stored()).toBe('{ broken');
  mkdirSync(at('new'));
  await addRecentDirectory(at('new'));
  expect(await loadRecentDirectories()).toEqual([at('new')]);
});
