import { fileExtension } from '../../agent/paths.ts';
import { isOfficeDocument } from '../../shell/files/attachmentFiles.ts';
import { withWorker } from '../../lib/workerLife.ts';

const LARGEST_DOCUMENT = 8 * 1024 * 1024;
const LARGEST_TEXT_FILE = 384_000;
const LONGEST_EXTRACTED_TEXT = 96_000;

export const UNKNOWN_ENCODING = '无法识别编码，请另存为 UTF-8 后重试。';
const TEXT_TOO_LONG = '文本过长，请拆分后发送。';

export interface OfficeQuestion {
  readonly kind: 'docx' | 'xlsx' | 'pptx';
  readonly bytes: Uint8Array;
}
export type OfficeAnswer = { readonly text: string } | { readonly error: string };

/** Fails for a file that is gone by now, and for a folder with the name of a file. */
export async function readBytes(file: File): Promise<Uint8Array<ArrayBuffer>> {
  try {
    return new Uint8Array(await file.arrayBuffer());
  } catch (error) {
    throw new Error('文件读取失败', { cause: error });
  }
}

/** Unpacking and parsing take their time and must not hold the window up. */
async function readOfficeFile(question: OfficeQuestion, signal?: AbortSignal): Promise<string> {
  const worker = new Worker(new URL('officeText.worker.ts', import.meta.url), { type: 'module' });
  const ask = () =>
    new Promise<OfficeAnswer>((resolve) => {
      worker.addEventListener('message', ({ data }: MessageEvent<OfficeAnswer>) => resolve(data));
      worker.postMessage(question, [question.bytes.buffer]);
    });
  const answer = await withWorker(worker, ask, signal);
  if ('error' in answer) throw new Error(answer.error);
  return answer.text;
}

async function readDocument(file: File, signal?: AbortSignal): Promise<string> {
  const kind = fileExtension(file.name);
  if (kind !== 'pdf' && kind !== 'docx' && kind !== 'xlsx' && kind !== 'pptx') {
    throw new Error('请选择 PDF、DOCX、PPTX 或 XLSX 文件。');
  }
  const bytes = await readBytes(file);
  if (kind !== 'pdf') return readOfficeFile({ kind, bytes }, signal);
  const { extractPdfText } = await import('./pdfText.ts');
  return extractPdfText(bytes, signal);
}

/** The plain text of a PDF, Word, Excel or PowerPoint file. Fails with a text for the user. */
export async function extractDocumentText(file: File, signal?: AbortSignal): Promise<string> {
  if (file.size > LARGEST_DOCUMENT) throw new Error('文件超过 8 MB，请拆分后再导入。');
  const text = await readDocument(file, signal);
  if (!text.trim()) throw new Error('文件没有可导入的文本。');
  if (text.length > LONGEST_EXTRACTED_TEXT) throw new Error('提取文本过长，请拆分后再导入。');
  return text;
}

function decodeStrictly(bytes: Uint8Array): string {
  const [first, second] = bytes;
  let encoding = 'utf-8';
  if (first === 0xff && second === 0xfe) encoding = 'utf-16le';
  if (first === 0xfe && second === 0xff) encoding = 'utf-16be';
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes);
  } catch {
    throw new Error(UNKNOWN_ENCODING);
  }
}

/** The text of a document or of a text file. Fails with a text for the user. */
export async function decodeTextAttachment(file: File, signal?: AbortSignal): Promise<string> {
  if (isOfficeDocument(file.name)) return extractDocumentText(file, signal);
  if (file.size > LARGEST_TEXT_FILE) throw new Error(TEXT_TOO_LONG);
  const text = decodeStrictly(await readBytes(file));
  if (!text.trim() || text.includes('\0')) throw new Error('未读到有效文本，请检查文件。');
  if (text.length > LONGEST_EXTRACTED_TEXT) throw new Error(TEXT_TOO_LONG);
  return text;
}
