import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, constants, openSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { rm } from '../config/busyFiles.ts';
import { keepGroupNotesIn, noteGroup, settleGroupNotes } from './groupNotes.ts';
import { endLeft, hasLeft, lookForLeft } from './leftPrograms.ts';
import { listProcesses, runSystemTool } from './systemProcesses.ts';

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

let opening: Promise<boolean> | undefined;

/** Answers no pipes where sockets have to do. */
async function takePipes(): Promise<Pipe[]> {
  if (process.platform !== 'linux') return [];
  while (sparePipes.length < 2) {
    // Many commands may begin at once, and a process has only so many files open.
    opening ??= openPipes()
      .then(
        () => true,
        () => false,
      )
      .finally(() => (opening = undefined));
    if (!(await opening)) break;
  }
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
  const started = Date.now();
  try {
    const child = spawn(program, args, {
      cwd,
      env,
      // On Windows this would open a console window; there the process tree is ended by its root.
      detached: !windows,
      windowsHide: true,
      stdio: ['ignore', pipes[0]?.write ?? 'pipe', pipes[1]?.write ?? 'pipe'],
    });
    // A program that did not start may lack its streams, as when too many files are open.
    await once(child, 'spawn');
    watchGroup(child, started);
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
export function watchGroup(child: ChildProcess, started = Date.now()): void {
  const { pid } = child;
  if (pid === undefined) return;
  noteGroup(pid, { started, seen: started });
  child.once('exit', () => {
    noteGroup(pid, signalGroup(pid, 0) ? { started, seen: Date.now() } : undefined);
    if (windows) lookForLeft(child, started);
  });
}

/** Ends what killed servers of this data root left running, and notes there what this one starts. */
export function endOrphanedGroups(root: string): Promise<void> {
  keepGroupNotesIn(root);
  return settleGroupNotes(listProcesses, endGroupOf);
}

/** Ends the group with all groups that it started, if need be by force, and waits for that. */
export async function endGroup(child: ChildProcess): Promise<void> {
  if (child.pid === undefined) return;
  if (!windows) {
    await endGroupOf(child.pid);
    return noteGroup(child.pid);
  }
  // The id of an ended program may be somebody else's by now.
  if (isRunning(child)) {
    const ended = once(child, 'exit');
    await endGroupOf(child.pid);
    await Promise.race([ended, sleep(END_GRACE_MS)]);
  }
  await endLeft(child);
}

/** `isAlone`: on Windows, without what the process has started. */
async function endGroupOf(pid: number, isAlone = false): Promise<void> {
  if (windows) {
    await runSystemTool('taskkill', ['/pid', String(pid), '/f', ...(isAlone ? [] : ['/t'])]);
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

const isRunning = ({ exitCode, signalCode }: ChildProcess) =>
  exitCode === null && signalCode === null;

/** Whether the program still runs, or has left others running. */
export function groupLives(child: ChildProcess): boolean {
  if (child.pid === undefined) return false;
  return windows ? isRunning(child) || hasLeft(child) : signalGroup(child.pid, 0);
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
