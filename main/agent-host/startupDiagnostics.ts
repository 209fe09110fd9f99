/*
 * Keeps a JSON record on disk of how one start of an agent server went, written anew in full at
 * each recorded event, so that the file is current even if the process dies right after.
 * createStartupDiagnostics makes the folder, deletes old records and hands out a recorder. Fields
 * changed on its `diagnostics` object reach the file with the next `flush` or `record`. A failure
 * of the first write turns the recorder into null, while later failures are only logged.
 */
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { rmSync } from '../../agent-server/config/busyFiles.ts';

const KEPT_FILES = 20;
/**
 * Pruning touches only names of this shape; the `s` flag lets the dot match a line break in a name
 * too.
 */
const FILE_NAME = /^(nimbrel-serve|orvane-service)-startup-.*\.json$/s;

/** What one start of an agent server went through, as it stands in its file. */
interface StartupDiagnostics {
  attemptId: string;
  startedAt: string;
  binaryPath: string | null;
  workingDir: string;
  httpBaseUrl: string | null;
  readinessUrl: string | null;
  statusUrl: string | null;
  healthUrl: string | null;
  acpUrl: string | null;
  pid: number | null;
  healthCheckSucceeded: boolean;
  childExitCode: number | null;
  childExitSignal: string | null;
  stderrTail: string[];
  events: StartupEvent[];
}

export type EventDetails = Record<string, unknown>;

interface StartupEvent {
  name: string;
  at: string;
  elapsedMs: number;
  details?: EventDetails;
}

export interface StartupRecorder {
  diagnosticsPath: string;
  diagnostics: StartupDiagnostics;
  record(name: string, details?: EventDetails): void;
  flush(): void;
}

/** Null without a folder, and when the folder cannot be written: a start never fails for its record. */
export function createStartupDiagnostics(
  folder: string | undefined,
  workingDir: string,
): StartupRecorder | null {
  if (!folder) return null;
  try {
    mkdirSync(folder, { recursive: true });
    // Runs before the new file exists, so 20 old records and the new one, 21 in all, may lie there
    // afterwards.
    pruneStartupDiagnostics(folder);
    return newRecorder(folder, workingDir);
  } catch (error) {
    console.warn('Unable to write startup diagnostics:', error);
    return null;
  }
}

function newRecorder(folder: string, workingDir: string): StartupRecorder {
  const { startedAt, attemptId } = freeName(folder);
  // A monotonic clock, so a change of the system time cannot make `elapsedMs` jump or turn
  // negative; `at` still follows the system time.
  const createdAt = performance.now();
  const diagnosticsPath = join(folder, attemptId);
  const diagnostics: StartupDiagnostics = {
    attemptId,
    startedAt,
    binaryPath: null,
    workingDir,
    httpBaseUrl: null,
    readinessUrl: null,
    statusUrl: null,
    healthUrl: null,
    acpUrl: null,
    pid: null,
    healthCheckSucceeded: false,
    childExitCode: null,
    childExitSignal: null,
    stderrTail: [],
    events: [],
  };
  const write = () => writeFileSync(diagnosticsPath, `${JSON.stringify(diagnostics, null, 2)}\n`);
  const flush = () => {
    try {
      write();
    } catch (error) {
      console.warn('Unable to write startup diagnostics:', error);
    }
  };
  // Not `flush`: a failure here has to reach createStartupDiagnostics, which then answers null.
  write();
  return {
    diagnosticsPath,
    diagnostics,
    flush,
    record(name, details) {
      if (name === 'healthcheck_success') diagnostics.healthCheckSucceeded = true;
      const elapsedMs = Math.round(performance.now() - createdAt);
      const event = { name, at: new Date().toISOString(), elapsedMs };
      diagnostics.events.push(details ? { ...event, details } : event);
      flush();
    },
  };
}

/** Two windows may start their servers within the same millisecond. */
function freeName(folder: string): { startedAt: string; attemptId: string } {
  // A taken name moves the time on by a millisecond, so `startedAt` may run slightly ahead of the
  // clock but agrees with the name. Windows allows no colons in file names, hence 10:20:30.000Z
  // becomes 10-20-30.000Z there.
  for (let time = Date.now(); ; time += 1) {
    const startedAt = new Date(time).toISOString();
    const attemptId = `orvane-service-startup-${startedAt.replaceAll(':', '-')}-${process.pid}.json`;
    if (!existsSync(join(folder, attemptId))) return { startedAt, attemptId };
  }
}

function pruneStartupDiagnostics(folder: string): void {
  const files = readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && FILE_NAME.test(entry.name))
    .map((entry) => join(folder, entry.name))
    .map((path) => ({ path, mtimeMs: statSync(path).mtimeMs }))
    .sort((a, b) => b.mtimeMs - a.mtimeMs);
  // Newest come first, so with 23 files the slice holds the three oldest.
  for (const { path } of files.slice(KEPT_FILES)) rmSync(path);
}
