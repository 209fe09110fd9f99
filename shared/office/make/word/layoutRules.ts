/** Markdown has no words of its own for where a line stands and where a page ends; HTML has. */
import type { Token, TokenizerExtension } from 'marked';

export interface Aligned {
  type: 'aligned';
  raw: string;
  side: 'center' | 'right';
  tokens: Token[];
}

export interface PageBreak {
  type: 'pageBreak';
  raw: string;
}

/** Where somebody may sign. */
export interface RoomToSign {
  type: 'roomToSign';
  raw: string;
  /** The closing words above it, unless they are a paragraph of their own. */
  tokens: Token[];
}

const BLOCK = /^ {0,3}<(p|div|center|h[1-6])\b([^>]*)>([^]*?)<\/\1\s*>[ \t]*\n*/i;
const SIDE = /(?<![\w-])(?:text-)?align\s*[=:]\s*["']?(center|right)/i;
const BREAK_MARK = /^ {0,3}(?:<!--\s*page[ -]?break\s*-->|\\(?:newpage|pagebreak)\b)[ \t]*\n*/i;
const BREAK_STYLE = /\bbreak-(?:after|before)\s*:\s*(?:always|page)/i;

const closings = [
  '(?:yours |very )*(?:sincerely|faithfully|truly)(?: yours)?',
  '(?:with )?(?:best|kind|warm)(?:est)? regards',
  '(?:mit )?(?:freundliche|beste|herzliche|viele|liebe)n? gr(?:ü|ue)(?:ß|ss)en?',
];
/** The last line of a letter, with the name below it. */
const CLOSING = new RegExp(String.raw`^ *((?:${closings.join('|')})[,!]?) *\n+(?=\S)`, 'i');
const BLANK_LINES = /^(?:(?:[ \t]*\n){4,}|\s*(?:<br\s*\/?>\s*)+)(?=[\p{L}(（_])/iu;

const aligned: TokenizerExtension = {
  name: 'aligned',
  level: 'block',
  tokenizer(rest) {
    const [raw, tag = '', attributes = '', content = ''] = BLOCK.exec(rest) ?? [];
    const side = tag.toLowerCase() === 'center' ? 'center' : SIDE.exec(attributes)?.[1];
    if (!raw || !side) return undefined;
    const text = content
      .replace(/<br\s*\/?>\s*/gi, '\n')
      .replace(/(?:\s*<\/?p\b[^>]*>)+\s*/gi, '\n\n')
      // Lines that are indented as in HTML would be code.
      .replace(/^[ \t]+/gm, '');
    const heading = /^h/i.test(tag) ? `${'#'.repeat(Number(tag[1]))} ` : '';
    const tokens = this.lexer.blockTokens(heading + text.trim(), []);
    return { type: 'aligned', raw, side: side.toLowerCase(), tokens };
  },
};

const pageBreak: TokenizerExtension = {
  name: 'pageBreak',
  level: 'block',
  tokenizer(rest) {
    const [mark] = BREAK_MARK.exec(rest) ?? [];
    const [block, , attributes = '', content = ''] = BLOCK.exec(rest) ?? [];
    const raw = mark ?? (BREAK_STYLE.test(attributes) && !content.trim() && block);
    return raw ? { type: 'pageBreak', raw } : undefined;
  },
};

const roomToSign: TokenizerExtension = {
  name: 'roomToSign',
  level: 'block',
  tokenizer(rest, tokens) {
    const [raw, closing = ''] = CLOSING.exec(rest) ?? BLANK_LINES.exec(rest) ?? [];
    if (!raw || !(closing || tokens.at(-1)?.type === 'paragraph')) return undefined;
    return { type: 'roomToSign', raw, tokens: this.lexer.inlineTokens(closing) };
  },
};

export const layoutRules = { extensions: [aligned, pageBreak, roomToSign] };
