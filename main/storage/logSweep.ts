import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rm, rmdir } from '../../agent-server/config/busyFiles.ts';
import { isMissing } from '../lib/checks.ts';

const DAY_MS = 86_400_000;
const LOG_BUDGET_BYTES = 32 * 2 ** 20;

const STARTUP_LOG = /^(nimbrel-serve|orvane-service)-startup-[\dT.Z-]+\.json$/;
const REQUEST_LOG = /^llm_request\.\d+\.jsonl$/;
const DATE_FOLDER = /^\d{4}-\d{2}-\d{2}$/;
const COMMAND_LINE_LOG = /^\d{8}_\d{6}\.log$/;

interface LogFile {
  path: string;
  mtimeMs: number;
  size: number;
}

function unlessMissing(error: unknown): undefined {
  if (!isMissing(error)) throw error;
}

/** A folder that is missing counts as empty; so does a link, which could lead anywhere. */
async function listFolder(root: string, steps: readonly string[]): Promise<Dirent[]> {
  let folder = root;
  for (const step of steps) {
    folder = join(folder, step);
    if (!(await lstat(folder).catch(unlessMissing))?.isDirectory()) return [];
  }
  return (await readdir(folder, { withFileTypes: true }).catch(unlessMissing)) ?? [];
}

async function listLogs(root: string, steps: readonly string[], name: RegExp): Promise<LogFile[]> {
  const entries = (await listFolder(root, steps)).filter((entry) => name.test(entry.name));
  const found = entries.map(async (entry) => {
    const path = join(entry.parentPath, entry.name);
    const status = await lstat(path).catch(unlessMissing);
    return status?.isFile() ? [{ path, mtimeMs: status.mtimeMs, size: status.size }] : [];
  });
  return (await Promise.all(found)).flat();
}

async function findLogs(userData: string): Promise<{ files: LogFile[]; dateFolders: string[] }> {
  const agentLogs = ['agent', 'state', 'logs'];
  const dates = (await listFolder(userData, [...agentLogs, 'cli']))
    .filter((entry) => entry.isDirectory() && DATE_FOLDER.test(entry.name))
    .map(({ name }) => [...agentLogs, 'cli', name]);
  const groups = await Promise.all([
    listLogs(userData, ['logs', 'startup'], STARTUP_LOG),
    listLogs(userData, agentLogs, REQUEST_LOG),
    ...dates.map((steps) => listLogs(userData, steps, COMMAND_LINE_LOG)),
  ]);
  return { files: groups.flat(), dateFolders: dates.map((steps) => join(userData, ...steps)) };
}

/** Today's logs always stay. `automatic` also keeps those of a week, as far as the budget goes. */
type SweepRule = 'manual' | 'automatic';

function dueLogs(files: readonly LogFile[], rule: SweepRule): LogFile[] {
  const now = Date.now();
  let total = 0;
  return files
    .toSorted((a, b) => b.mtimeMs - a.mtimeMs)
    .filter(({ mtimeMs, size }) => {
      total += size;
      const keptDays = rule === 'automatic' && total <= LOG_BUDGET_BYTES ? 7 : 1;
      return now - mtimeMs >= keptDays * DAY_MS;
    });
}

/** False for a file that the agent server has written since it was listed. */
async function deleteUnchanged({ path, mtimeMs, size }: LogFile): Promise<boolean> {
  const status = await lstat(path);
  if (!status.isFile() || status.mtimeMs !== mtimeMs || status.size !== size) return false;
  await rm(path);
  return true;
}

export interface LogSweep {
  releasedBytes: number;
  /** Counts the logs that are due and still there. */
  remainingBytes: number;
  skipped: number;
}

/** What a manual sweep would free. */
export async function measureLogs(userData: string): Promise<LogSweep> {
  const due = dueLogs((await findLogs(userData)).files, 'manual');
  const remainingBytes = due.reduce((sum, { size }) => sum + size, 0);
  return { releasedBytes: 0, remainingBytes, skipped: 0 };
}

export async function sweepLogs(userData: string, rule: SweepRule): Promise<LogSweep> {
  const { files, dateFolders } = await findLogs(userData);
  const sweep = { releasedBytes: 0, remainingBytes: 0, skipped: 0 };
  for (const file of dueLogs(files, rule)) {
    try {
      if (await deleteUnchanged(file)) sweep.releasedBytes += file.size;
    } catch {
      sweep.remainingBytes += file.size;
      sweep.skipped += 1;
    }
  }
  // Only an empty folder can be removed.
  await Promise.allSettled(dateFolders.map((folder) => rmdir(folder)));
  return sweep;
}
