import { Marked, type MarkedToken, type Token, type TokenizerExtension } from 'marked';

/** By the standard, `**注意：**正文` is not bold, since no blank follows; its writer means it to be. */
const boldBeforeText: TokenizerExtension = {
  name: 'strong',
  level: 'inline',
  tokenizer(source) {
    const [raw, text] = /^\*\*(?=\S)([^*`\n]*[^*`\s\\])\*\*(?!\*)/.exec(source) ?? [];
    if (!raw || !text) return undefined;
    return { type: 'strong', raw, text, tokens: this.lexer.inlineTokens(text) };
  },
};

const markdown = new Marked({ gfm: true, breaks: true, extensions: [boldBeforeText] });

/** No extension here adds a kind of its own. */
export function known(tokens: readonly Token[] = []): readonly MarkedToken[] {
  return tokens as readonly MarkedToken[];
}

export function readMarkdown(text: string): readonly MarkedToken[] {
  return known(markdown.lexer(text)).filter(({ type }) => type !== 'space' && type !== 'def');
}

export function listPictures(text: string): string[] {
  const addresses = new Set<string>();
  void markdown.walkTokens(markdown.lexer(text), (token) => {
    if (token.type === 'image') addresses.add(token['href']);
  });
  return [...addresses];
}

const entities: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  nbsp: '\u00A0',
  emsp: '\u2003',
};

export function decodeEntities(text: string): string {
  return text.replace(/&(amp|lt|gt|quot|#39|nbsp|emsp);/g, (_, name: string) => entities[name]!);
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
