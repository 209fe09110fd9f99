import { appendFile, mkdtemp, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { rm } from '../../agent-server/config/busyFiles.ts';
import { readPlainFile } from '../../agent-server/config/plainFile.ts';
import { ProcessError, runProcess } from '../lib/childProcesses.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import {
  findWorkTree,
  isLink,
  isPartialCopy,
  isSwitchedOn,
  listPrograms,
  replacedSettings,
} from './gitSafety.ts';

const READ_TIMEOUT_MS = 3_000;
const SWITCH_TIMEOUT_MS = 30_000;
/** Git itself reads no longer list of paths. */
const MOST_LIST_BYTES = 100 * 1_048_576;

/** The folder may hold settings that would make git run programs; with these it runs none unasked. */
const safeOptions = [
  'safe.bareRepository=explicit',
  'core.fsmonitor=false',
  'core.hooksPath=/dev/null',
  'submodule.recurse=false',
].flatMap((option) => ['-c', option]);

/**
 * The folder also says from where git fetches what a partial copy lacks, and what it runs and writes
 * while it does so. It fetches nothing: older versions know only the second of these.
 */
const offline = { GIT_NO_LAZY_FETCH: '1', GIT_ALLOW_PROTOCOL: '' };

const isBlank = (text: unknown) => typeof text !== 'string' || text.trim() === '';

async function runGit(
  directory: string,
  args: readonly string[],
  timeoutMs = READ_TIMEOUT_MS,
  variables: Record<string, string> = {},
): Promise<string> {
  const { stdout } = await runProcess('git', [...safeOptions, '-C', directory, ...args], {
    timeoutMs,
    env: { ...process.env, GIT_TERMINAL_PROMPT: '0', ...offline, ...variables },
  });
  return stdout.trim();
}

async function listSettings(directory: string, variables = {}): Promise<string> {
  try {
    return await runGit(directory, listPrograms, READ_TIMEOUT_MS, variables);
  } catch (error) {
    const isNone = error instanceof ProcessError && error.exitCode === 1 && !error.stderr;
    if (isNone) return '';
    throw error;
  }
}

