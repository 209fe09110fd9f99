/** What of an answer enters the conversation. */
import { cutText } from '../../../shared/cutText.ts';
import { isObject } from '../../config/records.ts';
import { decodeText } from '../developer/textEncoding.ts';

const LONGEST_ANSWER = 60_000;
const LONGEST_FILE = 20_000;

function shorten(text: string, length: number): string {
  if (text.length <= length) return text;
  const note = `（内容共 ${text.length} 个字符，只显示前 ${length} 个）`;
  return `${cutText(text, length)}\n${note}`;
}

/** A file as text where it is one; of any other only its size. */
function describeFile(base64: string) {
  const bytes = Buffer.from(base64, 'base64');
  const text = decodeText(bytes)?.text;
  if (text !== undefined) return { bytes: bytes.length, text: shorten(text, LONGEST_FILE) };
  return { bytes: bytes.length, note: '这不是文本文件，无法在对话中显示内容。' };
}

export function answerText(answer: unknown): string {
  const file = isObject(answer) ? answer['base64'] : undefined;
  const shown = typeof file === 'string' ? describeFile(file) : answer;
  return shorten(JSON.stringify(shown ?? {}), LONGEST_ANSWER);
}
