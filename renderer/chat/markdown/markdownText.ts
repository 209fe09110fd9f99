import {
  Lexer,
  type Links,
  type Marked,
  type MarkedToken,
  type Token,
  type TokensList,
} from 'marked';
import { createMarked } from '../../../shared/markdownRules.ts';
import { fenceHtmlLines, replaceHtmlLines } from './htmlLines.ts';

/** TeX between double dollar signs. */
export type MathToken = {
  type: 'math';
  raw: string;
  tex: string;
  /** Set on lines of its own. */
  display: boolean;
  /** The end of the formula has not arrived yet. */
  isOpen?: true;
};

export type MarkdownToken = MarkedToken | MathToken;

/** The result inherits nothing, or `[constructor]` would name a link. Later links win. */
const joinLinks = (...links: Links[]): Links => Object.assign(Object.create(null), ...links);

/** How the text inside the blocks is read. It stays the same object until a link is defined. */
export interface Reading {
  /** Where `[text][name]` leads. */
  readonly links: Links;
  /** Formulas, markup and pictures are not read, and links are only text. */
  readonly isPlain: boolean;
}

const chatReading: Reading = { links: joinLinks(), isPlain: false };
const plainReading: Reading = { links: joinLinks(), isPlain: true };

/** A text without brackets stays as it is, whatever links are defined later. */
export const withoutLinks = ({ isPlain }: Reading): Reading =>
  isPlain ? plainReading : chatReading;

const MATH_LINE = /^ {0,3}\$\$/;
const MATH_ALONE = /^ {0,3}\$\$((?:[^$]|\$(?!\$))+?)\$\$[ \t]*(?:\n+|$)/;
const MATH_INSIDE = /^\$\$((?:[^$]|\$(?!\$))+?)\$\$(?!\$)/;
/** A formula that is longer than this before it ends is none. */
const LONGEST_FORMULA = 10_000;

function createChatMarked(): Marked {
  return createMarked().use({
    breaks: true,
    extensions: [
      {
        name: 'math',
        level: 'block',
        start(rest) {
          // Only the paragraph that begins here may be cut short, so no more is searched.
          const end = rest.indexOf('\n\n');
          const at = (end < 0 ? rest : rest.slice(0, end)).search(/\n {0,3}\$\$/);
          return at < 0 ? undefined : at + 1;
        },
        tokenizer(rest) {
          if (!MATH_LINE.test(rest)) return undefined;
          const formula = MATH_ALONE.exec(rest.slice(0, LONGEST_FORMULA));
          if (!formula) return undefined;
          return { type: 'math', raw: formula[0], tex: formula[1]?.trim(), display: true };
        },
      },
      {
        name: 'mathInside',
        level: 'inline',
        start: (rest) => rest.indexOf('$$'),
        tokenizer(rest) {
          const formula = MATH_INSIDE.exec(rest);
          if (!formula) return undefined;
          return { type: 'math', raw: formula[0], tex: formula[1]?.trim(), display: false };
        },
      },
    ],
  });
}

const chatOptions = createChatMarked().defaults;
const plainOptions = createMarked().defaults;
const optionsOf = ({ isPlain }: Reading) => (isPlain ? plainOptions : chatOptions);
/** Quotations, lists and emphasis lie inside each other no deeper: what is further in stays text. */
const DEEPEST = 40;

/** Each level is read, and later drawn, by a call within a call. */
class NestingLexer extends Lexer {
  #depth = 0;

  override blockTokens(text: string, tokens: Token[] = [], isClipped?: boolean): TokensList {
    const rest = { type: 'paragraph', raw: text, text, tokens: [] };
    return this.#enter(tokens, rest, () => super.blockTokens(text, tokens, isClipped));
  }

  override inlineTokens(text: string, tokens: Token[] = []): Token[] {
    const rest = { type: 'text', raw: text, text };
    return this.#enter(tokens, rest, () => super.inlineTokens(text, tokens));
  }

  #enter(tokens: Token[], rest: Token, read: () => void): TokensList {
    this.#depth += 1;
    if (this.#depth <= DEEPEST) read();
    else tokens.push(rest);
    this.#depth -= 1;
    return tokens as TokensList;
  }
}

