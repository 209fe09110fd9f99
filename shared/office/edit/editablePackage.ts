import type { Document } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { type OfficePackage, openPackage, readXmlPart } from '../officePackage.ts';

export const NOTHING_TO_EDIT = '未找到可编辑内容，请使用本地 Office 打开。';
export const NO_CONTENT = '缺少文档内容。';
const NOT_PLAIN = '无法编辑带数字签名、宏或复杂路径的文件。';

/** Signatures, macros, and names that would not be written back as they were stored. */
const UNSAFE_NAME = /_xmlsignatures\/|vbaProject\.bin|^\/|[\\\uFFFD]/i;

function isPlainEntry({ name, unsafeOriginalName = name }: JSZip.JSZipObject): boolean {
  return name === unsafeOriginalName && !UNSAFE_NAME.test(name);
}

/** Of two entries with one name the zip library keeps one; the zip's last record counts both. */
function hasLostEntries(bytes: Uint8Array, kept: number): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  let at = bytes.length - 22;
  while (at > 0 && view.getUint32(at) !== 0x504b0506) at -= 1;
  const stored = view.getUint16(at + 10, true);
  // The largest number says that the count stands elsewhere.
  return stored !== 0xffff && stored > kept;
}

/** Refuses a package that could not be written back as it is. */
export async function openEditablePackage(bytes: Uint8Array): Promise<OfficePackage> {
  const file = await openPackage(bytes, {
    tooManyParts: NOT_PLAIN,
    otherEncoding: NOTHING_TO_EDIT,
  });
  const entries = Object.values(file.zip.files);
  if (!entries.every(isPlainEntry) || hasLostEntries(bytes, entries.length)) {
    throw new Error(NOT_PLAIN);
  }
  // Written back damaged, a file could no longer be opened anywhere.
  await readRequiredPart(file, '[Content_Types].xml');
  return file;
}

export async function readRequiredPart(file: OfficePackage, path: string): Promise<Document> {
  const document = await readXmlPart(file, path);
  if (!document) throw new Error(NO_CONTENT);
  return document;
}
