/**
 * Texts are found by the characters that stand side by side in them: unlike words, such pairs exist
 * in every language, and a part of a word is found too. Each pair and each single character has a
 * key. Some share one, so what is found this way must still be compared.
 */

const LARGEST_KEY = 0xff_ff;

/** Upper case counts as lower case where SQL's LIKE does the same. */
function foldCase(code: number): number {
  return code >= 65 && code <= 90 ? code + 32 : code;
}

function findKeys(text: string, withSingles: boolean): string {
  const keys = new Set<number>();
  let before = 0;
  for (let index = 0; index < text.length; index += 1) {
    const code = foldCase(text.charCodeAt(index));
    if (before) keys.add((before * 31 + code) & LARGEST_KEY);
    if (withSingles) keys.add(code);
    before = code;
  }
  return Array.from(keys, (key) => key.toString(36)).join(' ');
}

/** All keys of a text, as words for the index. */
export function keysOfText(text: string): string {
  return findKeys(text, true);
}

/** The keys that every text with `words` in it has. */
export function keysToFind(words: string): string {
  return findKeys(words, words.length === 1);
}
