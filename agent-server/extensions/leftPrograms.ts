import type { ChildProcess } from 'node:child_process';
import { open } from 'node:fs/promises';
import { noteGroup } from './groupNotes.ts';
import { type ListedProcess, listProcesses, runSystemTool } from './systemProcesses.ts';

/**
 * Windows forgets what an ended program has started, except that each process names its parent's
 * id. So the ids of what a command leaves running are looked up after its end, with their times of
 * creation: ids are used again at once.
 */

/** Listing all processes takes a second of work, so one look serves several commands. */
const LULL_MS = 1_500;

const WINDOWED = 2;

/**
 * Programs with windows were opened for the user: a document, a browser, a folder. Their file tells
 * them from those for the console.
 */
async function hasWindows({ path }: ListedProcess): Promise<boolean> {
  const file = path ? await open(path).catch(() => undefined) : undefined;
  if (!file) return true;
  try {
    const head = Buffer.alloc(4_096);
    await file.read(head, 0, head.length, 0);
    return head.readUInt16LE(head.readUInt32LE(0x3c) + 0x5c) === WINDOWED;
  } catch {
    return true;
  } finally {
    await file.close();
  }
}

interface EndedCommand {
  pid: number;
  /** Other programs may have had the id before this time, and after `ended`. */
  started: number;
  ended: number;
  /** Undefined before the first look. */
  left?: readonly ListedProcess[];
}

const isSame = (one: ListedProcess, other: ListedProcess) =>
  one.pid === other.pid && one.started === other.started;

/** The programs for the console that a command has left running, with all that they started. */
export async function findLeft(
  { pid, started, ended, left: known = [] }: EndedCommand,
  processes: readonly ListedProcess[],
): Promise<ListedProcess[]> {
  const left: ListedProcess[] = [];
  let next = processes.filter(
    (one) =>
      known.some((other) => isSame(one, other)) ||
      (one.parent === pid && one.started >= started && one.started <= ended),
  );
  while (next.length > 0) {
    const windowed = await Promise.all(next.map(hasWindows));
    const found = next.filter((_, index) => !windowed[index]);
    left.push(...found);
    next = processes.filter(
      (one) =>
        !left.includes(one) &&
        found.some(
          ({ pid: parent, started: since }) => one.parent === parent && one.started >= since,
        ),
    );
  }
  return left;
}

const commands = new Map<ChildProcess, EndedCommand>();
let timer: NodeJS.Timeout | undefined;

/** To be called when a command ends. */
export function lookForLeft(child: ChildProcess, started: number): void {
  if (child.pid === undefined) return;
  commands.set(child, { pid: child.pid, started, ended: Date.now() });
  timer ??= setTimeout(() => void look(), LULL_MS).unref();
}

async function look(): Promise<void> {
  clearTimeout(timer);
  timer = undefined;
  const asked = [...commands];
  const processes = await listProcesses();
  // Without an answer everything stays as it was known.
  if (processes.length === 0) return;
  for (const [child, command] of asked) {
    const left = await findLeft(command, processes);
    for (const one of command.left ?? []) if (!left.includes(one)) noteGroup(one.pid);
    for (const { pid, started } of left) noteGroup(pid, { started, seen: started, isExact: true });
    if (left.length > 0) command.left = left;
    else commands.delete(child);
  }
}

/** True also before the first look, which tells whether anything is left. */
export const hasLeft = (child: ChildProcess): boolean => commands.has(child);

export async function endLeft(child: ChildProcess): Promise<void> {
  if (!commands.has(child)) return;
  await look();
  const pids = commands.get(child)?.left?.map(({ pid }) => pid) ?? [];
  commands.delete(child);
  if (pids.length === 0) return;
  await runSystemTool('taskkill', ['/f', ...pids.flatMap((pid) => ['/pid', String(pid)])]);
  for (const pid of pids) noteGroup(pid);
}
