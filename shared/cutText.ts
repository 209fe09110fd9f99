const letters = new Intl.Segmenter();

/** The first `length` units at most. What would be cut in two, such as an emoji, is left out. */
export function cutText(text: string, length: number): string {
  return text.slice(0, letters.segment(text).containing(length)?.index);
}
