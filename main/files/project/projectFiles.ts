/** A window reaches files only below the folders it was given, and never by a path of its own. */
import type { BigIntStats } from 'node:fs';
import { lstat, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import {
  isSameFile,
  NotPlainFileError,
  openPlainFile,
} from '../../../agent-server/config/plainFile.ts';
import { MAX_DOCUMENT_BYTES, type ProjectFileContent } from '../../../shared/files.ts';
import { isMediaName, mimeTypeForName } from '../../../shared/mediaTypes.ts';
import { contentTypeForName, isSafeFileName } from './names.ts';
import { authorizedRoot, folderBelow, isRealPath } from './roots.ts';

/** What a window sent to name a file; none of it has been looked at. */
export interface FileAddress {
  readonly windowId: number;
  readonly root: string;
  readonly parts: readonly string[];
  readonly name: string;
}

interface ProjectFile {
  readonly root: string;
  readonly path: string;
  readonly type: string;
  readonly size: number;
  readonly status: BigIntStats;
}

const LEGACY_OFFICE = 'legacy-office';
const changed = () => new Error('文件已更改');

function typeOf(name: string): string {
  const type = contentTypeForName(name) ?? mimeTypeForName(name);
  if (type) return type;
  if (/\.(?:doc|ppt|xls)$/i.test(name)) return LEGACY_OFFICE;
  throw new Error('不支持此类型的文件');
}

/** Asks the window's grants anew each time, so one that has ended counts at once. */
export async function resolveFile(address: FileAddress): Promise<ProjectFile> {
  const { windowId, parts, name } = address;
  const root = address.root ? await authorizedRoot(windowId, address.root) : null;
  if (root === null || !isSafeFileName(name)) throw new Error('目录未授权');
  const type = typeOf(name);
  const path = join(await folderBelow(root, parts), name);
  const status = await lstat(path, { bigint: true });
  // A second name could lie outside every folder that the window was given.
  if (!status.isFile() || status.nlink !== 1n || !(await isRealPath(path))) {
    throw new Error('无法引用此文件');
  }
  return { root, path, type, size: Number(status.size), status };
}

export function assertMediaName(name: unknown): void {
  if (typeof name !== 'string' || !isMediaName(name)) throw new Error('不支持的媒体格式');
}

type Purpose = 'read' | 'copy' | 'media';

function assertFits({ path, type, size }: ProjectFile, purpose: Purpose): void {
  if (purpose === 'copy') return;
  if (type === LEGACY_OFFICE) throw new Error('请使用本地 Office 打开旧版格式');
  if (purpose === 'media') assertMediaName(path);
  else if (size > MAX_DOCUMENT_BYTES) throw new Error('文件超过 16 MB');
}

/** Opens the very file that was resolved. The caller closes it. */
export async function openChecked(
  address: FileAddress,
  purpose: Purpose,
): Promise<ProjectFile & { file: FileHandle }> {
  const resolved = await resolveFile(address);
  assertFits(resolved, purpose);
  const { root, path } = resolved;
  const { file, status } = await openPlainFile(path).catch((error: unknown) => {
    throw error instanceof NotPlainFileError ? changed() : error;
  });
  try {
    const isSame = isSameFile(status, resolved.status) && status.size === resolved.status.size;
    const isStillGiven = (await authorizedRoot(address.windowId, root)) === root;
    if (!isSame || !isStillGiven || !(await isRealPath(path))) throw changed();
    return { ...resolved, file };
  } catch (error) {
    await file.close();
    throw error;
  }
}

export async function readProjectFile(address: FileAddress): Promise<ProjectFileContent> {
  const { file, path, type, size } = await openChecked(address, 'read');
  try {
    const bytes = new Uint8Array(size);
    for (let offset = 0; offset < size;) {
      const { bytesRead } = await file.read(bytes, offset, size - offset, offset);
      if (bytesRead === 0) throw changed();
      offset += bytesRead;
    }
    return { name: address.name, path, type, bytes };
  } finally {
    await file.close();
  }
}
