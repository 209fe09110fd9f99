import {
  Document,
  Footer,
  type ILevelsOptions,
  type IParagraphOptions,
  Packer,
  PageNumber,
  Paragraph,
  type Table,
  TextRun,
} from 'docx';
import type { Token, Tokens } from 'marked';
import { AUTHOR, type Pictures } from '../design.ts';
import { numbersOf } from '../../../markdownRules.ts';
import { beginsFurtherIn } from './firstLines.ts';
import { takeNotes } from './footnotes.ts';
import { known, plainText, readMarkdown, type WordToken } from './markdownTokens.ts';
import { splitByPages } from './pageParts.ts';
import { type Room, textRuns, wordRuns } from './wordRuns.ts';
import {
  DEEPEST_LIST,
  LIST_INDENT,
  listLevels,
  MARGIN,
  PAGE,
  PARAGRAPH_GAP,
  TEXT_WIDTH,
  thinLine,
  wordStyles,
} from './wordStyles.ts';
import { wordTable } from './wordTable.ts';

type Block = Paragraph | Table;

/** Its `width` is that of the lines of a page. */
interface Place extends Room {
  /** The marks of the lists so far. Each numbered list has its own, or it would count on. */
  readonly lists: { reference: string; levels: ILevelsOptions[] }[];
  /** The last entry that was numbered, by its depth. */
  readonly numbered: { reference: string; number: number }[];
  readonly title: WordToken | undefined;
  /** In how many lists it lies. */
  readonly depth: number;
  /** What follows does not belong to its lists. */
  readonly isEnd: boolean;
  readonly style?: string;
  readonly alignment?: 'center' | 'right';
}

const BULLETS = 'bullets';
/** Code of so many lines moves to the next page as a whole. */
const SHORT_CODE_LINES = 20;

const indentOf = ({ depth }: Place) => Math.min(depth, DEEPEST_LIST + 1) * LIST_INDENT;

const roomOf = (place: Place): Room => ({ ...place, width: place.width - indentOf(place) });

function paragraph(place: Place, options: IParagraphOptions): Paragraph {
  return new Paragraph({
    ...(place.style && { style: place.style }),
    ...(place.alignment && { alignment: place.alignment }),
    ...(place.depth > 0 && { indent: { left: indentOf(place) } }),
    ...options,
  });
}

/** The second length is for programs that cannot measure in characters. */
const TWO_CHARACTERS = { firstLineChars: 200, firstLine: LIST_INDENT };

/** A picture that stands alone is centred unless told otherwise, with its description below it. */
function textBlocks(tokens: readonly Token[], place: Place): Block[] {
  const children = wordRuns(tokens, roomOf(place));
  const [only, ...others] = known(tokens);
  if (only?.type !== 'image' || others.length > 0) {
    const text = plainText(tokens);
    const isPlain = place.depth === 0 && !place.style && !place.alignment;
    return [
      paragraph(place, {
        children,
        ...(/[:：]\s*$/.test(text) && { keepNext: true }),
        ...(isPlain && beginsFurtherIn(text) && { indent: TWO_CHARACTERS }),
      }),
    ];
  }
  const picture = paragraph(
    { alignment: 'center', ...place },
    { children, keepNext: only.text !== '' },
  );
  if (!only.text) return [picture];
  return [picture, paragraph(place, { style: 'Caption', children: textRuns(only.text) })];
}

/**
 * The marks of each entry that counts on. Any other number belongs to a date, a rank or a name, so it is
 * text. A list may go on behind a paragraph or a table.
 */
function findNumbering(
  list: Tokens.List,
  place: Place,
  below: readonly WordToken[],
): (string | undefined)[] {
  const { lists, numbered, depth } = place;
  const numbers = numbersOf(list);
  if (!list.ordered) return list.items.map(() => BULLETS);
  if (place.alignment) return [];
  const next = below.filter((token) => token.type === 'list').find(({ ordered }) => ordered);
  return numbers.map((number, at) => {
    const last = numbered[depth];
    // "1. Mai" stands alone, too. Below another entry a list may have a single one.
    const isAlone = numbers.length === 1 && depth > 0;
    const isFirst = number === 1 && (isAlone || (numbers[at + 1] ?? next?.start) === 2);
    if (!isFirst && number !== (last && last.number + 1)) return undefined;
    const reference = isFirst ? `list-${lists.length}` : last!.reference;
    if (isFirst) lists.push({ reference, levels: listLevels(true) });
    numbered[depth] = { reference, number };
    return reference;
  });
}

