// Must come first: the library keeps what it finds when it is loaded.
import '../../../../shared/office/preview/pdfMemory.ts';
import { fileURLToPath } from 'node:url';
import { getDocument, PasswordException } from 'pdfjs-dist/legacy/build/pdf.mjs';
// With its other half at hand the library starts no thread of its own.
import 'pdfjs-dist/legacy/build/pdf.worker.mjs';
import { describePdfEntries } from '../../../../shared/office/preview/pdfEntries.ts';

/** The build puts the character tables beside the bundle. */
const tables = import.meta.url.endsWith('.ts')
  ? new URL(import.meta.resolve('pdfjs-dist/cmaps/'))
  : new URL('cmaps/', import.meta.url);

export async function openPdf(bytes: Uint8Array) {
  // The library refuses a `Buffer`.
  const data = new Uint8Array(bytes);
  const cMapUrl = fileURLToPath(tables).replaceAll('\\', '/');
  try {
    return await getDocument({ data, cMapUrl, useWasm: false, disableFontFace: true }).promise;
  } catch (cause) {
    const isLocked = cause instanceof PasswordException;
    throw new Error(isLocked ? 'The PDF needs a password.' : 'This is no readable PDF.', { cause });
  }
}

/** The text of each page under its number. A page is read when it is asked for. */
export async function* pdfPages(bytes: Uint8Array): AsyncGenerator<string> {
  const file = await openPdf(bytes);
  for (let number = 1; number <= file.numPages; number += 1) {
    const page = await file.getPage(number);
    const { items } = await page.getTextContent();
    const entries = describePdfEntries(await page.getAnnotations());
    page.cleanup();
    const printed = items
      .map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
      .join('');
    const text = [printed, ...entries].join('\n');
    yield `[Page ${number} of ${file.numPages}]\n${text.trim() || '(no text: blank, or a scan)'}`;
  }
}
