import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, stat, truncate, type FileHandle } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { rename, rm } from '../../config/busyFiles.ts';
import { isMissing } from '../../config/changeFile.ts';

/** A file of the model hub, with what the hub says of its content. */
export interface RemoteFile {
  url: string;
  /** The file's name on this computer. */
  name: string;
  sizeBytes: number;
  digest: { kind: 'sha256' | 'git'; hex: string };
}

/** Why a download ended; the user reads the message. */
export class DownloadError extends Error {}

export interface FileDownload {
  headers: Record<string, string>;
  signal: AbortSignal;
  /** Told how much of the file is on the disk. */
  onBytes: (bytes: number) => void;
}

/** How long to wait after each connection that brought nothing. */
const RETRY_WAITS_MS = [500, 1_000, 3_000, 8_000, 20_000];
const SILENCE_LIMIT_MS = 30_000;
const SPARE_BYTES = 1 << 20;

/** A fault of the connection: the next one goes on where this one broke. */
class Interrupted extends Error {}

/**
 * Fetches a file to `path`, where it appears only whole and checked. What has arrived stays beside
 * it, also after a failure, and is not fetched again.
 */
export async function downloadFile(
  file: RemoteFile,
  path: string,
  { headers, signal, onBytes }: FileDownload,
): Promise<void> {
  if ((await sizeOf(path)) === file.sizeBytes) return onBytes(file.sizeBytes);
  const part = partOf(path);
  let failures = 0;
  for (let size = await sizeOf(part); size < file.sizeBytes;) {
    onBytes(size);
    try {
      await receive(file, part, size, { headers, signal, onBytes });
    } catch (error) {
      signal.throwIfAborted();
      if (isDiskFull(error)) {
        // Without a little room nothing could be noted, not even this failure.
        const kept = Math.max(0, (await sizeOf(part)) - SPARE_BYTES);
        await truncate(part, kept).catch(() => undefined);
        throw new DownloadError('磁盘已满。腾出空间后重试，会接着下载。');
      }
      if (!(error instanceof Interrupted)) throw error;
    }
    const arrived = await sizeOf(part);
    failures = arrived > size ? 0 : failures + 1;
    size = arrived;
    if (size >= file.sizeBytes) break;
    const wait = RETRY_WAITS_MS[failures];
    if (wait === undefined) {
      const { host } = new URL(file.url);
      throw new DownloadError(`与 ${host} 的连接中断了。已下载的部分会保留，重试时接着下载。`);
    }
    await sleep(wait, undefined, { signal });
  }
  onBytes(file.sizeBytes);
  if (!(await isWhole(file, part, signal))) {
    await rm(part, { force: true });
    throw new DownloadError('下载的文件与模型库公布的校验值不符，已将它删除。请重试。');
  }
  await rename(part, path);
}

async function receive(
  file: RemoteFile,
  part: string,
  start: number,
  { headers, signal, onBytes }: FileDownload,
): Promise<void> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(), SILENCE_LIMIT_MS);
  let target: FileHandle | undefined;
  try {
    const response = await fetch(file.url, {
      headers: { ...headers, 'Accept-Encoding': 'identity', Range: `bytes=${start}-` },
      signal: AbortSignal.any([signal, silence.signal]),
    }).catch(interrupted);
    refuse(response);
    const continues = response.headers.get('content-range')?.startsWith(`bytes ${start}-`);
    target = await open(part, continues ? 'a' : 'w', 0o600);
    let size = continues ? start : 0;
    const reader = response.body!.getReader();
    for (;;) {
      const { value, done } = await reader.read().catch(interrupted);
      if (done) return;
      timer.refresh();
      await target.writeFile(value);
      size += value.byteLength;
      onBytes(Math.min(size, file.sizeBytes));
      // More than was announced can only be another file.
      if (size > file.sizeBytes) return void reader.cancel().catch(() => undefined);
    }
  } finally {
    clearTimeout(timer);
    await target?.close();
  }
}

function interrupted(cause: unknown): never {
  throw new Interrupted('The connection broke.', { cause });
}

function refuse({ status, ok }: Response): void {
  if (ok) return;
  if (status === 401 || status === 403) {
    throw new DownloadError('模型库拒绝了下载：这个模型需要先登录，并在它的页面上取得许可。');
  }
  if (status === 404) throw new DownloadError('模型库中已经没有这个文件。');
  if (status === 408 || status === 429 || status >= 500) throw new Interrupted(String(status));
  throw new DownloadError(`模型库返回错误（${status}）。`);
}

function isDiskFull(error: unknown): boolean {
  const code = error instanceof Error && 'code' in error ? error.code : '';
  return code === 'ENOSPC' || code === 'EDQUOT';
}

/** Where a file lies until it is whole. */
function partOf(path: string): string {
  return `${path}.part`;
}

export async function arrivedBytes(path: string): Promise<number> {
  return (await sizeOf(path)) || sizeOf(partOf(path));
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (isMissing(error)) return 0;
    throw error;
  }
}

async function isWhole(file: RemoteFile, path: string, signal: AbortSignal): Promise<boolean> {
  if ((await sizeOf(path)) !== file.sizeBytes) return false;
  const hash = hashOf(file);
  for await (const bytes of createReadStream(path, { signal, highWaterMark: 1 << 20 })) {
    hash.update(bytes as Buffer);
  }
  return hash.digest('hex') === file.digest.hex;
}

/** Small files are listed with the name that Git gives to their content. */
function hashOf({ digest, sizeBytes }: RemoteFile): Hash {
  if (digest.kind === 'sha256') return createHash('sha256');
  return createHash('sha1').update(`blob ${sizeBytes}\0`);
}
