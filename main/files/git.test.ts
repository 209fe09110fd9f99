import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { currentGitBranch, listGitBranches, listGitWorktrees, switchGitBranch } from './git.ts';

let folder = '';
const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args], { stdio: 'pipe' });

afterEach(() => void vi.unstubAllEnvs());

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'git-')));
  git('init', '-b', 'main');
  writeFileSync(join(folder, 'notes'), 'committed');
  git('add', '.');
  git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '--no-gpg-sign', '-m', 'first');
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
  git('branch', 'third');
  symlinkSync('second tree', join(folder, 'linked'));
  expect(await switchGitBranch(join(folder, 'linked'), 'third')).toEqual({ success: true });
});

describe('a branch of a strange folder', () => {
  const ran = () => existsSync(join(folder, '.git', 'ran'));
  const program = 'touch "$(git rev-parse --git-dir)/ran"; cat';

  /** Makes a partial copy, of which the rest is fetched when it is needed. */
  function loseFile(url: string): void {
    const id = String(git('rev-parse', 'other:fresh')).trim();
    rmSync(join(folder, '.git/objects', id.slice(0, 2), id.slice(2)));
    const settings = { 'remote.origin.url': url, 'remote.origin.promisor': 'true' };
    for (const [key, value] of Object.entries(settings)) git('config', key, value);
    git('config', 'core.repositoryFormatVersion', '1');
    git('config', 'extensions.partialClone', 'origin');
  }

  beforeEach(() => {
    git('checkout', 'other');
    writeFileSync(join(folder, '.gitattributes'), 'notes filter=x\nfresh filter=x');
    writeFileSync(join(folder, 'notes'), 'other');
    writeFileSync(join(folder, 'fresh'), 'fresh');
    git('add', '.');
    git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '--no-gpg-sign', '-m', 'second');
    git('checkout', 'main');
  });

  test.each<[string, () => void]>([
    [
      'a hook',
      () =>
        writeFileSync(join(folder, '.git/hooks/post-checkout'), `#!/bin/sh\n${program}`, {
          mode: 0o755,
        }),
    ],
    ['a filter', () => git('config', 'filter.x.smudge', program)],
    ['a lasting filter', () => git('config', 'filter.x.process', program)],
    [
      'a way to fetch',
      () => (loseFile(folder), git('config', 'remote.origin.uploadpack', program)),
    ],
    [
      'a connection',
      () => (loseFile('ssh://a.invalid/b'), git('config', 'core.sshCommand', program)),
    ],
    [
      'an address',
      () => (
        loseFile(`ext::touch ${folder}/.git/ran`),
        git('config', 'protocol.ext.allow', 'always')
      ),
    ],
  ])('runs no program that is named as %s', async (_kind, prepare) => {
    prepare();
    await switchGitBranch(folder, 'other');
    expect(ran()).toBe(false);
  });

  test.each([
    ['a filter of its own', { 'filter.x.smudge': program, 'filter.x.required': 'true' }],
    ['a program for large files', { 'lfs.customtransfer.x.path': program }],
  ])('stays where it is when it needs %s', async (_kind, settings) => {
    for (const [key, value] of Object.entries(settings)) git('config', key, value);
    const error = expect.stringContaining(Object.keys(settings)[0]!);
    expect(await switchGitBranch(folder, 'other')).toEqual({ success: false, error });
    expect(String(git('status', '--porcelain'))).toBe('');
  });

  test.each([
    ['index', 'new', symlinkSync],
    ['logs/HEAD', 'todo', symlinkSync],
    ['logs/HEAD', 'todo', linkSync],
    ['logs/refs/stash', 'todo', symlinkSync],
    ['logs/refs/heads', '', symlinkSync],
    ['sequencer', '', symlinkSync],
  ])('stays where it is when its %s is a link to "%s" elsewhere', async (name, target, link) => {
    const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'));
    writeFileSync(join(elsewhere, 'todo'), 'mine');
    git('branch', 'alike');
    writeFileSync(join(folder, 'notes'), 'changed');
    // Git clears away what is unfinished, and the log of a branch that is gone.
    writeFileSync(join(folder, '.git/MERGE_AUTOSTASH'), git('stash', 'create'));
    rmSync(join(folder, 'notes'));
    writeFileSync(join(folder, '.git/CHERRY_PICK_HEAD'), git('rev-parse', 'main'));
    writeFileSync(join(folder, '.git/HEAD'), 'ref: refs/heads/todo');
    rmSync(join(folder, '.git', name), { recursive: true, force: true });
    link(join(elsewhere, target), join(folder, '.git', name));
    mkdirSync(join(folder, 'some/where'), { recursive: true });
    symlinkSync('some/where', join(folder, 'linked'));
    const result = await switchGitBranch(join(folder, 'linked'), 'alike');
    expect(readdirSync(elsewhere)).toEqual(['todo']);
    expect(readFileSync(join(elsewhere, 'todo'), 'utf8')).toBe('mine');
    expect(result).toEqual({ success: false, error: expect.stringContaining('终端') });
  });

  test('connects to nobody for files that a partial copy lacks, and removes none', async () => {
    const asked: unknown[] = [];
    const server = createServer(({ url }, response) => {
      asked.push(url);
      response.end();
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const complete = String(git('rev-parse', 'main')).trim();
    loseFile(`http://127.0.0.1:${(server.address() as AddressInfo).port}/a`);
    const results = [await switchGitBranch(folder, 'other')];
    const left = String(git('status', '--porcelain'));
    git('update-ref', 'refs/remotes/origin/complete', complete);
    git('config', 'remote.origin.fetch', '+refs/heads/*:refs/remotes/origin/*');
    results.push(await switchGitBranch(folder, 'complete'));
    server.close();
    const error = expect.stringContaining('终端');
    expect({ asked, left, results }).toEqual({
      asked: [],
      left: '',
      results: [{ success: false, error }, { success: true }],
    });
  });

  test('goes nowhere else, and passes the filters of the user', async () => {
    const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'));
    git('config', 'core.worktree', elsewhere);
    git('config', 'filter.x.smudge', 'false');
    vi.stubEnv('GIT_CONFIG_GLOBAL', join(elsewhere, 'settings'));
    writeFileSync(join(elsewhere, 'settings'), '[filter "x"]\n\tsmudge = tr a-z A-Z');
    expect(await switchGitBranch(folder, 'other')).toEqual({ success: true });
    expect(readdirSync(elsewhere)).toEqual(['settings']);
    expect(readFileSync(join(folder, 'fresh'), 'utf8')).toBe('FRESH');
  });
});

const inFolders = ['--cone', 'app/ui'];
const byPattern = ['--no-cone', '/app/ui/'];
const byHand = ['--cone', 'app/ui'];

test.each([
  ['is switched with all that is chosen', inFolders, ['notes', 'app/.gitattributes', 'app/ui/a']],
  ['stays without a file above the chosen folder', inFolders, ['app/.gitattributes', 'app/ui/a']],
  ['is switched with all that is chosen', byPattern, ['app/.gitattributes', 'app/ui/a']],
  ['stays without the attributes above a chosen file', byPattern, ['app/ui/a']],
  ['stays without the attributes above a file chosen by hand', byHand, ['notes', 'app/ui/a']],
])('a partial copy %s (%j)', async (outcome, chosen, present) => {
  git('config', 'uploadpack.allowFilter', 'true');
  git('config', 'uploadpack.allowAnySHA1InWant', 'true');
  for (const branch of ['main', 'other']) {
    git('checkout', branch);
    for (const name of ['notes', 'app/.gitattributes', 'app/ui/a', 'docs/b']) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), `# ${branch} ${name}`);
    }
    git('add', '.');
    git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '--no-gpg-sign', '-m', 'files');
  }
  const source = `file://${folder}`;
  folder = mkdtempSync(join(tmpdir(), 'sparse-'));
  git('clone', '--filter=blob:none', '--no-checkout', source, '.');
  git('sparse-checkout', 'set', ...chosen);
  if (chosen === byHand) {
    writeFileSync(join(folder, '.git/info/sparse-checkout'), '/*\n!/*/\n/app/ui/*\n');
  }
  git('checkout', 'main');
  for (const name of present) git('cat-file', '-p', `origin/other:${name}`);

  const isSwitched = outcome.startsWith('is switched');
  expect(await switchGitBranch(folder, 'other')).toMatchObject({ success: isSwitched });
  const branch = isSwitched ? 'other' : 'main';
  expect(readFileSync(join(folder, 'app/ui/a'), 'utf8')).toBe(`# ${branch} app/ui/a`);
  expect(String(git('status', '--porcelain'))).toBe('');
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
