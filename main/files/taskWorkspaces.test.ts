import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isTaskWorkspaceDir } from '../../renderer/sessions/sidebarState.ts';
import { expectMode } from '../../tests/expectMode.ts';
import { createTaskWorkspace } from './taskWorkspaces.ts';

let folder: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-documents-')));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('each task gets an empty folder that only its owner can open', async () => {
  const documents = join(folder, 'Documents');
  const made = [await createTaskWorkspace(documents), await createTaskWorkspace(documents)];
  expect(made.map(isTaskWorkspaceDir)).toEqual([true, true]);
  for (const path of made) expectMode(path, 0o700);
  expect(readdirSync(dirname(made[0]!))).toHaveLength(2);
});

test('the documents folder may be a link, but no folder below it', async () => {
  for (const name of ['elsewhere', 'real']) mkdirSync(join(folder, name));
  symlinkSync(join(folder, 'real'), join(folder, 'Documents'));
  const made = await createTaskWorkspace(join(folder, 'Documents'));
  expect(made).toContain(join(folder, 'real', 'Orvane'));
  symlinkSync(folder, join(folder, 'elsewhere', 'Orvane'));
  await expect(createTaskWorkspace(join(folder, 'elsewhere'))).rejects.toThrow('会话目录已改变');
});
