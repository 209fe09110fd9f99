import { cutText } from '../../shared/cutText.ts';

const LONGEST_ANSWER = 60_000;

/** Only the start is looked at: finding whole letters in millions takes long. */
export function shorten(text: string, length = LONGEST_ANSWER): string {
  const start = cutText(text.slice(0, length * 2), length);
  return start.length < text.length ? `${start}\n（内容过长，只显示开头）` : start;
}
