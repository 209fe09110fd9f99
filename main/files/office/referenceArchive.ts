/*
 * Opens a reference file and finds the Office document in it, either the file itself or one entry
 * of a ZIP. The kind is decided by the main part a package holds; endings serve only to list
 * candidates. An archive is opened one level deep: the chosen entry is unpacked under a size limit
 * and has to be an Office document itself.
 */
import { basename } from 'node:path/posix';
import type JSZip from 'jszip';
import {
  openOfficeFile,
  readZipEntryBytes,
  type RefusalTexts,
} from '../../../shared/office/xmlParts.ts';

/** Holds for a file, and for a document inside an archive. */
export const referenceFileLimit = 144 * 1024 * 1024;

const TOO_LARGE = '参考文件中的内容过大，请拆分后重试。';
export const referenceTexts: RefusalTexts = {
  unreadable: '参考文件的 Office 结构无效。',
  tooLarge: TOO_LARGE,
  tooManyParts: TOO_LARGE,
  declaration: '参考文件含有无法处理的 XML 声明。',
};

export const officeMainParts = {
  pptx: 'ppt/presentation.xml',
  docx: 'word/document.xml',
  xlsx: 'xl/workbook.xml',
} as const;
export type ReferenceKind = keyof typeof officeMainParts;

export interface ReferenceArchive {
  readonly zip: JSZip;
  readonly kind: ReferenceKind;
  readonly name: string;
}

function detectOfficeKind(zip: JSZip): ReferenceKind | undefined {
  return (Object.keys(officeMainParts) as ReferenceKind[]).find((kind) =>
    zip.file(officeMainParts[kind]),
  );
}

function chooseEntry(zip: JSZip, wanted: string | undefined): JSZip.JSZipObject {
  const entries = zip.file(/\.(?:pptx|docx|xlsx)$/i).filter(({ name, unsafeOriginalName }) => {
    // A name that the reader had to change would have led out of the archive.
    return unsafeOriginalName === undefined || unsafeOriginalName === name;
  });
  // Without a wanted name a single candidate is taken; with several, or with a name that is not
  // among them, the error lists up to 20 to choose from.
  const only = entries.length === 1 ? entries[0] : undefined;
  const chosen = wanted === undefined ? only : entries.find(({ name }) => name === wanted);
  if (chosen) return chosen;
  if (entries.length === 0) throw new Error('参考资料需要是 DOCX、XLSX、PPTX 或含这类文件的 ZIP。');
  const names = entries.slice(0, 20).map(({ name }) => name);
  throw new Error(`请用 archive_entry 指定压缩包内文件：${names.join('、')}`);
}

/** The Office file itself, or the one that an archive holds. */
export async function openReferenceArchive(
  bytes: Uint8Array,
  name: string,
  wantedEntry?: string,
): Promise<ReferenceArchive> {
  const zip = await openOfficeFile(bytes, referenceTexts);
  const kind = detectOfficeKind(zip);
  // A wanted entry is ignored here, as the file itself is the document.
  if (kind) return { zip, kind, name };
  const entry = chooseEntry(zip, wantedEntry);
  const content = await readZipEntryBytes(entry, { bytes: referenceFileLimit }, referenceTexts);
  const inner = await openOfficeFile(content, referenceTexts);
  const innerKind = detectOfficeKind(inner);
  if (!innerKind) throw new Error('ZIP 内文件没有可读取的 Office 结构。');
  // The name loses its folders: `a/b.docx` becomes `b.docx`.
  return { zip: inner, kind: innerKind, name: basename(entry.name) };
}
