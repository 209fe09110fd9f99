/*
 * Tests how a local file is accepted: by the form of its path, by the place a link leads to, by
 * its size and by its first bytes. The file tests work on real files and links in a temporary
 * folder, which is made before all tests and removed after them. `locateLocalFile` yields the path
 * that `readLocalFile` then reads, and the second refuses a path that still leads through a link.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

vi.mock('../cloud/serviceOrigin.ts', () => ({ hasServiceDoubles: true }));

import {
  isLocalPath,
  type LocalFileRules,
  locateLocalFile,
  pictureTypeOf,
  readLocalFile,
} from './localFiles.ts';

/**
 * Each refusal is its own name, so `toThrow` shows which rule applied. Only .png is allowed, up to
 * 10 bytes.
 */
const rules: LocalFileRules = {
  limits: new Map([['.png', 10]]),
  refusals: { path: 'path', type: 'type', size: 'size', changed: 'changed' },
};

let folder: string;
beforeAll(async () => {
  // The system's temporary folder may itself lie behind a link; without `realpath`, the paths
  // expected below would not match the resolved ones.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'local-files-')));
});
afterAll(() => rm(folder, { recursive: true }));

// "C:a.png" is relative to the current folder of the drive, and a second colon names a hidden
// stream of an NTFS file. Both are refused, like network shares.
test.each([
  ['C:\\Pictures\\a b.png', true],
  ['d:/a.png', true],
  ['C:a.png', false],
  ['C:\\a.png:hidden', false],
  ['C:\\a\n.png', false],
  ['\\\\server\\share\\a.png', false],
  ['//server/share/a.png', false],
  ['a.png', false],
  ['/home/a.png', false],
  [`C:\\${'a'.repeat(1_500)}`, false],
  [undefined, false],
])('with a drive letter only: %j', (path, expected) => {
  expect(isLocalPath(path, false)).toBe(expected);
});

test.each([
  ['/home/a.png', true],
  ['//server/share/a.png', false],
  ['a.png', false],
])('with any root: %j', (path, expected) => {
  expect(isLocalPath(path, true)).toBe(expected);
});

test('a link is followed before its target is judged and read', async () => {
  await mkdir(join(folder, '.secret'));
  await writeFile(join(folder, '.secret', 'key.png'), 'key');
  await symlink(join(folder, '.secret', 'key.png'), join(folder, 'innocent.png'));
  await writeFile(join(folder, 'real.PNG'), 'picture');
  await symlink(join(folder, 'real.PNG'), join(folder, 'link'));

  // The target is a .png of 3 bytes, so its ending and size would pass; it is the folder with a
  // leading dot that rules it out.
  await expect(locateLocalFile(join(folder, 'innocent.png'), rules)).rejects.toThrow('type');
  await expect(locateLocalFile(join(folder, 'missing.png'), rules)).rejects.toThrow('type');
  // The link has no ending of its own: the target's counts, in capitals too.
  const found = await locateLocalFile(join(folder, 'link'), rules);
  expect(found).toBe(join(folder, 'real.PNG'));
  expect((await readLocalFile(found, rules)).toString()).toBe('picture');
});

test('only a file that fits is read, and only where the user has seen it', async () => {
  const path = join(folder, 'sized.png');
  await writeFile(path, '');
  await expect(readLocalFile(path, rules)).rejects.toThrow('size');
  // `truncate` also lengthens a file: 11 bytes are one too many, 10 just fit, and the empty file
  // above is refused as well.
  await truncate(path, 11);
  await expect(readLocalFile(path, rules)).rejects.toThrow('size');
  await truncate(path, 10);
  expect(await readLocalFile(path, rules)).toHaveLength(10);
  await mkdir(join(folder, 'folder.png'));
  await expect(readLocalFile(join(folder, 'folder.png'), rules)).rejects.toThrow('size');
  await symlink(folder, join(folder, 'elsewhere'));
  // The same file was read under its own path a moment ago; here a linked folder on the way makes
  // the real path differ from the given one.
  await expect(readLocalFile(join(folder, 'elsewhere', 'sized.png'), rules)).rejects.toThrow(
    'changed',
  );
});

test.each([
  ['\x89PNG\r\n\x1A\n', 'image/png'],
  ['\xFF\xD8\xFF\xE0', 'image/jpeg'],
  ['GIF89a', 'image/gif'],
  ['BM', 'image/bmp'],
  ['RIFF\x01\x02\x03\x04WEBP', 'image/webp'],
  ['RIFF\x01\x02\x03\x04WAVE', undefined],
])('the bytes %j are %s', (bytes, type) => {
  // Latin-1 turns each character into one byte, so "\x89" stays the single byte 0x89. In the RIFF
  // rows only the word after the four size bytes tells a picture from a sound.
  expect(pictureTypeOf(Buffer.from(bytes, 'latin1'))).toBe(type);
});
