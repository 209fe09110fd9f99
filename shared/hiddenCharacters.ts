/** A run of one character that shows nothing, looks like a blank or turns the text around. */
const HIDDEN = /((?![ \t\n])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800])\1*/gu;
/** So much white space could push what follows out of sight. */
const GAP = /[ \t\n]{4,}/g;
const GAP_LIMIT = 40;

function nameOf(character: string): string {
  const code = (character.codePointAt(0) ?? 0).toString(16).toUpperCase();
  return `U+${code.padStart(4, '0')}`;
}

function shortenGap(gap: string): string {
  const lineBreaks = gap.split('\n').length - 1;
  if (lineBreaks > 3) return `‹空行 ×${lineBreaks - 1}›\n`;
  return gap.length > GAP_LIMIT ? `‹空白 ×${gap.length}›${lineBreaks > 0 ? '\n' : ''}` : gap;
}

/** The text with a visible sign for everything that counts and cannot be seen. */
export function showHiddenCharacters(text: string, lineEnd: '↵' | ''): string {
  return text
    .replace(HIDDEN, (run, character: string) => {
      const count = run.length / character.length;
      return `‹${nameOf(character)}${count > 1 ? ` ×${count}` : ''}›`;
    })
    .replace(GAP, shortenGap)
    .replaceAll('\n', `${lineEnd}\n`);
}
