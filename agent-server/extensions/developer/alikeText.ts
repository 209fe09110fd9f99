/** Characters that a model often writes for each other, since a text shows no difference. */
const ALIKE = ['"“”„‟«»', "'‘’‚‛´`", '-‐‑‒–—−'];
const LONGEST = 4_000;

/** As an expression names any character. */
const named = (character: string) => `\\u{${character.codePointAt(0)?.toString(16)}}`;

function patternFor(part: string): string {
  if (part === '\n') return '\\r?\\n';
  if (/^\s/.test(part)) return '[^\\S\\r\\n]+';
  const alike = ALIKE.find((characters) => characters.includes(part));
  return alike ? `[${Array.from(alike, named).join('')}]` : named(part);
}

/**
 * What stands in a file for a text that differs from it only in such characters, as JSON writes it:
 * tabs, spaces that do not break and curly quotes.
 */
export function findAlike(content: string, wanted: string): string | undefined {
  if (wanted.length > LONGEST) return undefined;
  const parts = wanted.replaceAll('\r\n', '\n').match(/\n|[^\S\n]+|[^]/gu) ?? [];
  const found = new RegExp(parts.map(patternFor).join(''), 'u').exec(content)?.[0];
  return (
    found &&
    JSON.stringify(found).replace(
      /[\u00a0\u2000-\u206f\u3000\ufeff]/g,
      (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
    )
  );
}
