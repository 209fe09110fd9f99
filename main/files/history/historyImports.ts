/*
 * Lets a window scan for conversations of other programs and then read each one found as the text
 * of a session. A scan replaces the window's earlier import and keeps the found files here, so
 * that a read can only name a key from it. All windows share one counter and the record of what
 * was handed out, which keeps two of them from taking the same conversation. Stopping an import
 * aborts its running work and makes later checks throw.
 */
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { rm, rmdir } from '../../../agent-server/config/busyFiles.ts';
import type { HistoryScanResult } from '../../../shared/maintenance.ts';
import { SerialQueue } from '../../lib/serialQueue.ts';
import { coreProcesses } from '../jobs/coreProcesses.ts';
import { createTaskWorkspace } from '../taskWorkspaces.ts';
import type { HistoryFile, HistoryFolders } from './historyScan.ts';

interface ImportFolders extends Omit<HistoryFolders, 'scratch'> {
  documents: string;
}

/** Counts scans and reads, to tell which of two came first. */
let moment = 0;
/** When each conversation was last handed to a window. */
const handedOut = new Map<string, number>();

/** What one window has found and may read. */
class HistoryImport {
  readonly #jobs = new SerialQueue();
  readonly #stopped = new AbortController();
  readonly #begun = ++moment;
  readonly #folders: ImportFolders;
  #files = new Map<string, HistoryFile>();
  #check = () => this.#stopped.signal.throwIfAborted();

  constructor(folders: ImportFolders) {
    this.#folders = folders;
  }

  stop(): void {
    this.#stopped.abort();
  }

  /** `authorize` answers what to ask again before each later step. */
  async scan(authorize: () => Promise<() => void>): Promise<HistoryScanResult> {
    const { signal } = this.#stopped;
    const assertActive = await authorize();
    this.#check = () => {
      signal.throwIfAborted();
      assertActive();
    };
    // The import may have been stopped while `authorize` was awaited.
    this.#check();
    const { home, agentRoot } = this.#folders;
    const scratch = await mkdtemp(join(tmpdir(), 'orvane-history-'));
    try {
      const folders = { home, agentRoot, scratch };
      const { files, ...rest } = await coreProcesses.run('scanHistory', [folders], signal);
      this.#check();
      this.#files = new Map(files.map((file) => [file.key, file]));
      return { candidates: files.map(({ source, key }) => ({ source, key })), ...rest };
    } finally {
      await rm(scratch, { recursive: true, force: true });
    }
  }

  /** The text of a session that the agent can import, or null when nobody said anything in it. */
  async read(key: string): Promise<string | null> {
    const file = this.#files.get(key);
    if (!file) throw new Error('请重新检测会话');
    this.#check();
    // Used up before the first await, so a second request for the key fails; after a failed read,
    // too, a new scan is needed.
    this.#files.delete(key);
    // If this scan began at 2 and another window took the key at 3, it is refused; a scan begun at
    // 4 may read it again.
    if ((handedOut.get(key) ?? 0) > this.#begun) throw new Error('会话已在另一个窗口中迁移');
    handedOut.set(key, ++moment);
    const record = await this.#jobs.add(() =>
      coreProcesses.run('readHistory', [file], this.#stopped.signal),
    );
    if (!record) return null;
    this.#check();
    const folder = await createTaskWorkspace(this.#folders.documents);
    // A stop while the folder was being made must not leave it behind empty.
    try {
      this.#check();
    } catch (error) {
      await rmdir(folder);
      throw error;
    }
    const start = JSON.stringify({ ...record.start, working_dir: folder });
    // Joins two JSON objects without parsing the conversation again: `{"a":1}` and `{"b":2}`
    // become `{"a":1,"b":2}`. Neither may be empty.
    return `${start.slice(0, -1)},${record.rest.slice(1)}`;
  }
}

const imports = new Map<number, HistoryImport>();

export function stopHistoryImport(windowId: number): void {
  imports.get(windowId)?.stop();
  imports.delete(windowId);
}

export async function scanHistoryFor(
  windowId: number,
  folders: ImportFolders,
  authorize: () => Promise<() => void>,
): Promise<HistoryScanResult> {
  stopHistoryImport(windowId);
  const started = new HistoryImport(folders);
  imports.set(windowId, started);
  try {
    return await started.scan(authorize);
  } catch (error) {
    started.stop();
    // A newer scan may have taken this window's place meanwhile, and its import must stay.
    if (imports.get(windowId) === started) imports.delete(windowId);
    throw error;
  }
}

export async function readHistoryFor(windowId: number, key: string): Promise<string | null> {
  const current = imports.get(windowId);
  if (!current) throw new Error('请重新检测会话');
  return current.read(key);
}
