/*
 * Checks what a window may do in the folder it was bound to, and which files pass as recipes. Most
 * tests start from `boundFolder`, which binds window 1 to a real directory, then change the disk
 * behind the binder's back and look at the next call. Reads report a refusal in `error`, while
 * writes answer false and `authorizedRoot` answers null.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { expectMode } from '../../tests/expectMode.ts';
import { readRecipeFile, WorkingDirectoryBinder } from './workingDirectories.ts';

async function boundFolder() {
  const parent = mkdtempSync(join(tmpdir(), 'work-'));
  const folder = join(parent, 'project');
  mkdirSync(folder);
  const binder = new WorkingDirectoryBinder();
  await binder.bindWindow(1, folder);
  return { binder, folder, parent, hints: join(folder, '.nimbrelhints') };
}

test('hints are written and read, and keep their permission bits', async () => {
  const { binder, hints } = await boundFolder();
  expect(await binder.readNimbrelhints(1)).toMatchObject({ found: false, error: null });
  expect(await binder.writeNimbrelhints(1, 'be brief')).toBe(true);
  chmodSync(hints, 0o640);
  // Empty text is still a write: the file stays and is found with no content. Writing replaces the
  // file by a rename, so 0o640 survives only because the mode is read first and passed on.
  expect(await binder.writeNimbrelhints(1, '')).toBe(true);
  expectMode(hints, 0o640);
  expect(await binder.readNimbrelhints(1)).toMatchObject({ file: '', found: true });
});

test('a link is neither read nor written', async () => {
  const { binder, folder, hints } = await boundFolder();
  writeFileSync(join(folder, 'real'), 'mine');
  symlinkSync(join(folder, 'real'), hints);
  const { error } = await binder.readNimbrelhints(1);
  expect(error).toBe('Refusing to read a symbolic link as .nimbrelhints');
  expect(await binder.writeNimbrelhints(1, 'new')).toBe(false);
  expect(readFileSync(join(folder, 'real'), 'utf8')).toBe('mine');
});

test('a folder behind a link goes by either path', async () => {
  const { binder, folder, parent } = await boundFolder();
  const link = join(parent, 'link');
  symlinkSync(parent, link);
  // Binding again replaces the first binding. It keeps both the real path and the one given, and
  // either names the folder; `link` alone is its parent and matches neither.
  await binder.bindWindow(1, join(link, 'project'));
  expect(await binder.authorizedRoot(1, `${link}/project/`)).toBe(folder);
  expect(await binder.authorizedRoot(1, folder)).toBe(folder);
  expect(await binder.authorizedRoot(1, link)).toBeNull();
});

test('another folder of the same name is refused', async () => {
  const { binder, folder, parent } = await boundFolder();
  expect(await binder.authorizedRoot(1, `${folder}/`)).toBe(folder);
  // Moved instead of deleted, the old folder still exists, so the new one cannot be given the same
  // identity on disk.
  renameSync(folder, join(parent, 'old'));
  mkdirSync(folder);
  const { error } = await binder.readNimbrelhints(1);
  expect(error).toBe('The working directory changed after it was authorized');
  expect(await binder.writeNimbrelhints(1, 'new')).toBe(false);
  expect(await binder.authorizedRoot(1)).toBeNull();
});

test('recipes are YAML files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'recipe-'));
  writeFileSync(join(folder, 'plan.YML'), 'title: x');
  mkdirSync(join(folder, 'x.yaml'));
  const read = async (name: string) => {
    const { file, error, found } = await readRecipeFile(join(folder, name));
    return [file, error, found];
  };
  // `plan.json` does not exist either, yet it gets the YAML error because the extension is checked
  // before anything is opened. A missing `.yml` is no error, just not found.
  expect([
    await read('plan.YML'),
    await read('plan.json'),
    await read('x.yaml'),
    await read('no.yml'),
  ]).toEqual([
    ['title: x', null, true],
    ['', 'The selected recipe must be a YAML file', false],
    ['', 'The selected recipe is not a regular file', false],
    ['', null, false],
  ]);
});
