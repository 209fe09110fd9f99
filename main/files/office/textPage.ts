import { cutText } from '../../../shared/cutText.ts';
import { extractOfficeText } from '../../../shared/office/officeText.ts';

const plainText = new Set(['md', 'markdown', 'txt', 'csv', 'tsv', 'json', 'html', 'htm', 'svg']);
/** Longer than any character that people see as one. */
const LONGEST_CHARACTER = 64;

async function readText(bytes: Uint8Array, extension: string): Promise<string> {
  if (plainText.has(extension)) return new TextDecoder().decode(bytes);
  if (extension !== 'docx' && extension !== 'xlsx') {
    throw new Error('此文件格式暂不能在对话中直接读取，可在「资料库 → 我的资料」下载原文件。');
  }
  return extractOfficeText(bytes, extension === 'docx');
}

/** `length` units from `start` on, or fewer where that would halve a character. */
function pageOf(text: string, start: number, length: number): string {
  const rest = text.slice(start, start + length + LONGEST_CHARACTER);
  // A character longer than the page comes whole, or reading would never get past it.
  return cutText(rest, length) || String.fromCodePoint(rest.codePointAt(0) ?? 0);
}

/** The pages of a file's text join to the whole when each begins at the `next_offset` before it. */
export async function readTextPage(
  bytes: Uint8Array,
  extension: string,
  { offset, limit }: { offset: number; limit: number },
) {
  const text = await readText(bytes, extension);
  // Where the offset lies inside a character, the page begins with it.
  const isInside = offset > 0 && text.codePointAt(offset - 1)! > 0xffff;
  const start = isInside ? offset - 1 : offset;
  const page = start < text.length ? pageOf(text, start, limit) : '';
  const end = start + page.length;
  return {
    offset: start,
    total_characters: text.length,
    next_offset: end < text.length && page ? end : null,
    text: page,
  };
}