/** Models that lose their way write blanks without end, over which the lexer takes minutes. */
const LONG_GAP = / {100,}/g;

function leavePlain(tokens: readonly Token[]): Token[] {
  return tokens.flatMap((given): Token | Token[] => {
    const token = known(given);
    if (!token || token.type === 'html' || token.type === 'image') return [];
    if (!('tokens' in token) || !token.tokens) return given;
    const tokens = leavePlain(token.tokens);
    return token.type === 'link' ? tokens : { ...token, tokens };
  });
}

/** The parts of a paragraph, a heading or a table cell. */
export function splitInline(text: string, reading: Reading): Token[] {
  // A lexer remembers that it is inside a link, also one that is never closed.
  const lexer = new NestingLexer(optionsOf(reading));
  lexer.tokens.links = reading.links;
  const tokens = lexer.inlineTokens(text.replace(LONG_GAP, ' '));
  return reading.isPlain ? leavePlain(tokens) : tokens;
}

/** Blocks whose own text is still to be split with `splitInline`. */
function splitBlocks(text: string, reading: Reading): { blocks: Token[]; links: Links } {
  const lexer = new NestingLexer(optionsOf(reading));
  const blocks = lexer.blockTokens(text, lexer.tokens);
  return { blocks, links: lexer.tokens.links };
}

const tokenTypes = new Set([
  'blockquote',
  'br',
  'checkbox',
  'code',
  'codespan',
  'def',
  'del',
  'em',
  'escape',
  'heading',
  'hr',
  'html',
  'image',
  'link',
  'list',
  'list_item',
  'math',
  'paragraph',
  'space',
  'strong',
  'table',
  'text',
]);

const isMarkdownToken = (token: { type: string }): token is MarkdownToken =>
  tokenTypes.has(token.type);

/** The lexer's own type admits tokens of any other kind; there are none. */
export const known = (token: { type: string }): MarkdownToken | undefined =>
  isMarkdownToken(token) ? token : undefined;

export const GROUP_SIZE = 100;

/** The rows, entries or lines of a block. Of a long one only the groups in sight are laid out. */
export function inGroups<Item>(items: readonly Item[]): Item[][] {
  return Array.from({ length: Math.ceil(items.length / GROUP_SIZE) }, (_, group) =>
    items.slice(group * GROUP_SIZE, (group + 1) * GROUP_SIZE),
  );
}

export interface MarkdownBlock {
  readonly key: number;
  readonly token: Token;
}

/** Neighbouring blocks. A section that the text has left behind stays the same object. */
export interface MarkdownSection {
  readonly key: number;
  readonly blocks: readonly MarkdownBlock[];
}

export interface ParsedMarkdown {
  readonly sections: readonly MarkdownSection[];
  readonly reading: Reading;
}

const SECTION_BLOCKS = 12;

