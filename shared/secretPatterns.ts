/** What looks like a secret in a text that is shown or passed on. */

export const MASK = '•••';

const SECRET_KEY =
  /(?:password|passwd|secret|token|authorization|cookie|credential|(?:api|private)[_-]?key)$/i;

export const isSecretField = (name: string): boolean => SECRET_KEY.test(name);

/** Whether a header or a variable may carry a credential; wide, as another word costs little there. */
export const isCredentialName = (name: string): boolean =>
  /auth|key|token|secret|passw|cookie|credential/i.test(name);

/** In this order: each pattern keeps what its first group holds and masks the rest. */
const SECRETS: readonly [pattern: RegExp, replacement: string][] = [
  [
    /(-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY-----)[^]*?(?:-----END [A-Z0-9 ]{0,40}PRIVATE KEY-----|$)/gi,
    '$1 …',
  ],
  [/\b((?:set-)?cookie[ \t]*:[ \t]*)[^\s][^\r\n]*/gi, `$1${MASK}`],
  [/\b((?:bearer|basic)\s+)[^\s"';,]+/gi, `$1${MASK}`],
  [
    // A quoted value may hold escaped quotes, and its end may be missing.
    /((?:password|passwd|secret|token|authorization|cookie|credential|api[_-]?key)["']?(?:\s*[:=]\s*|\s+))(?:"(?:\\.|[^"\\\r\n])*"?|'(?:\\.|[^'\\\r\n])*'?|[^\s"'&;,]+)/gi,
    `$1${MASK}`,
  ],
  [/(\b\w+:\/\/[^/\s:@]*:)[^/\s]+@/g, `$1${MASK}@`],
  [/\b(?:sk-|ghp_|github_pat_|AKIA)[\w-]{10,}/g, MASK],
];

export function redactSecrets(text: string): string {
  return SECRETS.reduce((masked, [pattern, mask]) => masked.replace(pattern, mask), text);
}

/** Letters and digits of a key: no path, no pattern of files, no host behind a name. */
const WORD = String.raw`[\w.+=%!-]+`;
const NAME = 'password|passwd|secret|token|authorization|cookie|credential|api[_-]?key';

/** Each keeps its first group. None hides a whole word, or a part of a path. */
const PLAIN_SECRETS = [
  new RegExp(String.raw`((?:${NAME})=["']?)${WORD}(?=["']?(?:[ \n;&]|$))`, 'gi'),
  new RegExp(String.raw`(\b\w+://[\w.-]*:)${WORD}(?=@)`, 'g'),
  /((?<![^ ="'])(?:sk-|ghp_|github_pat_|AKIA))(?=[\w-]*\d)(?=[\w-]*\w{12})[\w-]+(?![^ \n"'])/g,
];
const QUOTED = /"[^"]*"|'[^']*'/g;
const HEADER = new RegExp(`^(.[\\w-]*(?:${NAME}): (?:bearer |basic )?)${WORD}(.)$`, 'i');
/** With these a quote may not be what it seems. */
const UNSURE_QUOTES = /[#<]|\\["']/;

/**
 * The same for what the user is asked to allow. There a mask must never cover what the call does,
 * so in doubt a secret stays to be seen.
 */
export function redactPlainSecrets(text: string): string {
  // A value that is put in elsewhere may be a command or a file there.
  if (/[$`]|%\w+%|\beval\b/.test(text)) return text;
  const shown = UNSURE_QUOTES.test(text)
    ? text
    : text.replace(QUOTED, (quoted) => quoted.replace(HEADER, `$1${MASK}$2`));
  return PLAIN_SECRETS.reduce((masked, pattern) => masked.replace(pattern, `$1${MASK}`), shown);
}
