/** How Markdown is read wherever it is shown: people and models write it without the blanks it expects. */
import { type Lexer, Marked, Tokenizer, type Tokens } from 'marked';

/** Chinese is written without blanks, on which Markdown relies to tell where a mark ends. */
const CHINESE_PUNCTUATION = '，。、；：！？（）「」『』【】《》“”‘’';
const BARE_ADDRESS = new RegExp(`^(?:https?://|www\\.)[^\\s${CHINESE_PUNCTUATION}]*`, 'i');
const PUNCTUATED = new RegExp(`^[${CHINESE_PUNCTUATION}]|[${CHINESE_PUNCTUATION}]$`);
/** Bold on one line with nothing in it but text and code. */
const PLAIN_STRONG = /^\*\*(?!\s)((?:[^*`\n]|`[^`\n]+`)+)(?<!\s)\*\*(?!\*)/;
const WITHOUT_BLANKS = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]/u;
/** Two stars beside a slash belong to a pattern of file names. */
const MARK = /(?![/\\])[\p{P}\p{S}]/u;

/** Brackets in the text and in the path of a link to a file pair up, as in "a (1).docx". */
const FILE_LINK =
  /^(!?\[(?:[^[\]\n]|\[[^[\]\n]*\])*\]\()((?! )(?:[^()<>"\n]|\([^()\n]*\))+\.[a-z]\w{1,4})\)/i;
const ON_DRIVE = /^[a-z]:\\/i;

/**
 * In 3*4*5, in 138****1234, in 6222-****-****-1234, in `__init__.py` and in a blank to fill in, stars
 * and underscores are text. In 1380013**8000** they make digits bold, in **张****-一等奖 a masked name.
 */
const PLAIN_MARKS =
  /\d(?!\*\*\d+\*\*(?![\d*]))\*+(?=\d)|\*{4,}(?=\d)|(?<![\p{L}*])\*{4,}(?=-)|__[a-z]+__|_{3,}/gu;

/**
 * Within a word a single star begins nothing: 单价*数量*折扣, Kolleg*innen und Freund*innen. In
 * 发表在*Nature*上 another word begins.
 */
const STAR_INSIDE = /^(?!\p{sc=Han}\*\p{sc=Latin})[\p{L}\p{N}]\*[\p{L}\p{N}]/u;

/** Bold that the usual rule misses for want of a blank between its punctuation and the word beside. */
function isBoldWithoutBlanks(text: string, before: string, after: string): boolean {
  const letters = Array.from(text);
  const meets = (edge = '', beside: string) => MARK.test(edge) && WITHOUT_BLANKS.test(beside);
  return PUNCTUATED.test(text) || meets(letters[0], before) || meets(letters.at(-1), after);
}

/** Whether the lexer is at the first block of a list entry. */
const beginsEntry = ({ state }: Lexer) => !state.top && !state.lastToken;

/** "20. März" may be a date, so it stays. Who writes "1." each time has the entries counted. */
export function numbersOf({ items, ordered }: Tokens.List): number[] {
  const typed = ordered ? items.map(({ raw }) => Number.parseInt(raw, 10)) : [];
  return typed.every((number) => number === 1) ? typed.map((_, at) => at + 1) : typed;
}

export function createMarked(): Marked {
  return new Marked({
    gfm: true,
    hooks: {
      emStrongMask: (text) => text.replace(PLAIN_MARKS, (marks) => 'a'.repeat(marks.length)),
    },
    // Answering false leaves the text to the usual rule.
    tokenizer: {
      url(rest) {
        const address = BARE_ADDRESS.exec(rest)?.[0];
        return address ? Tokenizer.prototype.url.call(this, address) : false;
      },
      emStrong(rest, masked, before = '') {
        const isMasked = masked.at(-rest.length) !== rest[0];
        if (isMasked || STAR_INSIDE.test(before + rest.slice(0, 2))) return undefined;
        const [raw, text] = PLAIN_STRONG.exec(rest) ?? [];
        if (!raw || !text || !isBoldWithoutBlanks(text, before, rest.charAt(raw.length)))
          return false;
        return { type: 'strong', raw, text, tokens: this.lexer.inlineTokens(text) };
      },
      // Markdown wants a path with blanks between angle brackets, and reads a backslash as its own.
      link(rest) {
        const [raw, start, path = ''] = FILE_LINK.exec(rest) ?? [];
        const isOnDrive = ON_DRIVE.test(path);
        if (!raw || !(isOnDrive || path.includes(' '))) return false;
        const target = isOnDrive ? path.replaceAll(/\\+/g, '\\\\') : path;
        const token = Tokenizer.prototype.link.call(this, `${start}<${target}>)`);
        return token ? { ...token, raw } : false;
      },
      // In "12 400 [1][2]" two sources are named by their numbers, which are no part of the text.
      reflink(rest, links) {
        const [raw, number = ''] = /^\[(\d+)\](?:\[\1?\])?/.exec(rest) ?? [];
        const source = links[number];
        if (!raw || !source) return false;
        const text = `[${number}]`;
        const name: Tokens.Text = { type: 'text', raw: text, text };
        // A link holds no other one.
        if (this.lexer.state.inLink) return name;
        return { ...source, type: 'link', raw, text, tokens: [name] };
      },
      // In "- 15. Mai" and "- > 90 %" the date and the sign are text.
      list(rest) {
        return /^\d/.test(rest) && beginsEntry(this.lexer) ? undefined : false;
      },
      blockquote(rest) {
        return /^>=? *\d/.test(rest) && beginsEntry(this.lexer) ? undefined : false;
      },
      // Somebody signs on a longer line.
      hr: (rest) => (/^ {0,3}_{4}/.test(rest) ? undefined : false),
      // Single tildes stand in ranges: 3~5 or 7~9.
      del: (rest) => (rest.startsWith('~~') ? false : undefined),
      // A footnote would vanish as the definition of a link.
      def: (rest) => (/^ {0,3}\[\^/.test(rest) ? undefined : false),
    },
  });
}