function listBlocks(list: Tokens.List, place: Place, below: readonly WordToken[]): Block[] {
  const { ordered, items } = list;
  const references = findNumbering(list, place, below);
  return items.flatMap(({ tokens, task, checked, raw }, index) => {
    const reference = references[index];
    const isEnd = place.isEnd && index === items.length - 1;
    const inner = { ...place, depth: place.depth + 1, isEnd };
    const content = known(tokens).filter(({ type }) => type !== 'checkbox');
    const [first] = content;
    const text = first?.type === 'text' || first?.type === 'paragraph' ? first.tokens : undefined;
    const number = reference ? [] : textRuns(`${/\d+./.exec(raw)![0]} `);
    const box = task ? textRuns(checked ? '☑ ' : '☐ ') : [];
    const children = [...number, ...box, ...wordRuns(text ?? [], roomOf(inner))];
    const others = content.slice(text ? 1 : 0);
    if (!reference && (items.length === 1 || place.alignment))
      return [paragraph(place, { children }), ...blocks(others, inner)];
    // A box or a typed number stands in the place of the mark.
    const mark =
      reference && (ordered || !task)
        ? { numbering: { reference, level: Math.min(place.depth, DEEPEST_LIST) } }
        : { style: 'ListParagraph', indent: { left: indentOf(inner), hanging: LIST_INDENT } };
    const gap = isEnd && content.length <= 1 && { spacing: { after: PARAGRAPH_GAP } };
    return [new Paragraph({ ...mark, ...gap, children }), ...blocks(others, inner)];
  });
}

function headingBlock(token: Tokens.Heading, place: Place): Paragraph {
  const level = Math.max(1, token.depth - (place.title ? 1 : 0));
  const style = token === place.title ? 'Title' : `Heading${level}`;
  return paragraph(place, { style, children: wordRuns(token.tokens, roomOf(place)) });
}

const flat = (line: number): IParagraphOptions => ({
  spacing: { after: 0, line, lineRule: 'exact' },
});

/** A table has no space of its own below it, and two in a row would become one. */
const gap = () => new Paragraph(flat(160));

const roomToSign = () => new Paragraph({ ...flat(700), keepNext: true });

function blocks(tokens: readonly Token[], place: Place): Block[] {
  return known(tokens).flatMap((token, at, all): Block[] => {
    switch (token.type) {
      case 'heading':
        return [headingBlock(token, place)];
      case 'paragraph':
      case 'text':
        return textBlocks(token.tokens ?? [token], place);
      case 'list':
        return listBlocks(token, place, all.slice(at + 1));
      case 'table':
        return [wordTable(token, roomOf(place), indentOf(place)), gap()];
      case 'blockquote':
        return blocks(token.tokens, { ...place, style: 'Quote' });
      case 'code':
        return [
          paragraph(place, {
            style: 'Code',
            keepLines: token.text.split('\n').length <= SHORT_CODE_LINES,
            children: textRuns(token.text),
          }),
        ];
      case 'aligned':
        return blocks(token.tokens, { ...place, alignment: token.side });
      case 'pageBreak':
        return [new Paragraph({ pageBreakBefore: true, ...flat(20) })];
      case 'roomToSign':
        return [...(token.tokens.length > 0 ? textBlocks(token.tokens, place) : []), roomToSign()];
      case 'note': {
        const mark = textRuns(`[^${token.name}]: `);
        return [
          paragraph(place, { children: [...mark, ...wordRuns(token.tokens, roomOf(place))] }),
        ];
      }
      case 'hr':
        return [paragraph(place, { border: { bottom: thinLine } })];
      case 'html': {
        const text = token.text.replace(/<!--[^]*?-->|<br\s*\/?>/gi, '').trim();
        return text ? [paragraph(place, { children: textRuns(text) })] : [];
      }
      default:
        return [];
    }
  });
}

/** A first-level heading at the very start is the title, unless there are more of its rank. */
function findTitle(tokens: readonly WordToken[]): Tokens.Heading | undefined {
  const all = tokens.flatMap((token) => (token.type === 'aligned' ? known(token.tokens) : token));
  const [first, second] = all
    .filter((token) => token.type === 'heading')
    .filter(({ depth }) => depth === 1);
  return first === all[0] && !second ? first : undefined;
}

export async function makeDocument(markdown: string, pictures: Pictures): Promise<Uint8Array> {
  const { tokens, notes } = takeNotes(readMarkdown(markdown));
  const footnotes: Paragraph[] = [];
  const title = findTitle(tokens);
  const lists = [{ reference: BULLETS, levels: listLevels(false) }];
  const numbered: Place['numbered'] = [];
  const pageNumber = new TextRun({ children: [PageNumber.CURRENT] });
  const footer = new Footer({
    children: [new Paragraph({ style: 'Footer', children: [pageNumber] })],
  });
  const margin = { top: MARGIN, bottom: MARGIN, left: MARGIN, right: MARGIN };
  // Numbers begin on the second page: a single one needs none.
  const sections = splitByPages(tokens).map(({ orientation, tokens }, index) => ({
    properties: { page: { size: { ...PAGE, orientation }, margin }, titlePage: index === 0 },
    // The other sections take the footer of the first.
    ...(index === 0 && { footers: { default: footer } }),
    children: blocks(tokens, {
      pictures,
      notes,
      footnotes,
      lists,
      numbered,
      title,
      depth: 0,
      isEnd: true,
      width: TEXT_WIDTH[orientation],
    }),
  }));
  const document = new Document({
    creator: AUTHOR,
    lastModifiedBy: AUTHOR,
    title: title ? plainText(title.tokens) : '',
    styles: wordStyles(markdown),
    numbering: { config: lists },
    footnotes: Object.fromEntries(
      footnotes.map((note, index) => [index + 1, { children: [note] }]),
    ),
    sections,
  });
  return new Uint8Array(await Packer.toArrayBuffer(document));
}
