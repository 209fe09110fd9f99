import { access, chmod, chown, constants, open, readFile, stat } from 'node:fs/promises';
import { copyDownloadMark, replaceFile } from '../../config/changeFile.ts';
import { realPath } from './places.ts';
import { READ_LIMIT_BYTES, readBytes } from './readBytes.ts';

/** The folder takes no new file or not its owner, or the file cannot leave its place. */
const FIXED = new Set(['EACCES', 'EBUSY', 'EPERM', 'EROFS']);

export const codeOf = (error: unknown): string | undefined =>
  (error as NodeJS.ErrnoException | undefined)?.code;

/** Makes the last check of a change that was worked out from the content `before`. */
export const unlessSavedMeanwhile =
  (file: string, before: Buffer, limitBytes?: number) => async (): Promise<void> => {
    if (before.equals(await readBytes(file, limitBytes))) return;
    throw new Error(`Another program saved ${file} meanwhile. Read it again.`);
  };

/**
 * Replaces the content of a file that keeps its rights, its owner and all links to it. At every
 * moment it is the old one or the new one, also after a crash or on a full disk. `lastCheck` runs
 * right before; its failure leaves the file as it is.
 */
export async function replaceExisting(
  file: string,
  bytes: Uint8Array,
  lastCheck?: () => Promise<void>,
): Promise<void> {
  const real = await realPath(file);
  const found = await stat(real);
  if (!found.isFile()) throw new Error(`${file} is not a file.`);
  // A rename would replace a write-protected file without a word.
  await access(real, constants.W_OK);
  if (found.nlink <= 1) {
    try {
      await replaceFile(real, 0o600, bytes, async (beside) => {
        await chown(beside, found.uid, found.gid);
        await copyDownloadMark(real, beside);
        await chmod(beside, found.mode & 0o777);
        await lastCheck?.();
      });
      return;
    } catch (error) {
      if (!FIXED.has(codeOf(error) ?? '')) throw error;
    }
  }
  await lastCheck?.();
  const isKept = found.size <= READ_LIMIT_BYTES;
  const before = isKept ? await readFile(real).catch(() => undefined) : undefined;
  try {
    await writeOver(real, bytes);
  } catch (error) {
    if (before) await writeOver(real, before).catch(() => undefined);
    throw error;
  }
}

/** Never empties the file first, as opening it for writing would. */
async function writeOver(file: string, bytes: Uint8Array): Promise<void> {
  const opened = await open(file, constants.O_WRONLY);
  try {
    await opened.writeFile(bytes);
    await opened.truncate(bytes.length);
    await opened.sync();
  } finally {
    await opened.close();
  }
}
