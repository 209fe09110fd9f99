/** The local tools of the skill `media-operations`. Its instructions name the archive and its hash. */
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { lstat, mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { JSZipObject } from 'jszip';
import { rename, rm } from '../../../agent-server/config/busyFiles.ts';
import { unpackEntry } from '../../../shared/zipEntries.ts';
import { serviceOrigin } from '../serviceOrigin.ts';
import { fetchPublished } from './published.ts';
import { fetchSkillCatalog } from './skills.ts';

const SKILL_UPDATE_BASE_PATH = '/orvane/updates/win-x64/skills/';
const DOWNLOAD_TIMEOUT_MS = 120_000;
/**
 * Bounds the compressed download; the unpacked total has its own limit below, since a small
 * archive can expand to far more than its own size.
 */
const LARGEST_ARCHIVE_BYTES = 16 * 1024 * 1024;
const LARGEST_UNPACKED_BYTES = 64 * 1024 * 1024;

const platforms = ['xhs', 'wx', 'dy'];
const topFolders = [...platforms.map((platform) => `${platform}-creator`), 'node_modules'];
/**
 * Eleven paths: three files for each of the three platforms, such as `wx-creator/bin/wx.js`, and
 * two package manifests. They serve as the sign of a whole installation, so a file the tools
 * cannot do without belongs here.
 */
const mediaSkillRequiredFiles = [
  ...platforms.flatMap((platform) =>
    ['SKILL.md', `bin/${platform}.js`, 'lib/publish.js'].map(
      (file) => `${platform}-creator/${file}`,
    ),
  ),
  'node_modules/playwright-core/package.json',
  'node_modules/qrcode/package.json',
];

/**
 * Uses `lstat`, which does not follow links, so a symbolic link in place of a required file counts
 * as missing, just like an empty file or one that cannot be read.
 */
async function isComplete(folder: string): Promise<boolean> {
  const found = await Promise.all(
    mediaSkillRequiredFiles.map((file) => lstat(join(folder, file)).catch(() => undefined)),
  );
  return found.every((file) => file?.isFile() && file.size > 0);
}

async function download(path: string): Promise<Buffer> {
  const failed = new Error('媒体运营发布包下载失败');
  const reply = await fetchPublished(path, DOWNLOAD_TIMEOUT_MS);
  if (!reply?.ok || !reply.body) throw failed;
  const reader = reply.body.getReader();
  try {
    // Only an early exit: without the header `Number(null)` is 0 and passes, so the loop below
    // counts the bytes that really arrive.
    if (Number(reply.headers.get('Content-Length')) > LARGEST_ARCHIVE_BYTES) throw failed;
    const pieces: Uint8Array[] = [];
    // Leaves the loop normally only when the pieces exceed the limit; a body of exactly 16 MiB
    // still gets another read, which reports `done`.
    for (let size = 0; size <= LARGEST_ARCHIVE_BYTES;) {
      const { done, value } = await reader.read().catch(() => Promise.reject(failed));
      if (done) return Buffer.concat(pieces);
      pieces.push(value);
      size += value.length;
    }
    throw new Error('媒体运营发布包过大');
  } finally {
    // Lets go of the connection when a limit or an error ends the reading early; after a complete
    // read it changes nothing.
    await reader.cancel().catch(() => undefined);
  }
}

/**
 * Accepts `xhs-creator/lib/publish.js`, but refuses `xhs-creator/../x`, `xhs-creator//x`, names
 * with a backslash or colon, and other top folders. A name that JSZip had to normalise differs
 * from `unsafeOriginalName` and is refused as well.
 */
function isSafeEntry({ name, unsafeOriginalName = name }: JSZipObject): boolean {
  const parts = name.split('/');
  const isPlain = (part: string) => !/^\.{0,2}$|[\\:]/.test(part);
  return name === unsafeOriginalName && topFolders.includes(parts[0] ?? '') && parts.every(isPlain);
}

async function unpack(archive: Buffer, folder: string): Promise<void> {
  const { default: JSZip } = await import('jszip');
  const { files } = await JSZip.loadAsync(archive).catch((cause: unknown) => {
    throw new Error('媒体运营发布包不完整', { cause });
  });
  const budget = { bytes: LARGEST_UNPACKED_BYTES };
  for (const entry of Object.values(files).filter(({ dir }) => !dir)) {
    if (!isSafeEntry(entry)) throw new Error('媒体运营发布包路径异常');
    const pieces = await unpackEntry(entry, budget);
    if (!pieces) throw new Error('媒体运营解压大小异常');
    const path = join(folder, entry.name);
    await mkdir(dirname(path), { recursive: true });
    // With `wx` an existing file is an error, so two entries that end up at the same path cannot
    // overwrite one another.
    await writeFile(path, pieces, { flag: 'wx' });
  }
}

/** The target comes into being only by a rename, so it is never half filled. */
async function install(archive: Buffer, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  // The stage lies beside the target so that the rename stays within one file system.
  const stage = await mkdtemp(join(dirname(target), 'stage-'));
  try {
    await unpack(archive, stage);
    if (!(await isComplete(stage))) throw new Error('媒体运营发布包不完整');
    await rename(stage, target).catch(async (error: unknown) => {
      // Another window may have been faster.
      if (!(await isComplete(target))) throw error;
    });
  } finally {
    // After a successful rename the stage is gone and `force` makes this a no-op; otherwise it
    // removes what was left behind.
    await rm(stage, { recursive: true, force: true });
  }
}

/** Whether the package of this revision is installed; unless `checkOnly`, it is made so first. */
export async function provideMediaPackage(
  home: string,
  revision: number,
  checkOnly: boolean,
): Promise<boolean> {
  const [skill] = await fetchSkillCatalog(['media-operations']);
  if (skill?.kind !== 'prompt' || skill.revision !== revision) {
    throw new Error('媒体运营已更新，请刷新技能市场');
  }
  const [name, digest] = /media-operations-([0-9a-f]{64})\.zip/.exec(skill.instructions) ?? [];
  const path = `${SKILL_UPDATE_BASE_PATH}${name}`;
  // Both conditions matter: without a match `path` ends in "undefined", and with one the
  // instructions must still name exactly this service's address.
  if (!digest || !skill.instructions.includes(serviceOrigin + path)) {
    throw new Error('媒体运营发布包地址无效');
  }
  const target = join(home, '.orvane', 'market', 'media-operations', digest.slice(0, 16));
  // Asked first: a folder that another install renames into place meanwhile is no damaged one.
  const exists = existsSync(target);
  if (exists && (await isComplete(target))) return true;
  // Comes before the damage check, so a mere query answers false for an incomplete folder instead
  // of throwing.
  if (checkOnly) return false;
  if (exists) throw new Error('媒体运营文件不完整，请先备份本机账号目录再修复');
  const archive = await download(path);
  if (hash('sha256', archive) !== digest) throw new Error('媒体运营发布包校验失败，请重试');
  await install(archive, target);
  return true;
}
