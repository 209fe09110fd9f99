import { sep } from 'node:path';
import { createContext, Script } from 'node:vm';
import { matchesWildcards } from './wildcards.ts';

const MATCH_LIMIT = 200;
const LINE_LIMIT = 300;
/** Expressions go over so much text at once, and may take so long for it. */
const BATCH_LENGTH = 2_000_000;
const BATCH_LIMIT_MS = 1_000;

const script = new Script('work()');

/** An expression may take for ever on a single line, and nobody else would be served meanwhile. */
function withinLimit(work: () => void): void {
  try {
    script.runInContext(createContext({ work }), { timeout: BATCH_LIMIT_MS });
  } catch (cause) {
    throw new Error('This expression takes too long; search for a simpler one.', { cause });
  }
}

/** Undefined for a plain text. */
function readExpression(pattern: string): RegExp | undefined {
  if (!/[\\^$.|?*+()[\]{}]/.test(pattern)) return undefined;
  try {
    return new RegExp(pattern.replace(/^\(\?i\)/, ''), 'i');
  } catch {
    return undefined;
  }
}

const fileName = (path: string) => path.split('/').at(-1) ?? path;

/** Few braces can stand for very many patterns. */
const MOST_VARIANTS = 1_000;

/** Folders of any depth may also be none, and braces stand for each of their parts. */
function variantsOf(pattern: string): string[] {
  let variants = [pattern];
  for (let known = 0; known < variants.length && variants.length < MOST_VARIANTS;) {
    known = variants.length;
    const spelled = variants.flatMap((variant) => {
      const [choice, parts] = /\*\*\/|\{([^{}]*,[^{}]*)\}/.exec(variant) ?? [];
      if (!choice) return variant;
      const options = parts?.split(',') ?? ['', '*/'];
      return options.map((option) => variant.replace(choice, () => option));
    });
    variants = spelled.slice(0, MOST_VARIANTS);
  }
  return variants;
}

/** Paths have slashes on every system; a pattern may also have Windows' own separators there. */
function nameTest(pattern: string): (path: string) => boolean {
  const wanted = pattern.toLowerCase().replaceAll(sep, '/').replace(/^\.\//, '');
  const names = (path: string) => [fileName(path), path].map((name) => name.toLowerCase());
  if (!/[*?]/.test(pattern)) {
    return (path) => {
      const [name = '', whole = ''] = names(path);
      return name.includes(wanted) || whole.endsWith(wanted);
    };
  }
  const variants = variantsOf(wanted);
  return (path) => {
    const [name = '', whole = ''] = names(path);
    return variants.some((variant) =>
      matchesWildcards(variant.includes('/') ? whole : name, variant),
    );
  };
}

/** The lines in which `find` finds a place, cut around it. */
function linesWith(path: string, content: string, find: (line: string) => number): string[] {
  return content.split(/\r?\n/).flatMap((line, index) => {
    const found = find(line);
    if (found < 0) return [];
    const start = Math.max(0, found - LINE_LIMIT / 2);
    const end = start + LINE_LIMIT;
    const shown = line.slice(start, end).trim().toWellFormed();
    return [`${path}:${index + 1}: ${start > 0 ? '…' : ''}${shown}${end < line.length ? '…' : ''}`];
  });
}

/**
 * Finds a pattern as it stands. Only when that is nowhere does it count as a regular expression:
 * people search for "f(x)" more often than for "fx".
 */
export class TextSearch {
  readonly #text: string;
  readonly #expression: RegExp | undefined;
  readonly #isNamed: (path: string) => boolean;
  /** Such a pattern means names where any fits it, and content only otherwise. */
  readonly isForNames: boolean;
  #found: string[] = [];
  #expressed: string[] = [];
  /** Without a content the name itself is what is searched. */
  #waiting: { path: string; content?: string }[] = [];
  #waitingLength = 0;

  /** Stands before each path that is told. */
  readonly above: string;

  constructor(pattern: string, above = '') {
    this.above = above;
    this.#text = pattern.toLowerCase();
    this.#expression = readExpression(pattern);
    this.#isNamed = nameTest(pattern);
    this.isForNames = /[*?]/.test(pattern);
  }

  get hasFound(): boolean {
    return this.#found.length > 0;
  }

  get isFull(): boolean {
    return this.#found.length >= MATCH_LIMIT;
  }

  addName(path: string): void {
    if (this.#isNamed(path)) this.#found.push(path);
  }

  addContent(path: string, content: string): void {
    if (content.toLowerCase().includes(this.#text)) {
      const find = (line: string) => line.toLowerCase().indexOf(this.#text);
      this.#found.push(...linesWith(path, content, find));
    }
    this.#keepForExpression({ path, content });
  }

  /** The content of a file among others, whose name counts too. What is no text has none. */
  addFile(path: string, content: string | undefined): void {
    this.#keepForExpression({ path });
    if (content) this.addContent(path, content);
  }

  #keepForExpression(searched: { path: string; content?: string }): void {
    if (!this.#expression || this.hasFound || this.#expressed.length >= MATCH_LIMIT) return;
    this.#waiting.push(searched);
    this.#waitingLength += (searched.content ?? searched.path).length;
    if (this.#waitingLength > BATCH_LENGTH) this.#express(this.#expression);
  }

  #express(expression: RegExp): void {
    const waiting = this.#waiting;
    this.#waiting = [];
    this.#waitingLength = 0;
    withinLimit(() => {
      for (const { path, content } of waiting) {
        if (content !== undefined)
          this.#expressed.push(...linesWith(path, content, (line) => line.search(expression)));
        // Else all that lies below a folder of such a name would be found.
        else if (expression.test(expression.source.includes('/') ? path : fileName(path)))
          this.#expressed.push(path);
      }
    });
  }

  /** `isWhole`: nothing was left unsearched. */
  result(isWhole: boolean): string[] {
    if (this.#expression && !this.hasFound) this.#express(this.#expression);
    const found = this.hasFound ? this.#found : this.#expressed;
    const matches = found.map((match) => this.above + match);
    if (isWhole && matches.length <= MATCH_LIMIT) return matches;
    return [...matches.slice(0, MATCH_LIMIT), '[Stopped here; there may be more.]'];
  }
}
