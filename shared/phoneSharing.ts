/** What a chat shows on the phone, and the text that may leave the computer for it. */

export interface PhoneDevice {
  deviceId: string;
  deviceName: string;
}

export interface PhoneShare {
  shareId: string;
  sessionId: string;
  /** A snapshot is only read on the phone; with `sync` messages travel both ways. */
  mode: 'snapshot' | 'sync';
  /** The phone may ask for report copies in the session's project. */
  projectId?: string;
  /** Seconds since 1970, like `updated`. */
  expiresAt: number;
  updated: number;
  version: number;
  /** This computer sends new texts by itself. */
  autoText?: boolean;
}

export interface PhoneShareView {
  /** The enterprise space that pays, or null for the personal one. */
  spaceId: string | null;
  devices: PhoneDevice[];
  /** This computer's id, once it is bound. */
  deviceId?: string;
  share?: PhoneShare;
}

/** The sessions whose new texts this computer sends by itself. */
export interface AutoSyncGrants {
  grants: { sessionId: string; shareId: string; expiresAt: number; since: number }[];
  owner: string;
  username: string;
  spaceId: string | null;
}

export interface ShareRow {
  id: string;
  seq: number;
  role: 'user' | 'assistant';
  content: string;
  /** `cloud`: written on the phone. */
  origin: 'desktop' | 'cloud';
}

export interface SharePage {
  messages: ShareRow[];
  nextSeq: number;
  hasMore: boolean;
  version: number;
}

export const longestSharedText = 6_000;
export const longestShareTitle = 150;

const HIDDEN_SECTIONS = [
  'think',
  'thinking',
  'reasoning',
  'analysis',
  'tool_call',
  'tool_response',
  'system',
  'orvane-context-v1',
  'orvane-expert-v1',
  'orvane-file-v1',
].join('|');
const PASSWORDS = 'password|passwd|pwd|passphrase|密码|口令';
/** What stands before a secret; "secret" alone also begins ordinary sentences. */
const SECRET_WORDS = [
  PASSWORDS,
  'token|cookie|authorization|密钥|秘钥|私钥|令牌|授权码|[_-]pass(?![a-z])',
  '(?:api|app|access|account|private|secret|aes)[ _-]?key',
  '(?:jsession|phpsess)id(?=[^\\S\\n]*=)',
  '[\\w-]secret|(?:client|app|api|shared) secret|secret(?=[_"\'`]|[^\\S\\n]*=)',
].join('|');

/** Followed by letters, digits, "_" and "-", each begins the keys of one well-known issuer. */
const KEY_BEGINNINGS = [
  'sk-|[sr]k_(?:live|test)_|whsec_',
  'gh[pousr]_|github_pat_|gl(?:pat|dt|rt|ft|ptt|cbt|oas|soat|imt|agent)-',
  'xox[a-z]-|xapp-|GOCSPX-|npm_|pypi-|hf_|shp(?:at|ca|pa|ss)_',
].join('|');
/** Such beginnings are parts of words as well, so here the letter case counts. */
const EXACT_KEYS = [
  '(?:AKIA|ASIA|AKID|AKLT|LTAI)(?=[A-Za-z]*\\d)[A-Za-z\\d]{10,}',
  'AIza[\\w-]{30,}|ya29\\.[\\w-]{16,}|SG\\.[\\w-]{16,}\\.[\\w-]{16,}',
  // A JSON Web Token.
  'eyJ[\\w-]{8,}(?:\\.[\\w-]+)+',
].join('|');

/**
 * The order counts. A path begins with any slash, and what follows it in its line may belong to it.
 * A pattern that looks ahead for its end gives up where it could begin anew: a long text full of
 * such beginnings would take minutes.
 */
const REDACTIONS: readonly [pattern: RegExp, replacement: string][] = [
  // First, or one of them inside a word would keep that word from being known.
  [/[^\P{Cc}\n\t]|\p{Cf}/gu, ''],
  [/data:(?:(?!data:)[^\s,])*;base64,[a-z0-9+/=_-]*/gi, '[附件已隐藏]'],
  [
    new RegExp(
      `<(${HIDDEN_SECTIONS})(?:\\s(?:(?!<(?:${HIDDEN_SECTIONS})\\s)[^>])*)?>[^]*?(?:</\\1\\s*>|$)`,
      'gi',
    ),
    '',
  ],
  [/<\|tool_[^]*$/i, ''],
  [/-----BEGIN [A-Z0-9 ]*PRIVATE KEY[^]*$/, '[私钥已隐藏]'],
  [/\b(?:bearer|basic)\s+\S+/gi, '[凭据已隐藏]'],
  [new RegExp(`(?<![a-z\\d])(?:${KEY_BEGINNINGS})[\\w-]{8,}`, 'gi'), '[凭据已隐藏]'],
  [new RegExp(`(?<![\\w-])(?:${EXACT_KEYS})`, 'g'), '[凭据已隐藏]'],
  [
    new RegExp(
      `(?:${SECRET_WORDS})[\\w-]{0,64}(?: (?:id|secret))?["'\`*]{0,3}(?: ?(?:为|是|如下))?[^\\S\\n]*[:=：].*`,
      'gi',
    ),
    '[凭据已隐藏]',
  ],
  // A variable of the environment. In small letters it is often the key of a table, and with blanks
  // a constant of a program, such as 'notes-v2': there a word is a secret, also within a call, if it
  // has three digits, or one before a letter. A date or a short number is none.
  [
    /(?<=[A-Z\d])_KEY(?:=(?!=)|[^\S\n]+=(?!=).{0,200}?(?<![\w+/-])(?![\d-]{8,15}(?![\w+/-]))(?=[\w+/-]*?\d(?:[A-Za-z]|(?:[\w+/-]*?\d){2}))[\w+/-]{8}).*/g,
    '[凭据已隐藏]',
  ],
  // Behind "is" only what looks like a password goes: "密码是 abc123", a cell of a table.
  [
    new RegExp(
      `(?:${PASSWORDS}|(?:app|client|corp)[ _-]?secret)["'\`*]{0,3}[^\\S\\n]*(?:为|是|is|\\|)[^\\S\\n]*["'\`*]{0,3}(?=[!-~]{0,64}\\d)[!-~]{6,}`,
      'gi',
    ),
    '[凭据已隐藏]',
  ],
  // The user and password in a database's address or a command.
  [/(?<!\S)[^\s@]{1,200}@(?=(?:tcp|udp|unix)\()/gi, '[凭据已隐藏]'],
  [/(?<=\s-u\s{1,4})[^\s:]{1,64}:\S+/g, '[凭据已隐藏]'],
  [/(?:file:|[a-z]:(?=[\\/])|~(?=\/))?(?:\/|\\\\|(?<=:)\\).*/gi, '[路径已隐藏]'],
];

/** Leaves out what the phone must not see: paths, credentials, files and the agent's inner steps. */
export function redactSharedText(text: string): string {
  let shown = text;
  // What one step removes may have kept another from finding its own.
  for (let before = ''; before !== shown;) {
    before = shown;
    for (const [pattern, replacement] of REDACTIONS) shown = shown.replace(pattern, replacement);
  }
  return shown.trim();
}
