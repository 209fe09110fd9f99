import { getDocument, PasswordException, PDFWorker } from 'pdfjs-dist';
import faxDecoder from 'pdfjs-dist/wasm/jbig2_nowasm_fallback.js?url';
import jpeg2000Decoder from 'pdfjs-dist/wasm/openjpeg_nowasm_fallback.js?url';
import { MOST_IMAGE_PIXELS } from '../../../shared/office/preview/imageHeaders.ts';

/** Scanned pages need these. The library asks for them by name in one folder; the build keeps both. */
const [decoderFolder] = [faxDecoder, jpeg2000Decoder].map(
  (address) => new URL('.', new URL(address, location.href)).href,
);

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

/** The reasons of the library are in English. */
export function describePdfFailure(error: unknown): string {
  const isLocked = error instanceof PasswordException;
  return isLocked ? 'PDF 有密码保护，请解除后重试。' : 'PDF 无法读取，请检查文件。';
}

/** Starts to read a file that nobody vouches for, in a worker of its own. */
export function openPdf(bytes: Uint8Array) {
  const thread = new Worker(new URL('pdf.worker.ts', import.meta.url), { type: 'module' });
  const worker = PDFWorker.create({ port: thread });
  const task = getDocument({
    data: bytes,
    worker,
    BinaryDataFactory: DataFiles,
    useWorkerFetch: false,
    useWasm: false,
    wasmUrl: decoderFolder,
    maxImageSize: MOST_IMAGE_PIXELS,
    useSystemFonts: false,
    disableFontFace: true,
    enableXfa: false,
    stopAtErrors: true,
  });
  const dispose = () => {
    // A worker that has ended no longer answers, so nothing waits for it.
    task.destroy().catch(() => undefined);
    worker.destroy();
    thread.terminate();
  };
  return { thread, task, dispose };
}
