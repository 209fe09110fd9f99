/*
 * Reads the text of one Office file for each message and posts the answer back, with slides going
 * to a reader of their own. A failure travels as plain text, from which readOfficeFile makes a new
 * Error for the user.
 */
import { extractOfficeText } from '../../../shared/office/officeText.ts';
import { extractPptxText } from '../../../shared/office/slideText.ts';
import type { OfficeAnswer, OfficeQuestion } from './documentText.ts';

async function read({ kind, bytes }: OfficeQuestion): Promise<OfficeAnswer> {
  try {
    if (kind === 'pptx') return { text: await extractPptxText(bytes) };
    return { text: await extractOfficeText(bytes, kind === 'docx') };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

addEventListener('message', ({ data }: MessageEvent<OfficeQuestion>) => {
  void read(data).then((answer) => postMessage(answer));
});