/** Whether a list names whole folders, each below those around it, as git itself writes it. */
function isOfFolders(list: string): boolean {
  const lines = new Set(list.trim().split('\n'));
  return [...lines].every((line) => {
    if (line === '/*' || /^!\/.*\*\/$/.test(line)) return true;
    const [, around] = /^(\/(?:.+\/)?)[^/*]+\/$/.exec(line) ?? [];
    return around !== undefined && lines.has(`!${around}*/`);
  });
}

/**
 * Leaves out what a sparse copy keeps out of its work tree. For that the list of its paths must be an
 * object, which goes to `store`: the folder's own may be a link to elsewhere.
 */
async function filterSparse(directory: string, inFolder: string, store: string): Promise<string[]> {
  const place = await runGit(directory, ['rev-parse', '--git-path', 'info/sparse-checkout']);
  const list = await readPlainFile(resolve(await realpath(directory), place), MOST_LIST_BYTES);
  const file = join(store, 'list');
  await writeFile(file, list);
  if (isSwitchedOn(inFolder, 'core.sparsecheckoutcone')) {
    // Git takes more than a list names that was changed by hand.
    if (!isOfFolders(String(list))) return [];
  } else {
    // Git reads the attributes of each folder above a file, which only a list of whole folders holds.
    await appendFile(file, '\n.gitattributes');
  }
  const args = ['hash-object', '-w', '--no-filters', file];
  const id = await runGit(directory, args, READ_TIMEOUT_MS, { GIT_OBJECT_DIRECTORY: store });
  return [`--filter=sparse:oid=${id}`];
}

/** Git would first remove files of the work tree and then miss those of the branch. */
async function assertComplete(directory: string, inFolder: string, branch: string): Promise<void> {
  const names = [`refs/heads/${branch}`, `refs/remotes/*/${branch}`];
  const [found] = await listLines(directory, ['for-each-ref', '--format=%(refname)', ...names]);
  const args = ['rev-list', '--quiet', '--objects', '--no-walk', found || branch];
  const store = await mkdtemp(join(tmpdir(), 'orvane-git-'));
  try {
    if (isSwitchedOn(inFolder, 'core.sparsecheckout')) {
      args.push(...(await filterSparse(directory, inFolder, store)));
    }
    const variables = { GIT_ALTERNATE_OBJECT_DIRECTORIES: store };
    await runGit(directory, [...args, '--'], SWITCH_TIMEOUT_MS, variables);
  } catch (cause) {
    throw new Error(
      '此分支有文件尚未下载，切换时 git 会连接仓库指定的地址。确认可信后，请在终端中切换分支。',
      { cause },
    );
  } finally {
    await rm(store, { recursive: true, force: true });
  }
}

/** Git follows links in its folder, also when it writes a log or empties a folder of its own. */
async function assertNoLinks(directory: string, branch: string): Promise<void> {
  const branches = [await currentGitBranch(directory), branch].map((name) => `refs/heads/${name}`);
  const logs = [...branches, 'refs/stash', 'HEAD'].map((name) => `logs/${name}`);
  const names = [...logs, 'sequencer', 'index'];
  const args = names.flatMap((name) => ['--git-path', name]);
  const places = (await runGit(directory, ['rev-parse', ...args])).split('\n');
  const from = await realpath(directory);
  // Looks at each file and at the folders that its name tells.
  const paths = names.flatMap((name, index) =>
    name.split('/').map((_, level) => resolve(from, places[index] ?? '', '../'.repeat(level))),
  );
  const links = await Promise.all(paths.map(isLink));
  // With a line break in a path nobody knows which place is which.
  if (places.length === names.length && !links.includes(true)) return;
  throw new Error(
    '仓库的记录链接到了别处，切换时 git 会改动那里的文件。确认可信后，请在终端中切换分支。',
  );
}

async function checkOut(directory: string, branch: string): Promise<void> {
  const [inFolder, elsewhere] = await Promise.all([
    listSettings(directory),
    listSettings(directory, { GIT_DIR: '/dev/null' }),
    assertNoLinks(directory, branch),
  ]);
  if (isPartialCopy(inFolder)) await assertComplete(directory, inFolder, branch);
  const place = await findWorkTree(directory);
  // Without the dashes a file of that name would be reset to its committed state instead.
  const args = [...replacedSettings(inFolder, elsewhere), 'checkout', branch, '--'];
  await runGit(directory, args, SWITCH_TIMEOUT_MS, place ? { GIT_WORK_TREE: place } : {});
}

async function listLines(directory: string, args: readonly string[]): Promise<string[]> {
  if (isBlank(directory)) return [];
  try {
    return (await runGit(directory, args)).split('\n').map((line) => line.trim());
  } catch {
    return [];
  }
}

export async function listGitWorktrees(directory: string): Promise<string[]> {
  const lines = await listLines(directory, ['worktree', 'list', '--porcelain']);
  const start = 'worktree ';
  const paths = lines
    .filter((line) => line.startsWith(start))
    .map((line) => line.slice(start.length).trim());
  return [...new Set(paths)].filter(Boolean);
}

export async function listGitBranches(directory: string): Promise<string[]> {
  const format = '--format=%(refname:lstrip=2)';
  return (await listLines(directory, ['for-each-ref', 'refs/heads/', format])).filter(Boolean);
}

/** The branch, or the short commit when none is checked out; null outside a repository. */
export async function currentGitBranch(directory: string): Promise<string | null> {
  if (isBlank(directory)) return null;
  try {
    return (await runGit(directory, ['symbolic-ref', 'HEAD'])).replace(/^refs\/heads\//, '');
  } catch {
    return await runGit(directory, ['rev-parse', '--short', 'HEAD']).catch(() => null);
  }
}

export async function switchGitBranch(
  directory: string,
  branch: string,
): Promise<{ success: boolean; error?: string }> {
  if (isBlank(directory) || isBlank(branch) || branch.startsWith('-')) return { success: false };
  try {
    await checkOut(directory, branch);
    return { success: true };
  } catch (error) {
    if ((await currentGitBranch(directory)) === branch) return { success: true };
    const output = error instanceof ProcessError ? error.stderr.trim() : '';
    return { success: false, error: output || errorMessage(error) };
  }
}
