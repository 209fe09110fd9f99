import { spawn, spawnSync, type ChildProcess, type SpawnOptions } from 'node:child_process';
import { once } from 'node:events';
import { StringDecoder } from 'node:string_decoder';
import { setTimeout as sleep } from 'node:timers/promises';

/** How long a process may take to end by itself before it is killed. */
const END_GRACE_MS = 5_000;
/** How long it may take while the core itself is going down, when nothing else can run any more. */
const LAST_GRACE_MS = 250;

const living = new Set<ChildProcess>();

export function livingProcesses(): ReadonlySet<ChildProcess> {
  return living;
}

/**
 * Starts a program, never through a shell. It is noted at once, so that quitting ends it whatever
 * state its owner is in. A program that cannot be started emits `error`.
 */
export function startProcess(
  command: string,
  args: readonly string[],
  options: Omit<SpawnOptions, 'shell' | 'detached'> = {},
): ChildProcess {
  const child = spawn(command, args, {
    windowsHide: true,
    ...options,
    shell: false,
    // Elsewhere than on Windows a group of its own is what makes the whole tree reachable.
    detached: process.platform !== 'win32',
  });
  living.add(child);
  child.once('exit', () => living.delete(child));
  child.once('error', () => {
    if (child.pid === undefined) living.delete(child);
  });
  return child;
}

function signalTree(child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  if (child.pid === undefined) return;
  if (process.platform === 'win32') {
    spawnSync('taskkill', ['/pid', String(child.pid), '/f', '/t'], { windowsHide: true });
    return;
  }
  try {
    process.kill(-child.pid, signal);
  } catch {
    // The whole group is gone.
  }
}

function hasEnded(child: ChildProcess): boolean {
  return child.pid === undefined || child.exitCode !== null || child.signalCode !== null;
}

/** Asks the process and its children to end, kills what does not, and resolves when it is gone. */
export async function endProcessTree(
  child: ChildProcess,
  { graceMs = END_GRACE_MS }: { graceMs?: number } = {},
): Promise<void> {
  if (hasEnded(child)) return;
  const ended = once(child, 'exit');
  signalTree(child, 'SIGTERM');
  const waiting = new AbortController();
  const late = sleep(graceMs, true, { signal: waiting.signal, ref: false }).catch(() => false);
  void late.then((isLate) => isLate && signalTree(child, 'SIGKILL'));
  await ended;
  waiting.abort();
  // A parent that ended well may leave children of its own.
  signalTree(child, 'SIGKILL');
}

export async function endAllProcesses(): Promise<void> {
  await Promise.all([...living].map((child) => endProcessTree(child)));
}

/** Nothing that was started here may outlive the core, however it ends. */
process.once('exit', () => {
  if (living.size === 0) return;
  for (const child of living) signalTree(child, 'SIGTERM');
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LAST_GRACE_MS);
  for (const child of living) signalTree(child, 'SIGKILL');
});

export interface RunOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  timeoutMs?: number;
  /** Holds for standard output and for standard error, each. */
  maxOutputBytes?: number;
  /** Written to the program's standard input, which is then closed. */
  input?: string | Uint8Array;
  signal?: AbortSignal;
  /** Called with the text of both outputs as it comes. */
  onOutput?: (text: string) => void;
}

export interface RunResult {
  stdout: string;
  stderr: string;
}

export class ProcessError extends Error {
  override readonly name = 'ProcessError';
  readonly reason: 'exit' | 'timeout' | 'output' | 'aborted';
  readonly exitCode: number | null;
  readonly stdout: string;
  readonly stderr: string;

  constructor(
    command: string,
    reason: ProcessError['reason'],
    exitCode: number | null,
    { stdout, stderr }: RunResult,
  ) {
    const causes = {
      exit: `ended with exit code ${exitCode}`,
      timeout: 'took too long',
      output: 'wrote too much',
      aborted: 'was stopped',
    };
    super(`${command} ${causes[reason]}`);
    this.reason = reason;
    this.exitCode = exitCode;
    this.stdout = stdout;
    this.stderr = stderr;
  }
}

/**
 * Runs a program to its end and answers what it wrote. Throws a `ProcessError` for an exit code
 * other than 0, a time-out, too much output or an abort; the last three end the whole tree.
 */
export async function runProcess(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  const { cwd, env, timeoutMs = 30_000, maxOutputBytes = 10 * 2 ** 20, input, signal } = options;
  signal?.throwIfAborted();
  const child = startProcess(command, args, {
    ...(cwd !== undefined && { cwd }),
    ...(env !== undefined && { env }),
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
  });
  let stopped: 'timeout' | 'output' | 'aborted' | undefined;
  const stop = (reason: 'timeout' | 'output' | 'aborted') => {
    stopped ??= reason;
    signalTree(child, 'SIGKILL');
  };
  const collect = (stream: ChildProcess['stdout']) => {
    const chunks: Buffer[] = [];
    const decoder = new StringDecoder();
    let size = 0;
    stream?.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > maxOutputBytes) return stop('output');
      chunks.push(chunk);
      options.onOutput?.(decoder.write(chunk));
    });
    return () => Buffer.concat(chunks).toString('utf8');
  };
  const stdout = collect(child.stdout);
  const stderr = collect(child.stderr);
  const timer = setTimeout(() => stop('timeout'), timeoutMs);
  const abort = () => stop('aborted');
  signal?.addEventListener('abort', abort, { once: true });
  try {
    const closed = new Promise<number | null>((resolve, reject) => {
      child.once('error', reject);
      child.once('close', resolve);
    });
    // A program may end without reading its input; its exit code tells how it went.
    child.stdin?.on('error', () => undefined);
    child.stdin?.end(input);
    const exitCode = await closed;
    const result = { stdout: stdout(), stderr: stderr() };
    if (stopped) throw new ProcessError(command, stopped, exitCode, result);
    if (exitCode !== 0) throw new ProcessError(command, 'exit', exitCode, result);
    return result;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}
