import { getDocument, PasswordException, PDFWorker } from 'pdfjs-dist';
import { withWorker } from './workerLife.ts';

const MOST_PAGES = 120;
const LONGEST_TEXT = 96_000;

/** The character tables of many Chinese files, and the fonts that files may use without them. */
const dataFiles: Readonly<Record<string, string>> = import.meta.glob(
  [
    '../../../node_modules/pdfjs-dist/cmaps/*.bcmap',
    '../../../node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}',
  ],
  { eager: true, query: '?url', import: 'default' },
);
const addresses = new Map(
  Object.entries(dataFiles).map(([path, url]) => [path.slice(path.lastIndexOf('/') + 1), url]),
);

class DataFiles {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const address = addresses.get(filename);
    if (!address) throw new Error(`There is no ${filename}.`);
    return new Uint8Array(await (await fetch(address)).arrayBuffer());
  }
}

/** A reason that the user can read; those of the library are in English. */
class PdfTextError extends Error {}

function toPdfTextError(error: unknown): PdfTextError {
  if (error instanceof PdfTextError) return error;
  const isLocked = error instanceof PasswordException;
  const text = isLocked ? 'PDF 有密码保护，请解除后重试。' : 'PDF 无法读取，请检查文件。';
  return new PdfTextError(text, { cause: error });
}

interface TextPiece {
  str?: string;
  hasEOL?: boolean;
}

/** The text of all pages. Fails with a text for the user. */
export async function extractPdfText(bytes: Uint8Array, signal?: AbortSignal): Promise<string> {
  const thread = new Worker(new URL('pdfText.worker.ts', import.meta.url), { type: 'module' });
  const worker = PDFWorker.create({ port: thread });
  const task = getDocument({
    data: bytes,
    worker,
    BinaryDataFactory: DataFiles,
    useWorkerFetch: false,
    useWasm: false,
    useSystemFonts: false,
    disableFontFace: true,
    enableXfa: false,
    stopAtErrors: true,
  });
  try {
    return await withWorker(thread, () => readPages(task), signal);
  } catch (error) {
    throw toPdfTextError(error);
  } finally {
    // A worker that has ended no longer answers, so nothing waits for it.
    void task.destroy();
    worker.destroy();
  }
}

async function readPages(task: ReturnType<typeof getDocument>): Promise<string> {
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
        if (str === undefined) continue;
        length += str.length + 1;
        if (length > LONGEST_TEXT) throw new PdfTextError('PDF 文本过长，请拆分后再导入。');
        text += str + (hasEOL ? '\n' : ' ');
      }
    }
    page.cleanup();
    pages.push(text.trim());
  }
  const text = pages.join('\n\n').trim();
  if (!text) throw new PdfTextError('PDF 没有可提取的文本。扫描件需先在本机进行文字识别。');
  return text;
}
