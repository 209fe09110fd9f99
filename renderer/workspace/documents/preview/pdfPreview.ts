import type { PDFDocumentProxy } from 'pdfjs-dist';
import { MOST_PREVIEW_PAGES } from '../../../../shared/office/preview/previewModel.ts';
import { describePdfFailure, openPdf } from '../../../composer/reading/pdfDocument.ts';

/** The document and its worker live until `signal` aborts. */
export async function openPdfPreview(
  bytes: Uint8Array,
  signal: AbortSignal,
): Promise<PDFDocumentProxy> {
  signal.throwIfAborted();
  const { thread, task, dispose } = openPdf(bytes);
  signal.addEventListener('abort', dispose);
  const broken = new Promise<never>((_, reject) => thread.addEventListener('error', reject));
  const pdf = await Promise.race([task.promise, broken]).catch((cause: unknown) => {
    dispose();
    throw new Error(describePdfFailure(cause), { cause });
  });
  if (pdf.numPages <= MOST_PREVIEW_PAGES) return pdf;
  dispose();
  throw new Error('PDF 超过 120 页，请拆分后再预览。');
}
