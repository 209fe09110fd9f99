/** A word goes on up to the first white space that is neither quoted nor escaped. */
const posixWord = /(?:'[^']*'?|"(?:\\[^]|[^"])*"?|\\[^]?|[^\s'"\\])+/g;
const posixPiece = /'([^']*)'?|"((?:\\[^]|[^"])*)"?|\\([^])/g;

function unquotePosix(word: string): string {
  return word.replaceAll(
    posixPiece,
    (_piece, single?: string, double?: string, escaped?: string) =>
      single ?? escaped ?? double?.replaceAll(/\\(["\\$])/g, '$1') ?? '',
  );
}

/** Backslashes are special only before a double quote, where each pair of them stands for one. */
const windowsWord = /(?:\\[\\"]|"(?:\\[\\"]|[^"])*"?|[^\s"])+/g;

function unquoteWindows(word: string): string {
  return word.replaceAll(/(\\*)"/g, (_piece, { length }: string) =>
    '\\'.repeat(Math.floor(length / 2)).concat(length % 2 ? '"' : ''),
  );
}

function quotePosix(word: string): string {
  return /^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", `'"'"'`)}'`;
}

function quoteWindows(word: string): string {
  if (/^[^\s"]+$/.test(word)) return word;
  return `"${word.replaceAll(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`;
}

const isWindows = () => globalThis.window?.desktopBridge?.platform === 'win32';

/** Nothing is expanded. A quote that is not closed takes the rest of the text. */
export function splitCommandLine(text: string, windows: boolean): string[] {
  const words = text.match(windows ? windowsWord : posixWord) ?? [];
  return words.map(windows ? unquoteWindows : unquotePosix);
}

export function parseCommandLine(text: string): { cmd: string; args: string[] } {
  const [cmd = '', ...args] = splitCommandLine(text.trim(), isWindows());
  return { cmd, args };
}

/** The line that splits into these words again. */
export function quoteCommandLine(
  cmd: string,
  args: readonly string[] = [],
  windows = isWindows(),
): string {
  return [cmd, ...args].map(windows ? quoteWindows : quotePosix).join(' ');
}
