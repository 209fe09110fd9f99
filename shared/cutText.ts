const letters = new Intl.Segmenter();

/** The first `length` units at most. What would be cut in two, such as an emoji, is left out. */
export function cutText(text: string, length: number): string {
  return text.slice(0, letters.segment(text).containing(length)?.index);
}

/** Longer than any letter: a whole text of millions would take a while. */
const NEAR = 100;

/** The last `length` units at most, likewise. */
export function keepEnd(text: string, length: number): string {
  const start = text.length - length;
  if (start <= 0) return text;
  const near = Math.max(0, start - NEAR);
  const { index, segment } = letters.segment(text.slice(near)).containing(start - near)!;
  return text.slice(near + index === start ? start : near + index + segment.length);
}
