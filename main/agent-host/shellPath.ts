import { once } from 'node:events';
import { userInfo } from 'node:os';
import { join, win32 } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { endProcessTree, startProcess } from '../lib/childProcesses.ts';
import { withoutSecrets } from './agentEnvironment.ts';

const LOGIN_SHELL_LIMIT_MS = 5_000;
/** How long output may arrive after the shell's end; what it left running may never close it. */
const LAST_OUTPUT_MS = 100;

interface ErrorLog {
  error(message: string, ...values: unknown[]): void;
}

/** The search path the user has in a terminal, or null when the login shell does not tell it. */
export async function readLoginShellPath(log: ErrorLog): Promise<string | null> {
  if (process.platform === 'win32' || process.env['FLATPAK_ID']) return null;
  const shell = startProcess(findLoginShell(), ['-l', '-i', '-c', 'printenv PATH'], {
    env: withoutSecrets(process.env),
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  let output = '';
  shell.stdout?.setEncoding('utf8').on('data', (text: string) => (output += text));
  const closed = once(shell, 'close').catch(() => {});
  const late = sleep(LOGIN_SHELL_LIMIT_MS, 'late', { ref: false });
  try {
    const end = await Promise.race([once(shell, 'exit'), late]);
    if (end === 'late') {
      void endProcessTree(shell, { graceMs: 0 });
      return null;
    }
    if (shell.exitCode !== 0) return null;
  } catch (error) {
    log.error('Failed to resolve login shell PATH', error);
    return null;
  }
  await Promise.race([closed, sleep(LAST_OUTPUT_MS)]);
  shell.stdout?.destroy();
  // Start-up files may have greeted the user first.
  return output.trim().split('\n').at(-1)?.trim() || null;
}

function findLoginShell(): string {
  try {
    return process.env['SHELL'] || userInfo().shell || 'bash';
  } catch {
    // The user has no account record, as in some containers.
    return 'bash';
  }
}

let loginShellPath: Promise<string | null> | undefined;

/** Asks the login shell once in a run. */
export function cachedLoginShellPath(log: ErrorLog): Promise<string | null> {
  return (loginShellPath ??= readLoginShellPath(log));
}

export function appendPathEntry(path: string, entry: string): string {
  const parts = path.split(';').filter(Boolean);
  if (parts.some((part) => part.toLowerCase() === entry.toLowerCase())) return path;
  return [...parts, entry].join(';');
}

const VERSION_FOLDER = /^(base|v\d+\.\d+\.\d+)$/i;

/**
 * Puts the application's folder of tools at the end of a Windows search path, in place of those of
 * its other versions: they lie side by side as `<root>\<version>\resources\bin`.
 */
export function cleanWindowsPath(path: string, binFolder: string): string {
  const versionFolder = win32.dirname(win32.dirname(binFolder));
  if (!VERSION_FOLDER.test(win32.basename(versionFolder))) return appendPathEntry(path, binFolder);
  const root = win32.dirname(versionFolder);
  const kept = path.split(';').filter((part) => !isVersionBinFolder(part, root));
  return appendPathEntry(kept.join(';'), binFolder);
}

function isVersionBinFolder(part: string, root: string): boolean {
  const folder = win32.normalize(part.trim().replace(/^"(.*)"$/, '$1')).replace(/\\$/, '');
  const [version = '', ...rest] = win32.relative(root, folder).split('\\');
  return VERSION_FOLDER.test(version) && rest.join('\\').toLowerCase() === 'resources\\bin';
}

export function prepareWindowsPath(): void {
  if (process.platform !== 'win32') return;
  const binFolder = join(process.resourcesPath, 'bin');
  process.env['PATH'] = cleanWindowsPath(process.env['PATH'] ?? '', binFolder);
}
