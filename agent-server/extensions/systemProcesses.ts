import { execFile } from 'node:child_process';
import { commandEnvironment } from '../config/environment.ts';

const TOOL_LIMIT_MS = 10_000;

export interface ListedProcess {
  pid: number;
  parent: number;
  group: number;
  /** Milliseconds as in `Date.now`; exact only on Windows. */
  started: number;
  /** Known on Windows. */
  path?: string;
}

/** Windows has no groups: there each process stands for itself. Its times begin with 1601. */
const WINDOWS_LIST =
  'try { [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false } catch {}; ' +
  'Get-CimInstance Win32_Process | Where-Object CreationDate | ForEach-Object { ' +
  "($_.ProcessId, $_.ParentProcessId, $_.CreationDate.ToFileTimeUtc(), $_.ExecutablePath) -join ' ' }";
const UNIX_EPOCH_MS = 11_644_473_600_000;

async function listOnWindows(): Promise<ListedProcess[]> {
  const list = await runSystemTool('powershell.exe', ['-NoProfile', '-Command', WINDOWS_LIST]);
  const lines = list.matchAll(/^(\d+) (\d+) (\d+) (.*?)\r?$/gm);
  return Array.from(lines, ([, pid, parent, time, path = '']) => ({
    pid: Number(pid),
    parent: Number(parent),
    group: Number(pid),
    started: Math.floor(Number(time) / 10_000) - UNIX_EPOCH_MS,
    path,
  }));
}

/** Leaves out those that have ended but that nobody has asked about yet. */
export async function listProcesses(): Promise<ListedProcess[]> {
  if (process.platform === 'win32') return listOnWindows();
  const list = await runSystemTool('ps', ['-A', '-o', 'pid=,ppid=,pgid=,etime=,stat=']);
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

/** What it wrote, also when it failed. Whoever waits for it may be about to quit. */
export function runSystemTool(program: string, args: readonly string[]): Promise<string> {
  const options = {
    env: commandEnvironment(),
    windowsHide: true,
    maxBuffer: 10_000_000,
    timeout: TOOL_LIMIT_MS,
  };
  return new Promise((resolve) => {
    execFile(program, args, options, (_error, output) => resolve(output));
  });
}
