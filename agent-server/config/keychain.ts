import type { AsyncEntry } from '@napi-rs/keyring';

/** A locked keychain asks its user for the password, and goes on asking until it has an answer. */
const ANSWER_LIMIT_MS = 30_000;

const sentences = {
  missing: '系统钥匙串没有应答。请在桌面会话中启动 Orvane，然后重试。',
  locked: '正在等待系统钥匙串：它已锁定，密钥保存在其中。请解锁系统钥匙串，然后重试。',
  refused: '系统钥匙串不接受这个密钥。',
  failed: '系统钥匙串出错，请稍后重试。',
};

export class KeychainError extends Error {
  readonly reason: keyof typeof sentences;
  constructor(reason: keyof typeof sentences, cause?: unknown) {
    super(sentences[reason], { cause });
    this.name = 'KeychainError';
    this.reason = reason;
  }
}

/** The system's keychain. An entry is written once and never changed. Fails with `KeychainError`. */
export interface Keychain {
  /** Whether this system has a keychain, locked or not. */
  isPresent(): Promise<boolean>;
  write(entry: string, value: string): Promise<void>;
  /** Undefined when the entry is gone. */
  read(entry: string): Promise<string | undefined>;
  remove(entry: string): Promise<void>;
}

/** The keychain's entries of one data root: another installation has its own. */
export function systemKeychain(root: string): Keychain {
  const known = new Map<string, Promise<string | null>>();

  async function open(entry: string): Promise<AsyncEntry> {
    try {
      const { AsyncEntry } = await import('@napi-rs/keyring');
      // Linux would otherwise fall back to a keyring that a restart of the computer empties.
      return new AsyncEntry(`Orvane ${root}`, entry, { linux: { store: 'secret-service' } });
    } catch (error) {
      throw new KeychainError('missing', error);
    }
  }

  return {
    isPresent: () =>
      // macOS refuses an entry without a name.
      open('presence').then(
        () => true,
        () => false,
      ),
    async write(entry, value) {
      await answerOf((await open(entry)).setPassword(value));
    },
    async read(entry) {
      let reading = known.get(entry);
      if (!reading) {
        const place = await open(entry);
        // Whoever asks again while the user types the password waits for the same answer.
        reading = known.get(entry) ?? place.getPassword();
        known.set(entry, reading);
        reading.catch(() => known.delete(entry));
      }
      return (await answerOf(reading)) ?? undefined;
    },
    async remove(entry) {
      known.delete(entry);
      await answerOf((await open(entry)).deletePassword());
    },
  };
}

async function answerOf<T>(work: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new KeychainError('locked')), ANSWER_LIMIT_MS);
  });
  try {
    return await Promise.race([work, limit]);
  } catch (error) {
    throw error instanceof KeychainError ? error : new KeychainError(reasonOf(error), error);
  } finally {
    clearTimeout(timer);
  }
}

function reasonOf(error: unknown): KeychainError['reason'] {
  const code = error instanceof Error && 'code' in error ? String(error.code) : '';
  if (/^(TooLong|BadEncoding|Invalid|NotSupportedByStore)$/.test(code)) return 'refused';
  if (code !== 'NoStorageAccess') return 'failed';
  // Linux says so where the service runs but nobody has ever made a keyring.
  return /no result found/i.test(String(error)) ? 'missing' : 'locked';
}
