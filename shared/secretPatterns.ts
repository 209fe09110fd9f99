export const MASK = '•••';

const SECRET_KEY =
  /(?:password|passwd|secret|token|authorization|cookie|credential|(?:api|private)[_-]?key)$/i;

export const isSecretField = (name: string): boolean => SECRET_KEY.test(name);

/** Whether a header or a variable may carry a credential; wide, as another word costs little there. */
export const isCredentialName = (name: string): boolean =>
  /auth|key|token|secret|passw|cookie|credential/i.test(name);

/** The order counts. Each pattern keeps what its first group holds and masks the rest. */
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

/** A blank in a name only parts its words: "Basic English.docx" tells no secret. */
export function redactPath(path: string): string {
  const words = path.split(/((?<![:=\s])\s+(?![:=\s]))/);
  return words.map((word) => redactSecrets(word)).join('');
}
