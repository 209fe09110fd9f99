/*
 * Checks that task folders are made, and agent folders reached, without a link leading astray.
 * Each test works in a fresh temporary folder that is removed afterwards, and passes real
 * directories and links to the functions, so the file system itself decides the outcome.
 */
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isTaskWorkspaceDir } from '../../renderer/sessions/sidebarState.ts';
import { expectMode } from '../../tests/expectMode.ts';
import { authorizedJobFolder, createTaskWorkspace } from './taskWorkspaces.ts';

let folder: string;
beforeEach(() => {
  // The temporary folder may itself sit behind a link. The functions answer with resolved paths,
  // so the expected ones must be resolved too.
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
  // Orvane now leads back to `folder`, so the resolved root is `folder/Tasks` instead of
  // `elsewhere/Orvane/Tasks`, and the mismatch throws.
  symlinkSync(folder, join(folder, 'elsewhere', 'Orvane'));
  await expect(createTaskWorkspace(join(folder, 'elsewhere'))).rejects.toThrow('会话目录已改变');
});

test("of the agent's data a window reaches the folder of a scheduled task and nothing else", async () => {
  const real = join(folder, 'real');
  const agent = join(folder, 'agent');
  for (const path of ['data/jobs/daily', 'data/sessions', 'config']) {
    mkdirSync(join(real, path), { recursive: true });
  }
  symlinkSync(real, agent);
  symlinkSync(join(real, 'config'), join(real, 'data/jobs/link'));
  const reached = (path: string) => authorizedJobFolder(agent, path);
  const daily = join(real, 'data/jobs/daily');
  expect([await reached(join(agent, 'data/jobs/daily')), await reached(daily)]).toEqual([
    daily,
    daily,
  ]);
  // `data/jobs/link` has the right parent and is refused only because it is a link. The `ways`
  // have their dots resolved first: `data/jobs/daily/..` becomes `data/jobs`, whose parent is
  // `data`.
  const others = ['', 'config', 'data', 'data/jobs', 'data/sessions', 'data/jobs/link'];
  const ways = ['data/jobs/daily/..', 'data/jobs/daily/../../sessions', 'data/jobs/../../config'];
  for (const path of [...others, ...ways]) expect(await reached(`${agent}/${path}`)).toBeNull();
});
