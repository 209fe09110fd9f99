import { withLineFeeds } from './lineEndings.ts';

/** What models write for each other, since hardly anybody sees the difference. */
const alike: readonly [RegExp, string][] = [
  [/[^\S\n ]/g, ' '],
  [/[“”„‟]/g, '"'],
  [/[‘’‚‛]/g, "'"],
  [/[‐‑‒–—−]/g, '-'],
];

/** Each character stays in its place. */
const plain = (text: string): string =>
  alike
    .reduce((changed, [signs, sign]) => changed.replace(signs, sign), text)
    .replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0));

/** JSON spells characters that look alike in different ways. */
const spelledOut = (line: string): string =>
  JSON.stringify(line).replace(/[^\0-\x7f]/g, (sign) =>
    plain(sign) === sign ? sign : `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );

/** The lines of `wanted` that the text has in another form, wherever all of it stands but for that. */
export function findAlike(text: string, wanted: string): string[] {
  const content = withLineFeeds(text);
  const lines = withLineFeeds(wanted).split('\n');
  const [plainContent, plainWanted] = [plain(content), plain(lines.join('\n'))];
  const found = new Set<string>();
  let at = plainContent.indexOf(plainWanted);
  while (at >= 0) {
    const end = at + plainWanted.length;
    const forms = content.slice(at, end).split('\n');
    for (const form of forms.filter((line, index) => line !== lines[index])) found.add(form);
    at = plainContent.indexOf(plainWanted, end);
  }
  return [...found].map(spelledOut);
}
