import { execFileSync } from 'node:child_process';
import { linkSync, mkdtempSync, renameSync, symlinkSync, mkdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openPlainFile } from '../../agent-server/config/plainFile.ts';
import { findDirectoryIdentity, isSameDirectory } from './fileIdentity.ts';

const folder = mkdtempSync(join(tmpdir(), 'identity-'));
const at = (name: string) => join(folder, name);

test('only a plain file is opened', async () => {
  writeFileSync(at('plain'), 'text');
  writeFileSync(at('twice'), 'text');
  linkSync(at('twice'), at('other name'));
  symlinkSync(at('plain'), at('link'));
  execFileSync('mkfifo', [at('pipe')]);
  const { file } = await openPlainFile(at('plain'));
  expect(await file.readFile('utf8')).toBe('text');
  await file.close();
  const refused = ['twice', 'link', 'pipe', '.'].map(async (name) =>
    openPlainFile(at(name)).then(
      () => 'opened',
      (error: { reason: string }) => error.reason,
    ),
  );
  expect(await Promise.all(refused)).toEqual(['hard links', 'link', 'not a file', 'not a file']);
});

test('another folder of the same name is not the folder that was meant', async () => {
  mkdirSync(at('work'));
  const identity = await findDirectoryIdentity(at('work'));
  expect(await isSameDirectory(identity!)).toBe(true);
  renameSync(at('work'), at('moved'));
  expect(await isSameDirectory(identity!)).toBe(false);
  symlinkSync(at('moved'), at('work'));
  expect(await isSameDirectory(identity!)).toBe(false);
});
