/*
 * Checks what the cloud service says of a file and unpacks a download. `openDownload` joins the
 * pieces, parses the answer and passes its record through `toListedFile`; bytes are handed on only
 * when the id is the one asked for and the lengths agree with the stated size.
 */
import { isLibraryFileName, type LibraryFile } from '../../../shared/library.ts';
import { isObject } from '../../../shared/jsonObject.ts';

const LARGEST_FILE_BYTES = 10 * 1024 * 1024;

export type ListedFile = Pick<LibraryFile, 'id' | 'name' | 'size' | 'createdAt'>;

export const isFileId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\da-f]{32}$/.test(value);

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);

/** Answers nothing for a record whose file could not be read. */
export function toListedFile(record: unknown): ListedFile | undefined {
  // Anything but an object becomes an empty one, whose missing fields fail the checks below.
  const { id, name, size, createdAt } = isObject(record) ? record : {};
  const isSound = isFileId(id) && isLibraryFileName(name) && isWhole(size) && isWhole(createdAt);
  return isSound && size >= 1 && size <= LARGEST_FILE_BYTES
    ? { id, name, size, createdAt }
    : undefined;
}

/** A file as the service sends it: a JSON text that holds it as base64. */
export function openDownload(
  pieces: readonly Uint8Array[],
  id: string,
): { file: ListedFile; bytes: Buffer } {
  const answer: unknown = JSON.parse(Buffer.concat(pieces).toString());
  const record = isObject(answer) && answer['success'] === true ? answer['data'] : undefined;
  const file = toListedFile(record);
  const base64 = isObject(record) ? record['base64'] : undefined;
  if (file?.id === id && typeof base64 === 'string') {
    const bytes = Buffer.from(base64, 'base64');
    // Padded base64 has 4 characters for each 3 bytes begun: 4 bytes need 8. Decoding skips
    // characters that are not base64, so the length of the text is compared as well.
    const isWholeFile = base64.length === 4 * Math.ceil(file.size / 3);
    if (isWholeFile && bytes.length === file.size) return { file, bytes };
  }
  throw new Error('云文件校验失败，请刷新后重试。');
}
