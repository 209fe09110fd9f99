import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { commandEnvironment } from '../config/environment.ts';

const END_GRACE_MS = 400;
const END_STEP_MS = 20;

const windows = process.platform === 'win32';

/** Starts a program whose descendants can all be ended with it. */
export async function spawnGroup(
  program: string,
  args: readonly string[],
  cwd: string,
  env: Record<string, string | undefined>,
) {
  const child = spawn(program, args, {
    cwd,
    env,
    // On Windows this would open a console window; there the process tree is ended by its root.
    detached: !windows,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // Until then it may lack its streams, as when too many files are open.
  await once(child, 'spawn');
  return child;
}

/**
 * Ends every process of the group and what they started in groups of their own, the stubborn ones
 * by force, and waits for that.
 */
export async function endGroup(child: ChildProcess): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  if (windows) {
    await runSystemTool('taskkill', ['/pid', String(pid), '/t', '/f']);
    return;
  }
  if (!groupLives(pid)) return;
  const groups = await groupsBelow(pid);
  for (const group of groups) signalGroup(group, 'SIGTERM');
  for (let waited = 0; waited < END_GRACE_MS; waited += END_STEP_MS) {
    if (!groups.some(groupLives)) return;
    await sleep(END_STEP_MS);
  }
  for (const group of groups) signalGroup(group, 'SIGKILL');
}

/** The group and those of its descendants: browsers and servers often get one of their own. */
async function groupsBelow(group: number): Promise<number[]> {
  // Without an answer only the group itself is known.
  const list = await runSystemTool('ps', ['-A', '-o', 'pid=,ppid=,pgid=']);
  const processes = list.split('\n').map((line) => line.trim().split(/\s+/).map(Number));
  const groups = new Set([group]);
  const pids = new Set<number>();
  let known = -1;
  while (pids.size > known) {
    known = pids.size;
    for (const [pid = 0, parent = 0, own = 0] of processes) {
      if (!groups.has(own) && !pids.has(parent)) continue;
      pids.add(pid);
      groups.add(own);
    }
  }
  return [...groups];
}

/** Whether a started program left others running. */
export function groupLives(pid: number): boolean {
  return !windows && signalGroup(pid, 0);
}

function signalGroup(pid: number, signal: NodeJS.Signals | 0): boolean {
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
