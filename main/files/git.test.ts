import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { currentGitBranch, listGitBranches, listGitWorktrees, switchGitBranch } from './git.ts';

let folder = '';
const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args], { stdio: 'pipe' });

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'git-')));
  git('init', '-b', 'main');
  writeFileSync(join(folder, 'notes'), 'committed');
  git('add', '.');
  git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '-m', 'first');
  git('branch', 'other');
});

test('a name that is a file but no branch fails and leaves the changes alone', async () => {
  writeFileSync(join(folder, 'notes'), 'changed');
  expect(await switchGitBranch(folder, 'notes')).toMatchObject({ success: false });
  expect(readFileSync(join(folder, 'notes'), 'utf8')).toBe('changed');
});

test('branches and worktrees are listed and switched', async () => {
  expect(await listGitBranches(folder)).toEqual(['main', 'other']);
  expect(await switchGitBranch(folder, 'other')).toEqual({ success: true });
  expect(await currentGitBranch(folder)).toBe('other');
  git('worktree', 'add', join(folder, 'second tree'), 'main');
  expect(await listGitWorktrees(folder)).toEqual([folder, join(folder, 'second tree')]);
});

test('outside a repository there is nothing', async () => {
  const plain = mkdtempSync(join(tmpdir(), 'plain-'));
  expect([
    await listGitWorktrees(plain),
    await listGitBranches(' '),
    await currentGitBranch(plain),
    await switchGitBranch(plain, '--orphan'),
  ]).toEqual([[], [], null, { success: false }]);
});
