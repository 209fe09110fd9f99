/** The makers' command-line tools: downloaded at first use, checked before each. */
import { createHash, hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { app } from 'electron';
import type { JSZipObject } from 'jszip';
import { rename } from '../../../../agent-server/config/busyFiles.ts';
import { unpackEntry } from '../../../../shared/zipEntries.ts';
import { hasServiceDoubles } from '../../../cloud/serviceOrigin.ts';
import { SingleFlight } from '../../../lib/singleFlight.ts';
import { readWithin, requestOutside } from '../../outsideRequests.ts';
import type { OfficeCliId } from '../officeConnectors.ts';
import { officeCliDownload } from './officeCliDownloads.ts';

/**
 * Given to the request of each mirror anew, so it does not bound the whole search through the
 * mirrors.
 */
const DOWNLOAD_LIMIT_MS = 90_000;
/**
 * 83,886,080 bytes. It bounds the package as well as the program unpacked from it, since a small
 * zip can hold a large file.
 */
const LARGEST_TOOL_BYTES = 80 * 2 ** 20;

/** The tools exist for one system; doubles of them run on each. */
export function assertToolsRunOn(platform: string, arch: string, areDoubles: boolean): void {
  if (areDoubles || (platform === 'win32' && arch === 'x64')) return;
  throw new Error('此本地连接器当前支持 Windows x64。');
}

async function digestOf(path: string): Promise<string> {
  // Streamed, so that checking an installed tool does not load it into memory whole.
  const digest = createHash('sha256');
  await pipeline(createReadStream(path), digest);
  return digest.digest('hex');
}

async function isInstalled(executable: string, digestFile: string): Promise<boolean> {
  try {
    // Compares with the digest of the program noted at installation, not with that of the package.
    // If either file is missing, the tool counts as not installed.
    return (await readFile(digestFile, 'utf8')) === (await digestOf(executable));
  } catch {
    return false;
  }
}

async function download(mirror: string, digest: string): Promise<Buffer> {
  const response = await requestOutside(new URL(mirror), {
    timeoutMs: DOWNLOAD_LIMIT_MS,
    redirect: 'follow',
  });
  // A missing length reads as 0 and passes here; `readWithin` then applies the limit to the body
  // itself.
  if (!response.ok || Number(response.headers.get('Content-Length')) > LARGEST_TOOL_BYTES) {
    await response.body?.cancel();
    throw new Error('无法从官方地址下载工具。');
  }
  const archive = await readWithin(response, LARGEST_TOOL_BYTES);
  if (!archive) throw new Error('官方工具包的大小无效。');
  // Checked over the whole zip before anything in it is unpacked.
  if (hash('sha256', archive) !== digest) throw new Error('官方工具包的校验值不匹配。');
  return archive;
}

async function downloadFromAny(mirrors: readonly string[], digest: string): Promise<Buffer> {
  for (const mirror of mirrors) {
    // The reason of a single failure is dropped and the next mirror is tried. An empty list goes
    // straight to the error below.
    const archive = await download(mirror, digest).catch(() => undefined);
    if (archive) return archive;
  }
  throw new Error('官方 CLI 下载或校验未完成，请检查网络后重试。');
}

function holds({ name, unsafeOriginalName = name }: JSZipObject, executable: string): boolean {
  // JSZip cleans the names that it loads, so `a/../lark.exe` would look harmless in `name`. The
  // original name is judged instead.
  const parts = unsafeOriginalName.split('/');
  const isPlain = /^(?!\/)[\w./-]+$/.test(unsafeOriginalName) && !parts.includes('..');
  return isPlain && parts.at(-1) === executable;
}

export async function unpackExecutable(archive: Buffer, executable: string): Promise<Buffer> {
  const { default: JSZip } = await import('jszip');
  const { files } = await JSZip.loadAsync(archive);
  const [entry, ...others] = Object.values(files).filter((file) => holds(file, executable));
  // Two programs of the same name are refused like none, as nothing tells which one is meant.
  if (!entry || others.length > 0) throw new Error('官方工具包缺少可执行文件。');
  const pieces = await unpackEntry(entry, { bytes: LARGEST_TOOL_BYTES });
  // When nothing was unpacked the buffer is empty, and the check for `MZ`, with which Windows
  // programs begin, refuses it.
  const program = Buffer.concat(pieces ?? []);
  if (program.toString('latin1', 0, 2) !== 'MZ') throw new Error('官方工具的格式无效。');
  return program;
}

/**
 * Keyed by connector, because two installations of one tool at once would write the same `.new`
 * file.
 */
const installations = new SingleFlight<OfficeCliId, string>();

/** Answers where the tool lies. One that was changed since its installation is installed anew. */
export function installOfficeCli(connector: OfficeCliId): Promise<string> {
  return installations.run(connector, async () => {
    assertToolsRunOn(process.platform, process.arch, hasServiceDoubles);
    const { executable, mirrors, digest } = officeCliDownload(connector);
    if (!/^[0-9a-f]{64}$/.test(digest)) throw new Error('此版本未设置官方工具的地址和校验值。');
    // Named after the package, so a build with another digest installs beside the old tool and not
    // over it.
    const folder = join(app.getPath('userData'), 'office-tools', digest);
    const path = join(folder, executable);
    const digestFile = join(folder, 'sha256');
    if (await isInstalled(path, digestFile)) return path;
    const program = await unpackExecutable(await downloadFromAny(mirrors, digest), executable);
    await mkdir(folder, { recursive: true });
    // Written under another name and then renamed, so that a broken-off write does not leave half
    // a program at `path`.
    await writeFile(`${path}.new`, program, { mode: 0o755 });
    await rename(`${path}.new`, path);
    // Noted last: after an interruption before this line `isInstalled` finds no fitting digest,
    // and the next call installs anew.
    await writeFile(digestFile, hash('sha256', program));
    return path;
  });
}
