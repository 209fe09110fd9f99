import { MAX_DOCUMENT_BYTES } from '../../../../shared/files.ts';
import {
  type EditPage,
  type Edits,
  isOfficeKind,
} from '../../../../shared/office/edit/editPage.ts';
import { fileExtension } from '../../../agent/paths.ts';
import { readBytes } from '../../../composer/reading/documentText.ts';
import { sha256Hex } from '../../../lib/sha256.ts';
import { readEditPages, writeOfficeFile } from '../officeWork.ts';

export const editableFilePattern = /\.(?:md|markdown|txt|csv|tsv|json|docx|xlsx|pptx)$/i;
/** The only field of a text file. */
export const TEXT_FIELD = 'text';

const MAX_TEXT_BYTES = 1024 * 1024;
const BYTE_ORDER_MARK = '\uFEFF';

export interface EditModel {
  readonly pages: readonly EditPage[];
  /** SHA-256 of the file as it was read: only a file that still has it is overwritten. */
  readonly digest: string;
  /** The extension in lower case. */
  readonly kind: string;
  readonly encode: (edits: Edits) => Promise<Uint8Array<ArrayBuffer>>;
}

function decodeText(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch (cause) {
    throw new Error('无法识别编码，请另存为 UTF-8 后重试。', { cause });
  }
}

function createTextModel(bytes: Uint8Array, kind: string): Pick<EditModel, 'pages' | 'encode'> {
  const stored = decodeText(bytes);
  const mark = stored.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const lineEnd = /\r\n?|\n/.exec(stored)?.[0] ?? '\n';
  const value = stored.slice(mark.length).replace(/\r\n?/g, '\n');
  return {
    pages: [{ name: kind.toUpperCase(), fields: [{ id: TEXT_FIELD, value }] }],
    async encode(edits) {
      const text = edits.get(TEXT_FIELD) ?? value;
      if (kind === 'json') JSON.parse(text);
      const encoded = new TextEncoder().encode(mark + text.replaceAll('\n', lineEnd));
      if (encoded.length > MAX_TEXT_BYTES) throw new Error('文本超过 1 MB。');
      return encoded;
    },
  };
}

/** Fails with a text for the user. */
export async function createEditModel(file: File): Promise<EditModel> {
  const kind = fileExtension(file.name);
  const limit = isOfficeKind(kind) ? MAX_DOCUMENT_BYTES : MAX_TEXT_BYTES;
  if (!editableFilePattern.test(file.name) || file.size > limit) {
    throw new Error('Office 文件最多 16 MB，文本最多 1 MB。');
  }
  const bytes = await readBytes(file);
  const digest = await sha256Hex(bytes);
  if (!isOfficeKind(kind)) return { kind, digest, ...createTextModel(bytes, kind) };
  const pages = await readEditPages({ kind, bytes });
  return { kind, digest, pages, encode: (edits) => writeOfficeFile({ kind, bytes }, edits) };
}