/** A last line that may turn out to be something else with the next characters. */
const UNDECIDED_LINE = /^[ \t>]*(?:\|.*|(?:[-=*_+#`~$:][ \t]*)*|\d{1,9}[.)]?[ \t]*)$/;

function withoutUndecidedLine(text: string): string {
  const start = text.lastIndexOf('\n') + 1;
  return UNDECIDED_LINE.test(text.slice(start)) ? text.slice(0, start) : text;
}

/** A table's head is a paragraph until the line below it is complete. */
const isHeadOfTable = ({ type, raw }: Token) => type === 'paragraph' && /^ *\|.*\n?$/.test(raw);

const textOf = (tokens: readonly Token[]) => tokens.map(({ raw }) => raw).join('');

/** A formula that has begun and not ended takes all that follows it. */
function joinOpenFormula(tokens: Token[]): Token[] {
  const start = tokens.findIndex(
    ({ type, raw }) =>
      type === 'paragraph' && MATH_LINE.test(raw) && !MATH_INSIDE.test(raw.trimStart()),
  );
  if (start < 0) return tokens;
  const raw = textOf(tokens.slice(start));
  if (raw.length > LONGEST_FORMULA) return tokens;
  const formula: MathToken = { type: 'math', raw, tex: raw.trim(), display: true, isOpen: true };
  return [...tokens.slice(0, start), formula];
}

/** Parts of a text keep the whole text in memory; parts of this copy keep only the copy. */
const copyOf = (text: string): string => ` ${text}`.slice(1);

/** How much of the text the first `length` characters of its shown form stand for. */
function lengthInSource(lines: { line: string; shown: string }[], length: number): number {
  let source = 0;
  let shownLength = 0;
  for (const { line, shown } of lines) {
    if (shownLength >= length) break;
    source += line.length + 1;
    shownLength += shown.length + 1;
  }
  return source;
}

/**
 * Reads a Markdown text that grows: only the last block is read again, everything before it keeps
 * its objects. A text that is not a longer form of the last one is read anew.
 */
export class GrowingMarkdown {
  /** The text before the open block. */
  #closedText = '';
  #sections: MarkdownSection[] = [];
  /** Closed blocks that do not fill a section yet. */
  #blocks: MarkdownBlock[] = [];
  #reading: Reading;

  constructor(isPlain = false) {
    this.#reading = isPlain ? plainReading : chatReading;
  }

  /** While the text is `growing`, an end that is not decided yet is left out. */
  read(text: string, growing: boolean): ParsedMarkdown {
    const source = text.includes('\r') ? text.replaceAll(/\r\n?/g, '\n') : text;
    if (!source.startsWith(this.#closedText)) this.#forget();
    const rest = copyOf(source.slice(this.#closedText.length));
    const open = growing ? this.#readGrowing(withoutUndecidedLine(rest)) : this.#readLast(rest);
    return { sections: [...this.#sections, ...this.#fillSections(open)], reading: this.#reading };
  }

  #forget(): void {
    this.#closedText = '';
    this.#sections = [];
    this.#blocks = [];
    this.#reading = withoutLinks(this.#reading);
  }

  #readLast(text: string): Token[] {
    const shown = this.#reading.isPlain ? text : fenceHtmlLines(text);
    const { blocks, links } = splitBlocks(shown, this.#reading);
    if (Object.keys(links).length > 0) this.#addLinks(links);
    return blocks;
  }

  #addLinks(links: Links): void {
    this.#reading = { ...this.#reading, links: joinLinks(links, this.#reading.links) };
  }

  /** Keeps the closed blocks and returns the open one. */
  #readGrowing(text: string): Token[] {
    const lines = text.includes('<') ? replaceHtmlLines(text) : undefined;
    const shown = lines ? lines.map((line) => line.shown).join('\n') : text;
    const tokens = joinOpenFormula(splitBlocks(shown, this.#reading).blocks);
    const last = tokens.findLastIndex(({ type }) => type !== 'space');
    const open = tokens.slice(Math.max(0, last));
    const openText = textOf(open);
    if (last > 0 && shown.endsWith(openText)) {
      const length = shown.length - openText.length;
      this.#closedText += text.slice(0, lines ? lengthInSource(lines, length) : length);
      this.#close(tokens.slice(0, last));
      return open.filter((token) => !isHeadOfTable(token));
    }
    return tokens;
  }

  #close(tokens: Token[]): void {
    for (const token of tokens.map(known)) {
      if (token?.type !== 'def') continue;
      const { tag, href, title } = token;
      this.#addLinks({ [tag]: { href, title } });
    }
    const sections = this.#fillSections(tokens);
    const last = sections.at(-1);
    const isFull = last?.blocks.length === SECTION_BLOCKS;
    this.#sections.push(...(isFull ? sections : sections.slice(0, -1)));
    this.#blocks = isFull || !last ? [] : [...last.blocks];
  }

  /** The sections behind the full ones, as they are with these blocks at the end. */
  #fillSections(tokens: Token[]): MarkdownSection[] {
    const start = this.#sections.length * SECTION_BLOCKS;
    const blocks = [...this.#blocks];
    for (const token of tokens) {
      if (token.type !== 'space' && token.type !== 'def') {
        blocks.push({ key: start + blocks.length, token });
      }
    }
    const sections: MarkdownSection[] = [];
    for (let at = 0; at < blocks.length; at += SECTION_BLOCKS) {
      sections.push({ key: start + at, blocks: blocks.slice(at, at + SECTION_BLOCKS) });
    }
    return sections;
  }
}
