import { randomUUID } from 'node:crypto';
import { mkdir, readdir, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { formatByteCount } from '../../../shared/byteCount.ts';
import { rm } from '../../config/busyFiles.ts';
import { changeFile, isMissing, readTextFile } from '../../config/changeFile.ts';
import { messageOf } from '../../contracts.ts';
import { arrivedBytes, downloadFile, DownloadError, type RemoteFile } from './fileDownload.ts';

export interface DownloadState {
  status: 'downloading' | 'completed' | 'failed' | 'cancelled';
  bytesDownloaded: number;
  totalBytes: number;
  speedBps?: number;
  error?: string;
}

/** What lies in the folder of each download; all agent servers of the user read it. */
interface StoredDownload extends DownloadState {
  files: RemoteFile[];
  /** The server at work, and when it last said so. */
  owner: string;
  seen: number;
}

interface Running {
  stop: AbortController;
  state: StoredDownload;
  ended: Promise<void>;
}

const NOTE_EVERY_MS = 1_000;
/** A server that was silent for this long is dead. */
const DEAD_AFTER_MS = 20_000;
const RECORD = 'download.json';

/**
 * Downloads of models, each into a folder of its own below `root`. They go on while any window looks
 * elsewhere; every window sees them and can cancel them.
 */
export class Downloads {
  readonly #root: string;
  readonly #headers: (url: string) => Promise<Record<string, string>>;
  readonly #running = new Map<string, Running>();

  constructor(
    root: string,
    headers: (url: string) => Promise<Record<string, string>> = async () => ({}),
  ) {
    this.#root = root;
    this.#headers = headers;
  }

  /** Where the files of a download lie. Ids become names of folders. */
  folderOf(id: string): string {
    const name = encodeURIComponent(id);
    if (/^\.*$/.test(name) || name.length > 200) throw new Error(`“${id}” 不是模型的名称。`);
    return join(this.#root, name);
  }

  /** Every download that there is, finished ones included. */
  async list(): Promise<{ id: string; files: RemoteFile[]; state: DownloadState }[]> {
    const entries = await readdir(this.#root, { withFileTypes: true }).catch((error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    });
    const folders = entries.filter((entry) => entry.isDirectory());
    const found = await Promise.all(
      folders.map(async ({ name }) => {
        const id = idOf(name);
        const stored = id && (await this.#read(id));
        return stored ? [{ id, files: stored.files, state: stored }] : [];
      }),
    );
    return found.flat().filter(({ state }) => state.status !== 'cancelled');
  }

  async state(id: string): Promise<DownloadState | undefined> {
    return this.#read(id);
  }

  /** Ends as soon as the download runs. One that failed goes on where it broke. */
  async start(id: string, files: readonly RemoteFile[]): Promise<void> {
    const state: StoredDownload = {
      status: 'downloading',
      bytesDownloaded: 0,
      totalBytes: files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
      files: [...files],
      owner: randomUUID(),
      seen: Date.now(),
    };
    let isTaken = false;
    await changeFile(this.#recordOf(id), 0o600, (text) => {
      const status = withoutDead(parse(text))?.status;
      isTaken = status === 'downloading' || status === 'completed';
      return isTaken ? undefined : JSON.stringify(state);
    });
    if (isTaken) return;
    const stop = new AbortController();
    const running = { stop, state, ended: this.#run(id, state, stop) };
    this.#running.set(id, running);
  }

  /** Stops the download and deletes what has arrived. */
  async cancel(id: string): Promise<void> {
    const running = this.#running.get(id);
    if (running) {
      running.state.status = 'cancelled';
      running.stop.abort();
      await running.ended;
      return;
    }
    const status = (await this.#read(id))?.status;
    if (status === 'failed') await this.remove(id);
    // The server that downloads finds this and cleans up.
    if (status === 'downloading') {
      await this.#note(id, (stored) => ({ ...stored, status: 'cancelled' }));
    }
  }

  async remove(id: string): Promise<void> {
    await rm(this.folderOf(id), { recursive: true, force: true, maxRetries: 3 });
  }

  /** What runs can be taken up again later. */
  async close(): Promise<void> {
    const running = [...this.#running.values()];
    for (const { stop } of running) stop.abort();
    await Promise.all(running.map(({ ended }) => ended));
  }

  #recordOf(id: string): string {
    return join(this.folderOf(id), RECORD);
  }

  async #read(id: string): Promise<StoredDownload | undefined> {
    const running = this.#running.get(id);
    return running?.state ?? withoutDead(parse(await readTextFile(this.#recordOf(id))));
  }

  async #note(id: string, change: (stored: StoredDownload) => StoredDownload | undefined) {
    await changeFile(this.#recordOf(id), 0o600, (text) => {
      const stored = parse(text);
      const changed = stored && change(stored);
      return changed && JSON.stringify(changed);
    });
  }

  async #run(id: string, state: StoredDownload, stop: AbortController): Promise<void> {
    let noted = { bytes: 0, time: performance.now() };
    const timer = setInterval(() => {
      const now = performance.now();
      const speed = ((state.bytesDownloaded - noted.bytes) * 1_000) / (now - noted.time);
      // The first number counts what was there before.
      if (noted.bytes > 0) state.speedBps = smooth(state.speedBps, speed);
      noted = { bytes: state.bytesDownloaded, time: now };
      void this.#note(id, (stored) => {
        if (state.status !== 'downloading') return undefined;
        const isMine = stored.owner === state.owner;
        if (isMine && stored.status === 'downloading') return { ...state, seen: Date.now() };
        if (isMine) state.status = 'cancelled';
        stop.abort();
        return undefined;
      }).catch(() => undefined);
    }, NOTE_EVERY_MS);
    try {
      await this.#fetchAll(id, state, stop.signal);
      state.status = 'completed';
    } catch (error) {
      if (state.status !== 'cancelled') {
        state.status = 'failed';
        state.error = stop.signal.aborted ? INTERRUPTED : reasonOf(error);
      }
    } finally {
      clearInterval(timer);
      delete state.speedBps;
      if (state.status === 'cancelled') await this.remove(id).catch(() => undefined);
      else await this.#note(id, (stored) => keepOwners(stored, state)).catch(() => undefined);
      this.#running.delete(id);
    }
  }

  async #fetchAll(id: string, state: StoredDownload, signal: AbortSignal): Promise<void> {
    const folder = this.folderOf(id);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    let before = 0;
    for (const file of state.files) {
      const path = join(folder, file.name);
      await needSpace(folder, state.totalBytes - before - (await arrivedBytes(path)));
      await downloadFile(file, path, {
        headers: await this.#headers(file.url),
        signal,
        onBytes: (bytes) => (state.bytesDownloaded = before + bytes),
      });
      before += file.sizeBytes;
    }
  }
}

/** A folder that somebody else has put there has no id. */
function idOf(folder: string): string | undefined {
  try {
    const id = decodeURIComponent(folder);
    return encodeURIComponent(id) === folder ? id : undefined;
  } catch {
    return undefined;
  }
}

const INTERRUPTED = '开始下载的窗口已关闭，下载中断了。重试时接着下载。';

function reasonOf(error: unknown): string {
  return error instanceof DownloadError ? error.message : `下载失败：${messageOf(error)}`;
}

/** The speed of one second says little about the next minutes. */
function smooth(before: number | undefined, now: number): number {
  return Math.round(before === undefined ? now : before * 0.7 + now * 0.3);
}

async function needSpace(folder: string, bytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize >= bytes) return;
  const [needed, free] = [bytes, bavail * bsize].map(formatByteCount);
  throw new DownloadError(`磁盘空间不足：需要 ${needed}，只剩 ${free}。`);
}

/** A server that seemed dead may have slept; by then another one has taken its place. */
function keepOwners(stored: StoredDownload, state: StoredDownload): StoredDownload | undefined {
  return stored.owner === state.owner ? state : undefined;
}

function parse(text: string | undefined): StoredDownload | undefined {
  try {
    return text === undefined ? undefined : (JSON.parse(text) as StoredDownload);
  } catch {
    return undefined;
  }
}

function withoutDead(stored: StoredDownload | undefined): StoredDownload | undefined {
  const isDead = stored?.status === 'downloading' && Date.now() - stored.seen > DEAD_AFTER_MS;
  return isDead ? { ...stored, status: 'failed', error: INTERRUPTED } : stored;
}
