/** The files of this computer that people let go to a connected service. */
import { realpath } from 'node:fs/promises';
import { extname } from 'node:path';
import { openPlainFile } from '../../agent-server/config/plainFile.ts';
import { hasServiceDoubles } from '../cloud/serviceOrigin.ts';

const MAX_PATH_LENGTH = 1_500;

/** Why a file does not go out, each with what its service says then. */
interface Refusals {
  /** Said of what is no absolute path on a drive of this computer. */
  path: string;
  /** Said of a missing file, one of another kind, and one in a folder that is to stay hidden. */
  type: string;
  /** Empty, too large or no regular file. */
  size: string;
  /** Somebody wrote to it while it was read. */
  changed: string;
}

export interface LocalFileRules {
  /** The largest size in bytes for each ending that may go out, in lower case with its dot. */
  limits: ReadonlyMap<string, number>;
  refusals: Refusals;
}

export const extensionOf = (path: string) => extname(path).toLowerCase();

/** False for a network share and a stream behind a file's name; `anyRoot` needs no drive letter. */
export function isLocalPath(path: unknown, anyRoot = hasServiceDoubles): path is string {
  if (typeof path !== 'string' || path.length > MAX_PATH_LENGTH) return false;
  const rest = /^[a-z]:(?=[/\\])/i.test(path) ? path.slice(2) : anyRoot ? path : '';
  return /^(?:\/(?!\/)|\\(?!\\))[^:\p{Cc}]*$/u.test(rest);
}

const isHidden = (path: string) => path.split(/[/\\]/).some((part) => part.startsWith('.'));

/** Where the path really leads, so that the user can be asked about the very file that will go. */
export async function locateLocalFile(
  path: unknown,
  { limits, refusals }: LocalFileRules,
): Promise<string> {
  if (!isLocalPath(path)) throw new Error(refusals.path);
  const real = await realpath(path).catch(() => '');
  if (!isLocalPath(real) || isHidden(real) || !limits.has(extensionOf(real))) {
    throw new Error(refusals.type);
  }
  return real;
}

/** Reads a file that `locateLocalFile` has found. */
export async function readLocalFile(
  path: string,
  { limits, refusals }: LocalFileRules,
): Promise<Buffer> {
  const { file, status } = await openPlainFile(path, { allowHardLinks: true }).catch(() => {
    throw new Error(refusals.size);
  });
  try {
    const size = Number(status.size);
    if (size === 0 || size > (limits.get(extensionOf(path)) ?? 0)) throw new Error(refusals.size);
    // A folder on the way may have become a link since the user was asked.
    if ((await realpath(path)) !== path) throw new Error(refusals.changed);
    const bytes = Buffer.alloc(size + 1);
    let length = 0;
    while (length < bytes.length) {
      const { bytesRead } = await file.read(bytes, length, bytes.length - length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    if (length !== size) throw new Error(refusals.changed);
    return bytes.subarray(0, size);
  } finally {
    await file.close();
  }
}

const startsWith = (bytes: Buffer, text: string, at = 0) =>
  bytes.toString('latin1', at, at + text.length) === text;

const signatures: Record<string, (bytes: Buffer) => boolean> = {
  'image/png': (bytes) => startsWith(bytes, '\x89PNG\r\n\x1A\n'),
  'image/jpeg': (bytes) => startsWith(bytes, '\xFF\xD8\xFF'),
  'image/gif': (bytes) => startsWith(bytes, 'GIF87a') || startsWith(bytes, 'GIF89a'),
  'image/bmp': (bytes) => startsWith(bytes, 'BM'),
  'image/webp': (bytes) => startsWith(bytes, 'RIFF') && startsWith(bytes, 'WEBP', 8),
};

/** What the first bytes say, whatever the file is called. */
export function pictureTypeOf(bytes: Buffer): string | undefined {
  return Object.keys(signatures).find((type) => signatures[type]?.(bytes));
}
