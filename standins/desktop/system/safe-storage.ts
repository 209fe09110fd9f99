/*
 * Encrypts and decrypts texts with AES-256-GCM under a single 32-byte key. The key comes from the
 * Secret Service through the `secret-tool` program or, where that gives none and the caller has
 * allowed it, from a file in the user-data folder. Both directions reach it through `requireKey`
 * and `findKey`, which remembers the first key found in `known` for the rest of the process.
 * `findKey` throws until the app is ready, and the key file has to be allowed before the search
 * that is meant to use it.
 */
import { spawnSync } from 'node:child_process';
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { app } from '../app.ts';

/** A locked keyring asks the user, who may be away. */
const KEYRING_LIMIT_MS = 30_000;
const KEY_LENGTH = 32;
/** Where the key lies in the Secret Service. */
const attributes = ['application', 'orvane', 'purpose', 'safe-storage'];

type Backend = 'gnome_libsecret' | 'basic_text' | 'unknown';

/**
 * Set only by a successful search. After a failure it stays undefined, so the next question runs
 * the search again.
 */
let known: { key: Buffer; backend: Backend } | undefined;

/** Tests leave the keyring of the machine alone. */
const skipsKeyring = Boolean(process.env['DESKTOP_KEY_FILE']);
/** Only for development and tests on machines without a keyring: it protects nothing. */
let mayUseKeyFile = false;

function runSecretTool(args: readonly string[], input = ''): string | null {
  const options = { input, timeout: KEYRING_LIMIT_MS, encoding: 'utf8' } as const;
  const { status, stdout } = spawnSync('secret-tool', args, options);
  // A program that is missing or runs past the limit leaves `status` null, so it ends as null here
  // just like a non-zero exit code.
  return status === 0 ? stdout.trim() : null;
}

function toKey(text: string | null): Buffer | null {
  // Decoding base64 skips invalid characters instead of throwing, so the length check is what
  // turns away damaged text. Null becomes an empty buffer and fails the same check.
  const key = Buffer.from(text ?? '', 'base64');
  return key.length === KEY_LENGTH ? key : null;
}

/** A new key counts only when it can be read back: else the next start would lose what it protects. */
function readKeyringKey(): Buffer | null {
  const stored = toKey(runSecretTool(['lookup', ...attributes]));
  if (stored) return stored;
  const created = randomBytes(KEY_LENGTH).toString('base64');
  const label = '--label=Orvane safe storage';
  // The key goes in through standard input, which keeps it out of the argument list that other
  // processes can read.
  if (runSecretTool(['store', label, ...attributes], created) === null) return null;
  return toKey(runSecretTool(['lookup', ...attributes]));
}

function readKeyFile(): Buffer {
  const path = join(app.getPath('userData'), 'development-key');
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  try {
    // The `wx` flag makes the write fail when the file exists, so a later start keeps the earlier
    // key. Any other write error is swallowed too and shows up at the read below.
    writeFileSync(path, randomBytes(KEY_LENGTH).toString('base64'), { flag: 'wx', mode: 0o600 });
  } catch {
    // It exists from an earlier start.
  }
  const key = toKey(readFileSync(path, 'utf8'));
  if (!key) throw new Error(`${path} holds no key`);
  return key;
}

function findKey(): Buffer | null {
  if (!app.isReady()) throw new Error('safeStorage cannot be used before app is ready');
  if (known) return known.key;
  const key = skipsKeyring ? null : readKeyringKey();
  if (key) known = { key, backend: 'gnome_libsecret' };
  else if (mayUseKeyFile) known = { key: readKeyFile(), backend: 'basic_text' };
  return known?.key ?? null;
}

function requireKey(): Buffer {
  const key = findKey();
  if (!key) throw new Error('Encryption is not available');
  return key;
}

export const safeStorage = {
  isEncryptionAvailable: () => findKey() !== null,

  setUsePlainTextEncryption(isAllowed: boolean): void {
    mayUseKeyFile = isAllowed;
  },

  getSelectedStorageBackend(): Backend {
    findKey();
    return known?.backend ?? 'unknown';
  },

  encryptString(text: string): Buffer {
    // GCM must not use the same start value twice under one key. A fresh one for each call also
    // makes equal texts encrypt differently.
    const start = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', requireKey(), start);
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    // The layout is 12 bytes of start value, 16 bytes of tag, then the ciphertext, so a text of 5
    // bytes gives 33. `decryptString` cuts at the same places, 12 and 28.
    return Buffer.concat([start, cipher.getAuthTag(), encrypted]);
  },

  decryptString(encrypted: Buffer): string {
    const decipher = createDecipheriv('aes-256-gcm', requireKey(), encrypted.subarray(0, 12));
    decipher.setAuthTag(encrypted.subarray(12, 28));
    // `final` throws when the tag does not match, so altered data or another key ends in an error
    // and not in wrong text.
    return decipher.update(encrypted.subarray(28), undefined, 'utf8') + decipher.final('utf8');
  },
};
