import { DOMParser } from '@xmldom/xmldom';
import { type MarkedToken, type Token, Tokenizer } from 'marked';
import { createMarked } from '../../../markdownRules.ts';
import { withoutForbiddenXmlCharacters } from '../../xmlCharacters.ts';
import { footnoteRules, type Note, type NoteMark } from './footnotes.ts';
import { type Aligned, layoutRules, type PageBreak, type RoomToSign } from './layoutRules.ts';

export type WordToken = MarkedToken | Aligned | PageBreak | RoomToSign | Note | NoteMark;

/** In [guide][1], unlike in [2][3], which names two sources. */
const NUMBERED_LINK = /(?<!\[\d+)\]\[\d+\]/g;
/** `[1]: https://…`, with those right below it. */
const SOURCES = /^ {0,3}\[\d+\]:.*(?:\n {0,3}\[\d+\]:.*)*/;

const markdown = createMarked()
  .setOptions({ breaks: true })
  .use(layoutRules, footnoteRules, {
    tokenizer: {
      // Below a report, `[1]: https://…` is a source to be read, unless a text above is a link to it.
      def(rest) {
        const [sources] = SOURCES.exec(rest) ?? [];
        if (!sources) return false;
        const links = this.lexer.inlineQueue.flatMap(({ src }) => src.match(NUMBERED_LINK) ?? []);
        const isLink = (source: string) =>
          links.some((link) => source.trimStart().startsWith(`${link.slice(1)}:`));
        if (isLink(sources)) return false;
        // Those below it belong to its paragraph, but texts can be links to them, too.
        for (const source of sources.split('\n').filter(isLink)) {
          const link = Tokenizer.prototype.def.call(this, source);
          if (link) this.lexer.tokens.links[link.tag] = link;
        }
        return undefined;
      },
      // The number in front of a source is no link to it.
      reflink: (rest) => (SOURCES.test(rest) ? undefined : false),
    },
  });

export function known(tokens: readonly Token[] = []): readonly WordToken[] {
  return tokens as readonly WordToken[];
}

export function readMarkdown(text: string): readonly WordToken[] {
  return known(markdown.lexer(text)).filter(({ type }) => type !== 'space' && type !== 'def');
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
