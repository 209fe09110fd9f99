import type { PDFDocumentProxy } from 'pdfjs-dist';
import { MAX_DOCUMENT_BYTES } from '../../../../shared/files.ts';
import { isOfficeKind } from '../../../../shared/office/edit/editPage.ts';
import {
  type DocumentPreviewModel,
  MOST_PREVIEW_CHARACTERS,
} from '../../../../shared/office/preview/previewModel.ts';
import { fileExtension } from '../../../agent/paths.ts';
import { readBytes } from '../../../composer/reading/documentText.ts';
import { readOfficePreview } from '../officeWork.ts';

export const PLAIN_TEXT_FORMAT = '纯文本预览';
const PLAIN_TEXTS = new Set('txt md csv tsv log json yaml yml xml html svg js ts py'.split(' '));
const LARGEST_TEXT_BYTES = 512 * 1024;

export interface DocumentPreview {
  readonly model?: DocumentPreviewModel;
  readonly pdf?: PDFDocumentProxy;
}

function decodeText(bytes: Uint8Array): string {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    if (!text.includes('\0') && text.length <= MOST_PREVIEW_CHARACTERS) return text;
  } catch {
    // The decoder's own reason is in English.
  }
  throw new Error('无法预览此文本，请检查 UTF-8 编码或拆分文件。');
}

async function readPlainText(file: File): Promise<DocumentPreviewModel> {
  if (file.size > LARGEST_TEXT_BYTES) throw new Error('文本超过 512 KB，请拆分后再预览。');
  const text = decodeText(await readBytes(file));
  return {
    format: PLAIN_TEXT_FORMAT,
    pages: [{ name: '文本', blocks: [{ kind: 'paragraph', text }] }],
  };
}

/** Fails with a text for the user. Whatever the preview holds is let go when `signal` aborts. */
export async function openDocumentPreview(
  file: File,
  signal: AbortSignal,
): Promise<DocumentPreview> {
  if (file.size > MAX_DOCUMENT_BYTES) throw new Error('文件超过 16 MB，请拆分后再预览。');
  const kind = fileExtension(file.name);
  if (kind === 'pdf') {
    const [{ openPdfPreview }, bytes] = await Promise.all([
      import('./pdfPreview.ts'),
      readBytes(file),
    ]);
    return { pdf: await openPdfPreview(bytes, signal) };
  }
  if (isOfficeKind(kind)) {
    return { model: await readOfficePreview({ kind, bytes: await readBytes(file) }, signal) };
  }
  if (!PLAIN_TEXTS.has(kind)) throw new Error('请使用 DOCX、PPTX、PDF、XLSX 或文本文件。');
  return { model: await readPlainText(file) };
}
