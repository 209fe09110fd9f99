/** Writes an edited document over the one that was read, or beside it. Never half of one. */
import { hash, randomUUID } from 'node:crypto';
import { constants, type BigIntStats } from 'node:fs';
import { access, chown, copyFile, link } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse } from 'node:path';
import { rename, rm } from '../../../agent-server/config/busyFiles.ts';
import { copyDownloadMark } from '../../../agent-server/config/changeFile.ts';
import { NotPlainFileError, openPlainFile } from '../../../agent-server/config/plainFile.ts';
import { hasCodeLanguage } from '../../../shared/codeLanguages.ts';
import {
  MAX_DOCUMENT_BYTES,
  type SaveDocumentRequest,
  type SaveDocumentResult,
} from '../../../shared/files.ts';
import { writeNewFile } from '../../lib/atomicWrite.ts';
import { isMissing } from '../../lib/checks.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { SerialQueue } from '../../lib/serialQueue.ts';
import { hasSameExtension } from './copies.ts';
import { resolveFile } from './projectFiles.ts';
import { isRealPath } from './roots.ts';

const DOCUMENT = /\.(?:md|markdown|txt|csv|tsv|json|docx|xlsx|pptx)$/i;
const SEPARATOR = /[\\/:]/;

const modified = () => new Error('原文件已被修改，请另存副本或重新读取。');

function assertRequest(request: unknown): void {
  const { name, bytes, digest } = isObject(request) ? request : {};
  const isValid =
    typeof name === 'string' &&
    (DOCUMENT.test(name) || hasCodeLanguage(name)) &&
    !SEPARATOR.test(name) &&
    bytes instanceof Uint8Array &&
    bytes.length <= MAX_DOCUMENT_BYTES &&
    typeof digest === 'string' &&
    /^[0-9a-f]{64}$/.test(digest);
  if (!isValid) throw new Error('文件类型无效或超过 16 MB。');
}

async function assertPlace(path: string, fitsName: boolean): Promise<void> {
  const isPlain = isAbsolute(path) && !SEPARATOR.test(basename(path));
  if (!fitsName || !isPlain || !(await isRealPath(dirname(path)))) {
    throw new Error('请使用原文件格式并选择普通目录。');
  }
}

/** The file still holds what the edit started from, and may be written. */
async function verifyOriginal(path: string, digest: string): Promise<BigIntStats> {
  const { file, status } = await openPlainFile(path).catch((error: unknown) => {
    throw error instanceof NotPlainFileError ? modified() : error;
  });
  try {
    // A rename would replace a write-protected file without a word.
    await access(path, constants.W_OK);
    if (status.size > MAX_DOCUMENT_BYTES || !(await isRealPath(path))) throw modified();
    if (hash('sha256', await file.readFile()) !== digest) throw modified();
    return status;
  } finally {
    await file.close();
  }
}

/** `place` gives the complete file its name; the temporary one is gone afterwards in any case. */
async function writeBeside(
  path: string,
  bytes: Uint8Array,
  mode: number,
  place: (temporary: string) => Promise<void>,
): Promise<void> {
  const temporary = join(dirname(path), `.orvane-${randomUUID()}.tmp`);
  try {
    await writeNewFile(temporary, bytes, mode);
    await place(temporary);
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}

async function saveOver(
  locate: () => Promise<string>,
  { name, bytes, digest }: SaveDocumentRequest,
): Promise<void> {
  const path = await locate();
  await assertPlace(path, basename(path) === name);
  const { mode, uid, gid } = await verifyOriginal(path, digest);
  await writeBeside(path, bytes, Number(mode & 0o777n), async (temporary) => {
    // In a shared folder the group decides who else may open the file, also that of somebody else.
    await chown(temporary, Number(uid), Number(gid))
      .catch(() => chown(temporary, -1, Number(gid)))
      .catch(() => undefined);
    await copyDownloadMark(path, temporary);
    if ((await locate()) !== path) throw new Error('文件位置已变更。');
    await verifyOriginal(path, digest);
    await rename(temporary, path);
  });
}

async function saveCopy(path: string, { name, bytes }: SaveDocumentRequest): Promise<void> {
  await assertPlace(path, hasSameExtension(path, name));
  // Both ways fail when the name is taken. Memory sticks and some shares know no links.
  await writeBeside(path, bytes, 0o600, (temporary) =>
    link(temporary, path).catch(() => copyFile(temporary, path, constants.COPYFILE_EXCL)),
  );
}

/** Two windows that save one file at once would both find it unchanged. */
const saves = new SerialQueue();

/** `pickedPath` is that of a file that the user handed to the window, or empty. */
export async function saveDocumentBack(
  windowId: number,
  request: SaveDocumentRequest,
  pickedPath: string,
  chooseCopyPath: (suggestedName: string, extension: string) => Promise<string | undefined>,
): Promise<SaveDocumentResult> {
  assertRequest(request);
  const { project, name } = request;
  // A copy asks nothing of the original: it is the way out when that is gone or out of reach.
  if (request.copy || !(project || pickedPath)) {
    const { name: stem, ext } = parse(name);
    const path = await chooseCopyPath(`${stem} - 副本${ext}`, ext.slice(1));
    if (!path) return 'cancelled';
    await saveCopy(path, request);
    return 'copy';
  }
  const locate = async () =>
    project
      ? (await resolveFile({ windowId, root: project.root, parts: project.parts, name })).path
      : pickedPath;
  await saves
    .add(() => saveOver(locate, request))
    .catch((error: unknown) => {
      throw isMissing(error) ? modified() : error;
    });
  return 'saved';
}
