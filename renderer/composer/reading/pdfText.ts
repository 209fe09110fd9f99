/*
 * Turns the bytes of a PDF into plain text, page by page, with form entries and notes after the
 * text of their page. extractPdfText opens the file in a worker and ties the reading to its life
 * and to the signal, while readPages does the work and keeps the limits. Whatever fails leaves as
 * a PdfTextError.
 */
import type { PDFDocumentLoadingTask } from 'pdfjs-dist';
import { describePdfEntries } from '../../../shared/office/preview/pdfEntries.ts';
import { withWorker } from '../../lib/workerLife.ts';
import { describePdfFailure, openPdf } from './pdfDocument.ts';

/**
 * The message in readPages spells this number out, so both have to change together.
 */
const MOST_PAGES = 120;
const LONGEST_TEXT = 96_000;
const TOO_LONG = 'PDF 文本过长，请拆分后再导入。';

/** A reason that the user can read; those of the library are in English. */
class PdfTextError extends Error {}

function toPdfTextError(error: unknown): PdfTextError {
  // Already worded for the user; wrapping it again would replace the reason with the general one.
  if (error instanceof PdfTextError) return error;
  return new PdfTextError(describePdfFailure(error), { cause: error });
}

interface TextPiece {
  str?: string;
  hasEOL?: boolean;
}

/** The text of all pages. Fails with a text for the user. */
export async function extractPdfText(bytes: Uint8Array, signal?: AbortSignal): Promise<string> {
  const { thread, task, dispose } = openPdf(bytes);
  try {
    return await withWorker(thread, () => readPages(task), signal);
  } catch (error) {
    throw toPdfTextError(error);
  } finally {
    // Runs after success, failure and abort alike, as the worker would otherwise live on.
    dispose();
  }
}

async function readPages(task: PDFDocumentLoadingTask): Promise<string> {
  const file = await task.promise;
  if (file.numPages > MOST_PAGES) throw new PdfTextError('PDF 超过 120 页，请拆分后再导入。');
  const pages: string[] = [];
  let length = 0;
  for (let number = 1; number <= file.numPages; number += 1) {
    const page = await file.getPage(number);
    const reader: ReadableStreamDefaultReader<{ items: TextPiece[] }> = page
      .streamTextContent()
      .getReader();
    let text = '';
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      for (const { str, hasEOL } of chunk.value.items) {
        // Markers of tagged content come without str and carry no text.
        if (str === undefined) continue;
        // One more for the space or line break added below. Counting while the page streams in
        // stops an endless page before all of it is held in memory.
        length += str.length + 1;
        if (length > LONGEST_TEXT) throw new PdfTextError(TOO_LONG);
        text += str + (hasEOL ? '\n' : ' ');
      }
    }
    const entries = describePdfEntries(await page.getAnnotations()).join('\n');
    length += entries.length;
    if (length > LONGEST_TEXT) throw new PdfTextError(TOO_LONG);
    page.cleanup();
    // A page with entries only, such as a bare form, starts with them instead of an empty line.
    pages.push(`${text.trim()}\n${entries}`.trim());
  }
  const text = pages.join('\n\n').trim();
  if (!text) throw new PdfTextError('PDF 没有可提取的文本。扫描件需先在本机进行文字识别。');
  return text;
}
