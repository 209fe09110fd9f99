import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { scanFolder } from './folderScan.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-scan-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Files by their path; one that ends with "/" is a folder. */
function fill(paths: readonly string[]): void {
  for (const path of paths) {
    const place = join(folder, path);
    mkdirSync(path.endsWith('/') ? place : dirname(place), { recursive: true });
    if (!path.endsWith('/')) writeFileSync(place, '');
  }
}

/** Folders end with "/" again. */
async function scan(): Promise<string[]> {
  const { entries } = await scanFolder(folder);
  return entries.map(({ path, isDirectory }) => (isDirectory ? `${path}/` : path));
}

test('names what a message can use, likely folders first, and tells folders from files', async () => {
  fill([
    '季度 报告 "终稿".md',
    '录像.mp4',
    'v1.0/',
    'Makefile',
    '.env',
    '.github/ci.yml',
    'node_modules/a.js',
    'dist/a.js',
    'src/components/icons/a/b/deep.ts',
    'lib/a/b/dist/kept.md',
    'lib/a/b/c/d/too-deep.ts',
  ]);
  symlinkSync(join(folder, 'src', 'components'), join(folder, 'linked'));
  expect(await scan()).toEqual([
    'src/',
    '.github/',
    '季度 报告 "终稿".md',
    'lib/',
    'linked/',
    'Makefile',
    'v1.0/',
    'src/components/',
    'src/components/icons/',
    'src/components/icons/a/',
    'src/components/icons/a/b/',
    '.github/ci.yml',
    'lib/a/',
    'lib/a/b/',
    'lib/a/b/c/',
    'lib/a/b/dist/',
    'lib/a/b/c/d/',
    'lib/a/b/dist/kept.md',
    'linked/icons/',
    'linked/icons/a/',
    'linked/icons/a/b/',
    'linked/icons/a/b/deep.ts',
  ]);
});

test('a folder of thousands hides nothing above it', async () => {
  fill(Array.from({ length: 1_600 }, (_, index) => `src/${index % 40}/${index}.md`));
  fill(['zebra.md']);
  const found = await scan();
  expect([found.length, found[1]]).toEqual([500, 'zebra.md']);
});

test('every file of an ordinary folder is found, however much lies beside it', async () => {
  const reports = Array.from({ length: 71 }, (_, index) => `报告${index}.docx`);
  fill([...reports, ...Array.from({ length: 600 }, (_, index) => `素材/图${index}.png`)]);
  fill(['总结/四月.md']);
  const found = await scan();
  expect(found).toEqual(expect.arrayContaining([...reports, '总结/四月.md']));
  expect(found).toHaveLength(500);
});

test('a folder that cannot be read is a failure, not an empty one', async () => {
  await expect(scanFolder(join(folder, 'gone'))).rejects.toThrow('ENOENT');
});
