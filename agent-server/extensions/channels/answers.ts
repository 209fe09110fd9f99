/** What of an answer enters the conversation. */
import { isObject } from '../../../shared/jsonObject.ts';
import { decodeText } from '../developer/textEncoding.ts';
import { shorten } from '../longAnswers.ts';

const LONGEST_FILE = 20_000;
const MOST_BYTES_PER_CHARACTER = 4;

/** A file as text where it is one; of any other only its size. */
function describeFile(base64: string) {
  const file = Buffer.from(base64, 'base64');
  const start = file.subarray(0, LONGEST_FILE * MOST_BYTES_PER_CHARACTER);
  const text = decodeText(start, { isStart: start.length < file.length })?.text;
  if (text !== undefined) return { bytes: file.length, text: shorten(text, LONGEST_FILE) };
  return { bytes: file.length, note: '这不是文本文件，无法在对话中显示内容。' };
}

export function answerText(answer: unknown): string {
  const file = isObject(answer) ? answer['base64'] : undefined;
  const shown = typeof file === 'string' ? describeFile(file) : answer;
  // A program's output and a document's text are read more easily as they are.
  return shorten(typeof shown === 'string' ? shown : JSON.stringify(shown ?? {}));
}
