import { mkdirSync, writeFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { rm, rmSync } from '../config/busyFiles.ts';
import { isObject } from '../../shared/jsonObject.ts';
import type { ListedProcess } from './systemProcesses.ts';

/**
 * A server that is killed cannot end the programs it started. So it notes each process group in
 * the data root, for the next server to end.
 */

/** The system tells ages in whole seconds, and a busy one takes its time to list them. */
const CLOCK_SLACK_MS = 5_000;

interface GroupNote {
  server: number;
  group: number;
  started: number;
  /** The latest time at which the group is known to have been the server's. */
  seen: number;
  /** `started` is a single process's time of creation, and no other one's. */
  isExact?: boolean;
}

let folder: string | undefined;

export function keepGroupNotesIn(root: string): void {
  folder = join(root, 'running');
}

/** Without times the note is taken back. */
export function noteGroup(group: number, times?: Omit<GroupNote, 'server' | 'group'>): void {
  if (folder === undefined) return;
  const file = join(folder, `${process.pid}-${group}.json`);
  try {
    if (!times) return rmSync(file, { force: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(file, JSON.stringify({ server: process.pid, group, ...times }));
  } catch {
    // On a full disk a command is what the user needs most.
  }
}

/** Ids are used again: a process that began after the note is somebody else's. */
function judge(note: GroupNote, processes: readonly ListedProcess[]): 'owned' | 'orphan' | 'gone' {
  const latest = note.seen + CLOCK_SLACK_MS;
  if (processes.some(({ pid, started }) => pid === note.server && started <= latest))
    return 'owned';
  const isMember = ({ group, started }: ListedProcess) =>
    group === note.group &&
    (note.isExact
      ? started === note.started
      : started >= note.started - CLOCK_SLACK_MS && started <= latest);
  return processes.some(isMember) ? 'orphan' : 'gone';
}

/** Checked without a schema library: the core reads notes too, and would load it at its start. */
function isNote(value: unknown): value is GroupNote {
  if (!isObject(value)) return false;
  const { server, group, started, seen } = value;
  return (
    Number.isInteger(server) &&
    // Signals to the groups 0 and 1 reach far more than one program.
    Number.isInteger(group) &&
    Number(group) > 1 &&
    typeof started === 'number' &&
    typeof seen === 'number'
  );
}

async function readNote(file: string): Promise<GroupNote | undefined> {
  try {
    const note: unknown = JSON.parse(await readFile(file, 'utf8'));
    return isNote(note) ? note : undefined;
  } catch {
    // The server is just writing the note, or has taken it back.
    return undefined;
  }
}

/** Has the groups of dead servers ended, and forgets them. */
export async function settleGroupNotes(
  listProcesses: () => Promise<ListedProcess[]>,
  end: (group: number, isAlone: boolean) => Promise<void>,
): Promise<void> {
  const place = folder;
  const names = place === undefined ? [] : await readdir(place).catch(() => []);
  if (place === undefined || names.length === 0) return;
  const processes = await listProcesses();
  if (processes.length === 0) return;
  const settle = async (file: string) => {
    const note = await readNote(file);
    const state = note && judge(note, processes);
    if (!note || state === 'owned') return;
    if (state === 'orphan') await end(note.group, note.isExact === true);
    await rm(file, { force: true });
  };
  await Promise.allSettled(names.map((name) => settle(join(place, name))));
}
