import { DOMParser } from '@xmldom/xmldom';
import type { MarkedToken, Token } from 'marked';
import { createMarked } from '../../../markdownRules.ts';
import { withoutForbiddenXmlCharacters } from '../../xmlCharacters.ts';
import { type Aligned, layoutRules, type PageBreak } from './layoutRules.ts';

export type WordToken = MarkedToken | Aligned | PageBreak;

const markdown = createMarked().setOptions({ breaks: true }).use(layoutRules);

export function known(tokens: readonly Token[] = []): readonly WordToken[] {
  return tokens as readonly WordToken[];
}

/** So many line ends between two paragraphs leave room, as above the name in a letter. */
const ROOM_TO_SIGN = 4;

export function readMarkdown(text: string): readonly WordToken[] {
  const tokens = known(markdown.lexer(text));
  const isParagraph = (at: number) => tokens[at]?.type === 'paragraph';
  return tokens.flatMap((token, at): WordToken[] => {
    const { type, raw } = token;
    if (type !== 'space') return type === 'def' ? [] : [token];
    const isRoom = raw.length >= ROOM_TO_SIGN && isParagraph(at - 1) && isParagraph(at + 1);
    return isRoom ? [{ type: 'paragraph', raw, text: '', tokens: [{ type: 'br', raw }] }] : [];
  });
}

const FOOTNOTE = /(?:^ {0,3}-{3,}[ \t]*\n+)?^ {0,3}\[\^([^\]\s]+)\]:[ \t]*(.+)\n*/gm;

/** Takes the footnotes that the text refers to out of it, with a line that sets them apart. */
export function takeFootnotes(markdown: string) {
  const texts = new Map<string, readonly Token[]>();
  const text = markdown.replace(FOOTNOTE, (raw, name: string, note: string) => {
    if (markdown.split(`[^${name}]`).length < 3) return raw;
    texts.set(
      name,
      readMarkdown(note).flatMap((token) => ('tokens' in token ? (token.tokens ?? []) : [])),
    );
    return '';
  });
  return { text, texts };
}

export function listPictures(text: string): string[] {
  const addresses = new Set<string>();
  void markdown.walkTokens(markdown.lexer(text), (token) => {
    if (token.type === 'image') addresses.add(token['href']);
  });
  return [...addresses];
}

const ENTITY = /&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});/gi;

/** Markdown lets a text name characters as HTML does: `&amp;`, `&copy;`, `&#8212;`. */
export function decodeEntities(text: string): string {
  return text.replace(ENTITY, (entity) => {
    const page = new DOMParser({ onError: () => undefined }).parseFromString(
      `<p>${entity}</p>`,
      'text/html',
    );
    return withoutForbiddenXmlCharacters(page.documentElement?.textContent ?? entity);
  });
}

export const LINE_BREAK = /^<br\s*\/?>$/i;

export function plainText(tokens: readonly Token[]): string {
  return known(tokens)
    .map((token) => {
      if (token.type === 'br' || LINE_BREAK.test(token.raw)) return '\n';
      if ('tokens' in token && token.tokens) return plainText(token.tokens);
      return 'text' in token ? decodeEntities(token.text) : '';
    })
    .join('');
}
