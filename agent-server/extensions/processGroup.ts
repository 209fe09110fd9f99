import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, constants, openSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { rm } from '../config/busyFiles.ts';
import { commandEnvironment } from '../config/environment.ts';
import { keepGroupNotesIn, type ListedProcess, noteGroup, settleGroupNotes } from './groupNotes.ts';

const END_GRACE_MS = 400;
const END_STEP_MS = 20;

const windows = process.platform === 'win32';

interface Pipe {
  read: number;
  write: number;
}

const PIPES_AT_ONCE = 16;
const sparePipes: Pipe[] = [];

/**
 * Node gives a program sockets for its output, which Linux does not open by the name `/dev/stderr`.
 * Real pipes have to come from a program, which makes some in advance.
 */
async function openPipes(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'output-'));
  const paths = Array.from({ length: PIPES_AT_ONCE }, (_, index) => join(folder, String(index)));
  try {
    await runSystemTool('mkfifo', ['-m', '600', ...paths]);
    for (const path of paths) {
      const read = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK);
      sparePipes.push({ read, write: openSync(path, 'w') });
    }
  } finally {
    void rm(folder, { recursive: true, force: true });
  }
}

/** None where sockets have to do. */
async function takePipes(): Promise<Pipe[]> {
  if (process.platform !== 'linux') return [];
  if (sparePipes.length < 2) await openPipes().catch(() => undefined);
  return sparePipes.length < 2 ? [] : sparePipes.splice(0, 2);
}

/** Starts a program whose descendants can all be ended with it. */
export async function spawnGroup(
  program: string,
  args: readonly string[],
  cwd: string,
  env: Record<string, string | undefined>,
): Promise<{ child: ChildProcess; stdout: Readable; stderr: Readable }> {
  const pipes = await takePipes();
  try {
    const child = spawn(program, args, {
      cwd,
      env,
      // On Windows this would open a console window; there the process tree is ended by its root.
      detached: !windows,
      windowsHide: true,
      stdio: ['ignore', pipes[0]?.write ?? 'pipe', pipes[1]?.write ?? 'pipe'],
    });
    // Until then it may lack its streams, as when too many files are open.
    await once(child, 'spawn');
    watchGroup(child);
    const [stdout = child.stdout, stderr = child.stderr] = pipes.map(
      ({ read }) => new Socket({ fd: read, readable: true, writable: false }),
    );
    return { child, stdout: stdout!, stderr: stderr! };
  } catch (error) {
    for (const { read } of pipes) closeSync(read);
    throw error;
  } finally {
    for (const { write } of pipes) closeSync(write);
  }
}

/** Should this server be killed, the next one ends the group of this program. */
export function watchGroup(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined) return;
  const started = Date.now();
  noteGroup(pid, { started, seen: started });
  child.once('exit', () =>
    noteGroup(pid, signalGroup(pid, 0) ? { started, seen: Date.now() } : undefined),
  );
}

/** Ends what killed servers of this data root left running, and notes there what this one starts. */
export function endOrphanedGroups(root: string): Promise<void> {
  keepGroupNotesIn(root);
  return settleGroupNotes(listProcesses, endGroupOf);
}

/**
 * Ends every process of the group and what they started in groups of their own, the stubborn ones
 * by force, and waits for that.
 */
export async function endGroup(child: ChildProcess): Promise<void> {
  if (child.pid === undefined) return;
  await endGroupOf(child.pid);
  noteGroup(child.pid);
}

async function endGroupOf(pid: number): Promise<void> {
  if (windows) {
    await runSystemTool('taskkill', ['/pid', String(pid), '/t', '/f']);
    return;
  }
  if (!signalGroup(pid, 0)) return;
  const groups = await groupsBelow(pid);
  for (const group of groups) signalGroup(group, 'SIGTERM');
  for (let waited = 0; waited < END_GRACE_MS; waited += END_STEP_MS) {
    if (!groups.some((group) => signalGroup(group, 0))) return;
    await sleep(END_STEP_MS);
  }
  for (const group of groups) signalGroup(group, 'SIGKILL');
}

/** The group and those of its descendants: browsers and servers often get one of their own. */
async function groupsBelow(group: number): Promise<number[]> {
  // Without an answer only the group itself is known.
  const processes = await listProcesses();
  const groups = new Set([group]);
  const pids = new Set<number>();
  let known = -1;
  while (pids.size > known) {
    known = pids.size;
    for (const { pid, parent, group: own } of processes) {
      if (!groups.has(own) && !pids.has(parent)) continue;
      pids.add(pid);
      groups.add(own);
    }
  }
  return [...groups];
}

/** Windows has no groups: there each process stands for the tree below it. */
const WINDOWS_LIST =
  'Get-CimInstance Win32_Process | Where-Object CreationDate | ForEach-Object { ' +
  "($_.ProcessId, $_.ParentProcessId, $_.ProcessId, [int]((Get-Date) - $_.CreationDate).TotalSeconds, 'R') -join ' ' }";

/** Those that run; an ended one that nobody has asked about yet is left out. */
async function listProcesses(): Promise<ListedProcess[]> {
  const list = windows
    ? await runSystemTool('powershell.exe', ['-NoProfile', '-Command', WINDOWS_LIST])
    : await runSystemTool('ps', ['-A', '-o', 'pid=,ppid=,pgid=,etime=,stat=']);
  const now = Date.now();
  return list.split('\n').flatMap((line) => {
    const [pid, parent, group, age = '', state = 'Z'] = line.trim().split(/\s+/);
    if (state.startsWith('Z')) return [];
    const [seconds = 0, minutes = 0, hours = 0, days = 0] = age
      .split(/[-:]/)
      .map(Number)
      .toReversed();
    const started = now - (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1_000;
    return [{ pid: Number(pid), parent: Number(parent), group: Number(group), started }];
  });
}

/** Whether the program still runs, or has left others running. */
export function groupLives({ pid, exitCode, signalCode }: ChildProcess): boolean {
  if (pid === undefined) return false;
  return windows ? exitCode === null && signalCode === null : signalGroup(pid, 0);
}

function signalGroup(pid: number, signal: NodeJS.Signals | 0): boolean {
  if (windows) return false;
  try {
    return process.kill(-pid, signal);
  } catch {
    // No process of the group is left.
    return false;
  }
}

/** What it wrote, also when it failed. */
function runSystemTool(program: string, args: readonly string[]): Promise<string> {
  const options = { env: commandEnvironment(), windowsHide: true };
  return new Promise((resolve) => {
    execFile(program, args, options, (_error, output) => resolve(output));
  });
}
