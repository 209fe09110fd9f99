/** What a line says of itself by how it begins, whether it was read or typed. */

export interface LineForm {
  /** How many "#" it has; 0 for running text. */
  readonly heading: number;
  readonly depth: number;
  /** Its number or bullet, with the blanks behind it. */
  readonly label: string;
  /** The same for all labels that look alike, such as "一、" and "二、". */
  readonly kind: string;
  /** Without all of that. */
  readonly text: string;
  /** Of a row of a table. */
  readonly cells?: readonly string[];
  /** It was typed with a blank line above it, and none below. */
  readonly isApart?: boolean;
}

export const BULLET = '•';
const NUMBER = String.raw`(?:\d{1,3}(?:\.\d{1,2})*|[一二三四五六七八九十百]+|[ivx]+|[a-z])`;
/** A line of stars parts others; it is no item. */
const PARTING = String.raw`([*•·~–—-])(?:\s*\1)+\s*$`;
const LABEL = new RegExp(
  `^(?!${PARTING})(?:${[
    '[•‣⁃∙·\u25A0-\u25FF★☆☐☑☒✓-✘✦❏-❒❖➔➢-➤→⇨–—*-]',
    String.raw`(?:图|表|附件|figure|table|article|section|step|appendix) ?\d+[.:]?`,
    `第${NUMBER}[章节条部分]`,
    `[([]?${NUMBER}[).、\\]]`,
    String.raw`\d{1,3}:`,
    `§ ?${NUMBER}`,
    String.raw`\d{1,2}(?:\.\d{1,2})+`,
    '[①-⑳]',
  ].join('|')})(?=\\s|\\*\\*|\\p{Script=Han}|$)\\s*`,
  'iu',
);
/** Such a sign says something of its item, where a bullet says nothing. */
export const isTick = (label: string) => /^[□☐☑☒✓-✘]/.test(label);
export const FIRST_WIDE = 0xff01;
export const TO_WIDE = FIRST_WIDE - '!'.charCodeAt(0);

/** Signs that people type in one width or the other become alike. No place in the text moves. */
export const foldWidth = (text: string) =>
  text
    .replace(/[！-～]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - TO_WIDE))
    .replace(/[\u00A0\u3000]/g, ' ')
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"');

const kindOf = (label: string) =>
  !/[\p{L}\p{N}]/u.test(label)
    ? BULLET
    : foldWidth(label)
        .trim()
        .replace(/\d+/g, '0')
        .replace(/[一二三四五六七八九十百]+/, '一')
        .replace(/^(\W?)[a-z]+(?=\W|$)/, '$1a')
        .replace(/^(\W?)[A-Z]+(?=\W|$)/, '$1A')
        .replace(/[①-⑳]/, '①');

const ROW = /^\s*\|.*\|\s*$/s;

const splitRow = (line: string): string[] =>
  line
    .trim()
    .slice(1, -1)
    .split(/(?<!\\)\|/)
    .map((cell) =>
      cell
        .trim()
        .replaceAll('\\|', '|')
        .replace(/<br ?\/?>/g, '\n'),
    );

/** `counted` is the label that the document works out for itself. */
export function readForm(line: string, counted?: string): LineForm {
  if (ROW.test(line)) {
    return { heading: 0, depth: 0, label: '', kind: '', text: line.trim(), cells: splitRow(line) };
  }
  const [, indent = '', marks = '', whole = ''] = /^(\s*)(?:(#{1,9})\s+)?(.*)$/s.exec(line)!;
  // In "**2. Costs**" and "**2.** Costs" the number is one, too.
  const rest = whole.replace(/^\*\*(?=\S)/, '');
  const [found = ''] = LABEL.exec(foldWidth(rest)) ?? [];
  const length = counted ? counted.length + 1 : found.length;
  const label = rest.slice(0, length);
  const bold = whole.slice(0, whole.length - rest.length);
  return {
    heading: marks.length,
    depth: Math.floor(indent.replaceAll('\t', '  ').length / 2),
    label,
    kind: label && kindOf(label),
    text: (bold + rest.slice(length)).replace(/^\*{4}/, '').trim(),
  };
}

/** A text becomes a heading or a row. A dash or a number can be typed into any text. */
export function becomesOther(before: string, after: string): boolean {
  const [old, wanted] = [readForm(before), readForm(after)];
  return wanted.heading > old.heading || (!!wanted.cells && !old.cells);
}

/** Where a reading refers to a note, a comment or a figure. The text itself has no such mark. */
export const MARK = /\[(?:(?:注|尾注|批注|图表|图示)\d+|Picture)\]/g;

/** A new text without the marks that the old one shows of its own. */
export function withoutMarks(text: string, old: string): string {
  const known = new Set(old.match(MARK));
  const strange = text.match(MARK)?.find((mark) => !known.has(mark));
  if (strange) {
    throw new Error(
      `${strange} stands for a note or a figure, which cannot be added or moved. Leave it out.`,
    );
  }
  return text.replace(MARK, '');
}
