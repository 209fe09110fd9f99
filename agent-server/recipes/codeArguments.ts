/** What may stand in front of the program that a command starts. */
const LEADS =
  /^(?:\w+=.*|-.*|\d+[smh]?|[{!]|\{\}|if|while|until|then|do|else|exec|env|nice|sudo|time|timeout|xargs)$/s;
/** These read, compare and move: their `-c` and `-e` name no code. */
const PLAIN_PROGRAM =
  /^(?:\[{1,2}|test|[efz]?grep|rg|ls|cat|cp|mv|ln|rm|mkdir|touch|echo|printf|wc|head|tail|sort|uniq|cut|tr|diff|cmp|stat|file|find|\w+sum|tar|g?zip|unzip|curl|wget|jq|g?sed)$/;
/** The first argument of awk is a program. */
const AWK = /(?:^|\/)[gmn]?awk$/;
const CODE_OPTION = /^(?:-[a-z]{0,2}[ce]|--(?:eval|exec|execute|command))$/;
/** The same options with their text in one word. */
const CODE_WORD = /^(?:-[a-z]{0,2}[ce]['"]|--(?:eval|exec|execute|command)=)/;
/** These put their arguments together to commands and give them to a shell. */
const RUNS_ARGUMENTS =
  /(?:^|\/)(?:watch|parallel|hyperfine|concurrently|start-server-and-test|cross-env-shell|tmux|entr)$/;
export const INTERPRETER = String.raw`(?:(?:ba|da|k|z)?sh|python[\d.]*|node|perl|ruby|php)`;
/** What is written goes to an interpreter, which has no file to run and so runs this. */
const TO_INTERPRETER = new RegExp(
  String.raw`^(?:'[^']*'|"(?:\\[^]|[^"\\])*"|\\[^]|[^'"\\\n;&|]|\|(?!\|))*\|\s*(?:sudo\s+)?${INTERPRETER}(?:\s+-\S*)*\s*(?:$|[\n;&|)"${'`'}])`,
);
/** More than a path, a name or an option has. */
const BEYOND_NAMES = /[^\p{L}\p{N}\w./:=@%~-]/u;

/**
 * The words of the innermost command that `before` ends in, and the mark that its end is quoted
 * with. The last word goes on behind it.
 */
function openWords(before: string): { words: string[]; quote: string } {
  const outer: { end: string; words: string[]; quote: string }[] = [];
  let words = [''];
  let quote = '';
  const add = (text: string) => words.push(`${words.pop() ?? ''}${text}`);
  for (const [mark] of before.matchAll(/\\[^]|\$\(|[^]/g)) {
    const around = outer.at(-1);
    if (quote === "'" || quote === '\n') {
      add(mark);
      if (!mark.endsWith(quote)) continue;
      if (quote === '\n') words = [''];
      quote = '';
    } else if (around?.end === mark && (quote === '' || mark === '`')) {
      outer.pop();
      ({ words, quote } = around);
      add('_');
    } else if (mark === '`' || mark === '$(') {
      outer.push({ end: mark === '`' ? mark : ')', words, quote });
      [words, quote] = [[''], ''];
    } else if (quote === '' && /^[;&|()\n]$/.test(mark)) words = [''];
    else if (quote === '' && /^\s$/.test(mark)) words.push(...(words.at(-1) ? [''] : []));
    else {
      // A comment ends with its line, whatever quotes it has.
      if (quote === '' && mark === '#' && words.at(-1) === '') quote = '\n';
      else if (mark === quote) quote = '';
      else if (quote === '' && /^['"]$/.test(mark)) quote = mark;
      add(mark);
    }
  }
  return { words, quote };
}

/** What a program gets of a word. */
const unquoted = (word: string) =>
  word.replace(
    /'([^']*)(?:'|$)|"((?:\\[^]|[^"\\])*)(?:"|$)|\\([^])/g,
    (_, single?: string, double?: string, sign?: string) =>
      single ?? double?.replace(/\\(["\\$`])/g, '$1') ?? sign ?? '',
  );

/**
 * What stands before a place in its own word, where the command hands this word to an interpreter:
 * a shell, a language, or a program that starts others. Who leaves the whole word to a value means
 * a command.
 */
export function codeBefore(before: string, after: string): string | undefined {
  const { words, quote } = openWords(before);
  const own = words.pop() ?? '';
  const text = unquoted(own);
  const [rest = ''] = quote ? after.split(quote) : after.split(/[\s;&|)]/);

  const inner = words.slice(words.findLastIndex((word) => /^-(?:exec|ok)(?:dir)?$/.test(word)) + 1);
  const runner = findRunner(inner, after.slice(rest.length + quote.length));
  if (runner >= 0) {
    const [first = ':::', ...more] = inner.slice(runner + 1).filter((word) => !LEADS.test(word));
    // `parallel` quotes what it puts into its command.
    if (more.some((word) => word.startsWith(':::'))) return undefined;
    return text + rest !== '' || !first.startsWith(':::') ? text : undefined;
  }
  if (text + rest === '') return undefined;

  const awk = inner.findLastIndex((word) => AWK.test(word));
  const start = awk < 0 ? inner.findIndex((word) => !LEADS.test(word)) : awk;
  if (start < 0) return undefined;
  const program = unquoted(inner[start] ?? '').replace(/.*\//s, '');
  const args = inner.slice(start + 1);
  return handsOver(program, args, own, text, rest) ? text : undefined;
}

/** Where the program stands whose arguments a shell or another interpreter runs. */
function findRunner(words: string[], behind: string): number {
  const start = words.findIndex((word) => !LEADS.test(word));
  const program = words[start] ?? '';
  if (/^(?:echo|printf)$/.test(program) && TO_INTERPRETER.test(behind)) return start;
  return PLAIN_PROGRAM.test(program) ? -1 : words.findIndex((word) => RUNS_ARGUMENTS.test(word));
}

function handsOver(program: string, args: string[], own: string, text: string, rest: string) {
  if (PLAIN_PROGRAM.test(program)) return false;
  if (AWK.test(program)) {
    const isOption = (word: string, at: number) =>
      word.startsWith('-') || /^-[vF]$/.test(args[at - 1] ?? '');
    return args.every(isOption) && !own.startsWith('-') && !/^-[vFf]$/.test(args.at(-1) ?? '');
  }
  // A name in the settings of `git` runs nothing, unlike an alias, an editor or a pager; nor does a
  // variable for a container.
  if (program === 'git' && text.startsWith('user.')) return false;
  if (/^(?:docker|podman)$/.test(program) && /^\w+=/.test(text)) return false;
  if (CODE_OPTION.test(args.at(-1) ?? '') || CODE_WORD.test(own)) return true;
  if (program === 'git') return text.startsWith('!') || args.includes('foreach');
  // The rules of a makefile hand their variables to a shell.
  if (program === 'make') return text.includes('=');
  const isCode =
    program === 'sqlite3' ||
    (program === 'deno' && args.includes('eval')) ||
    (program.startsWith('python') && args.includes('-m'));
  if (isCode) return BEYOND_NAMES.test(text + rest);
  // What any other program does with a text that reads as a command, nobody can tell here.
  const [first = '', ...more] = text.trimStart().split(/\s+/);
  return more.length > 0 && PLAIN_PROGRAM.test(first) && !args.at(-1)?.startsWith('-');
}
