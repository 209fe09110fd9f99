import { ProcessError, runProcess } from '../lib/childProcesses.ts';
import { errorMessage } from '../lib/errorTexts.ts';

const READ_TIMEOUT_MS = 3_000;
const SWITCH_TIMEOUT_MS = 30_000;

/** The folder may hold settings that would make git run programs; these two cannot. */
const safeOptions = ['-c', 'safe.bareRepository=explicit', '-c', 'core.fsmonitor=false'];

const isBlank = (text: unknown) => typeof text !== 'string' || text.trim() === '';

async function runGit(
  directory: string,
  args: readonly string[],
  timeoutMs = READ_TIMEOUT_MS,
): Promise<string> {
  const { stdout } = await runProcess('git', [...safeOptions, '-C', directory, ...args], {
    timeoutMs,
    env: { ...process.env, GIT_TERMINAL_PROMPT: '0' },
  });
  return stdout.trim();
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
    // Without the dashes a file of that name would be reset to its committed state instead.
    await runGit(directory, ['checkout', branch, '--'], SWITCH_TIMEOUT_MS);
    return { success: true };
  } catch (error) {
    if ((await currentGitBranch(directory)) === branch) return { success: true };
    const output = error instanceof ProcessError ? error.stderr.trim() : '';
    return { success: false, error: output || errorMessage(error) };
  }
}
