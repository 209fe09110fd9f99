const FORBIDDEN = /[^\t\n\r\x20-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/u;

/** Half a character, most controls, U+FFFE or U+FFFF: with one in it, a document no longer opens. */
export function hasForbiddenXmlCharacter(text: string): boolean {
  return FORBIDDEN.test(text);
}

export function withoutForbiddenXmlCharacters(text: string): string {
  return text.split(FORBIDDEN).join('');
}
