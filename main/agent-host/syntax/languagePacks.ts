/*
 * Installs, removes and runs syntax checkers, which are downloaded as gzipped programs and kept in
 * the `language-packs` folder of the user data. runLanguagePack finds the pack for a file
 * extension, marks it as in use, runs the action and releases it. The length and SHA-256 of a pack
 * come from the shared list, and the bytes are held against them both after a download and at each
 * reading from the disk.
 */
import { hash } from 'node:crypto';
import { mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { rm } from '../../../agent-server/config/busyFiles.ts';
import type { LanguagePackResult } from '../../../shared/files.ts';
import { findLanguagePack, type LanguagePack } from '../../../shared/languagePacks.ts';
import { fetchPublished } from '../../cloud/catalogs/published.ts';
import { writeFileAtomically } from '../../lib/atomicWrite.ts';
import { runSyntaxCheck } from './syntaxCheck.ts';

const MAX_TEXT_LENGTH = 512_000;
const MAX_PROGRAM_BYTES = 20 * 1024 * 1024;
const DOWNLOAD_LIMIT_MS = 30_000;

/**
 * Compares by identity, so it relies on findLanguagePack answering the same object for each
 * extension of a pack.
 */
const languagePacksInUse = new Set<LanguagePack>();

/**
 * With the digest in its name, a new version is written beside the old one and not over it.
 */
const fileName = ({ kind, digest }: LanguagePack) => `${kind}-${digest}.bin`;

function isPublished({ size, digest }: LanguagePack, bytes: Buffer): boolean {
  return bytes.length === size && hash('sha256', bytes) === digest;
}

/** Checked at every reading: what is answered here is run. */
async function loadPack(folder: string, pack: LanguagePack): Promise<Buffer> {
  const path = join(folder, fileName(pack));
  // A file of another size is not even read into memory.
  const bytes = (await stat(path)).size === pack.size && (await readFile(path));
  if (!bytes || !isPublished(pack, bytes)) throw new Error('请重新安装检查包');
  return bytes;
}

async function fetchPack(pack: LanguagePack): Promise<Buffer> {
  const path = `/orvane/updates/win-x64/languages/${pack.digest}.bin`;
  const reply = await fetchPublished(path, DOWNLOAD_LIMIT_MS);
  if (!reply?.ok || reply.headers.get('Content-Length') !== String(pack.size)) {
    // Cancelling the unread body releases the connection.
    await reply?.body?.cancel();
    throw new Error('检查包下载异常');
  }
  const bytes = Buffer.from(await reply.arrayBuffer());
  if (!isPublished(pack, bytes)) throw new Error('检查包校验失败');
  return bytes;
}

/** Deletes the files of all versions of the pack, but for the file `kept`. */
async function deleteFiles(folder: string, { kind }: LanguagePack, kept?: string): Promise<void> {
  const isOfKind = new RegExp(`^${kind}-[0-9a-f]{64}\\.bin$`);
  const names = (await readdir(folder)).filter((name) => isOfKind.test(name) && name !== kept);
  await Promise.all(names.map((name) => rm(join(folder, name), { force: true })));
}

async function install(folder: string, pack: LanguagePack): Promise<LanguagePackResult> {
  await mkdir(folder, { recursive: true });
  // The download is awaited before the write begins, so a failed one leaves the installed file as
  // it was. Older versions go only once the new file is in place.
  await writeFileAtomically(join(folder, fileName(pack)), await fetchPack(pack));
  await deleteFiles(folder, pack, fileName(pack));
  return { installed: true };
}

async function remove(folder: string, pack: LanguagePack): Promise<LanguagePackResult> {
  // Reading a folder that does not exist would fail, and a pack may be removed before any was
  // installed.
  await mkdir(folder, { recursive: true });
  await deleteFiles(folder, pack);
  return { installed: false };
}

async function check(
  folder: string,
  pack: LanguagePack,
  extension: string,
  text: unknown,
): Promise<LanguagePackResult> {
  if (typeof text !== 'string' || text.length > MAX_TEXT_LENGTH) {
    throw new Error('文件超过语法检查范围');
  }
  const bytes = await loadPack(folder, pack);
  // Unpacking fails beyond this bound, so a small file cannot fill the memory.
  const program = await promisify(gunzip)(bytes, { maxOutputLength: MAX_PROGRAM_BYTES });
  return { installed: true, issues: await runSyntaxCheck(program.toString(), extension, text) };
}

/**
 * A Map finds only these three names; a plain object would also answer to `constructor`.
 */
const actions = new Map(Object.entries({ install, remove, check }));

/** One action at a time for each pack; its status is told meanwhile too. */
export async function runLanguagePack(
  userData: string,
  action: string,
  extension: string,
  text?: unknown,
): Promise<LanguagePackResult> {
  const pack = findLanguagePack(extension);
  if (!pack) throw new Error('文件类型不支持');
  const folder = join(userData, 'language-packs');
  if (action === 'status') {
    // A file that is absent and one that fails the check both count as not installed.
    return { installed: await loadPack(folder, pack).then(Boolean, () => false) };
  }
  if (languagePacksInUse.has(pack)) throw new Error('检查包正在使用中');
  const run = actions.get(action);
  if (!run) throw new Error('操作无效');
  // No await lies between the look-up above and this line, so two calls cannot both get past it.
  languagePacksInUse.add(pack);
  try {
    return await run(folder, pack, extension, text);
  } finally {
    languagePacksInUse.delete(pack);
  }
}
