/** What a line says of itself by how it begins, whether it was read or typed. */
import { BOLD } from './boldText.ts';

export interface LineForm {
  /** How many "#" it has; 0 for running text. */
  readonly heading: number;
  readonly depth: number;
  /** Its number or bullet, with the blanks behind it. */
  readonly label: string;
  /** Labels that look alike have the same kind, such as "一、" and "二、". */
  readonly kind: string;
  /** What follows the "#" and the label, with `BOLD` at both ends of what was typed as bold. */
  readonly text: string;
  /** Only a row of a table has cells. */
  readonly cells?: readonly string[];
}

export const BULLET = '•';
const NUMBER = String.raw`(?:\d{1,3}(?:\.\d{1,2})*|[一二三四五六七八九十百]+|[ivx]+|[a-z])`;
/** Three stars part other lines; they are no item. */
const PARTING = String.raw`([*•·~–—-])\s\1\s\1\s*$`;
const LABEL = new RegExp(
  `^(?!${PARTING})(?:${[
    '[•‣⁃∙·\u25A0-\u25FF★☆☐☑☒✓-✘✦❏-❒❖➔➢-➤→⇨]',
    // Without a blank they belong to the text, as in "-3 °C".
    '[*–—-](?!\\p{Script=Han})',
    String.raw`(?:图|表|附件|figure|table|article|section|step|appendix) ?\d+[.:]?`,
    `第${NUMBER}[章节条部分]`,
    `[([]?${NUMBER}[).、\\]]`,
    String.raw`\d{1,3}:`,
    `§ ?${NUMBER}`,
    String.raw`\d{1,2}(?:\.\d{1,2})+`,
    '[①-⑳]',
  ].join('|')})(?=\\s|${BOLD}|\\p{Script=Han}|$)\\s*`,
  'iu',
);
/** A box to tick says something of its item, a bullet says nothing. */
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

export const kindOf = (label: string) =>
  !/[\p{L}\p{N}]/u.test(label)
    ? BULLET
    : foldWidth(label)
        .trim()
        .replace(/\d+/g, '0')
        .replace(/[一二三四五六七八九十百]+/, '一')
        .replace(/^(\W?)[a-z]+(?=\W|$)/, '$1a')
        .replace(/^(\W?)[A-Z]+(?=\W|$)/, '$1A')
        .replace(/ (?:[IVX]+|[A-Z])(?=\W|$)/, ' A')
        .replace(/[①-⑳]/, '①');

/** Labels may count alike though they are closed differently, such as "2." and "3、". */
export const wayOf = ({ kind }: Pick<LineForm, 'kind'>) => kind.replace(/[、)\]]$/, '.');

const ROW = /^\s*\|.*\|\s*$/s;

/** Reading shows the line ends of a cell as `<br>`. In a text about tags it is one of them. */
export const withLineEnds = (text: string) =>
  /<(?!br ?\/?>)\/?\w[^<>]*>/.test(text)
    ? text
    : text.replace(/(?<![\s`'"“（(]|^)<br ?\/?>|<br ?\/?>(?![\s`'"”）)]|$)/g, '\n');

const splitRow = (line: string): string[] =>
  line
    .trim()
    .slice(1, -1)
    .split(/(?<!\\)\|/)
    .map((cell) => withLineEnds(cell.trim().replaceAll('\\|', '|')));

/** In "# of units" the sign is a word. */
const mayBeHeading = (line: string) => !/^\s*#\s+[a-z]+[\s:]/.test(line);

/** `counted` is the label that the document works out for itself. */
export function readForm(line: string, counted?: string, isHeading = mayBeHeading(line)): LineForm {
  if (ROW.test(line)) {
    return { heading: 0, depth: 0, label: '', kind: '', text: line.trim(), cells: splitRow(line) };
  }
  const own = line.trimStart();
  const indent = line.slice(0, line.length - own.length);
  const [start = '', marks = ''] = (isHeading && /^(#{1,9})\s+/.exec(own)) || [];
  const whole = own.slice(start.length);
  // In "**2. Costs**" and "**2.** Costs" the number is one, too.
  const strong = whole.startsWith(BOLD) ? BOLD : '';
  const rest = whole.slice(strong.length);
  const [found = ''] = LABEL.exec(foldWidth(rest)) ?? [];
  const label = rest.slice(0, counted ? counted.length + 1 : found.length);
  const text = strong + rest.slice(label.length);
  return {
    heading: marks.length,
    depth: Math.floor(indent.replaceAll('\t', '  ').length / 2),
    label,
    kind: label && kindOf(label),
    text: text.replace(BOLD + BOLD, '').trim(),
  };
}
