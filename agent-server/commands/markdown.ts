/** A text that Markdown shows as it is. */
export const plain = (text: string): string => text.replace(/[\\`*_[\]<>#|~$]/g, String.raw`\$&`);

export const listOf = (rows: readonly string[]): string => rows.map((row) => `- ${row}`).join('\n');

/** Paragraphs; those without a text are left out. */
export const paragraphs = (...parts: (string | false | undefined)[]): string =>
  parts.filter(Boolean).join('\n\n');

const SUMMARY_LENGTH = 160;

/** The beginning of a description, for a list. */
export function summaryOf(text: string): string {
  const characters = Array.from(text);
  const isLong = characters.length > SUMMARY_LENGTH;
  return plain(isLong ? `${characters.slice(0, SUMMARY_LENGTH).join('')}…` : text);
}
