import { randomUUID } from 'node:crypto';
import { mkdir, readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { stringify } from 'yaml';
import type { JsonObject } from '../contracts.ts';
import { rm } from './busyFiles.ts';
import { lock, readTextFile, replaceFile } from './changeFile.ts';
import { type Keychain, KeychainError, systemKeychain } from './keychain.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { assign, entriesOf, entriesReader, parse, write } from './yamlFile.ts';

/** After this long whoever writes an entry has named it or given up. */
const WRITING_LIMIT_MS = 10 * 60_000;

/** Tells which entries of the keychain are ours; it holds no secret. */
interface Index {
  /** The entry of each secret. */
  keys: Record<string, string>;
  /** Entries that no secret needs, with the time from which they may be deleted. */
  discarded: Record<string, number>;
}

/**
 * Secrets lie in the system's keychain, and in `secrets.yaml` where there is none. A secret of the
 * file comes first: it has not been taken over yet.
 */
export interface SecretStore {
  read: (name: string) => Promise<string | undefined>;
  /** Answers without the keychain, which may be locked. */
  names: () => Promise<string[]>;
  /** Sets the given secrets together; undefined removes one. */
  change: (values: Record<string, string | undefined>) => Promise<void>;
  place: () => Promise<'keychain' | 'file'>;
  /**
   * Takes the secrets of the file over into the keychain; what fails stays in the file. Removes
   * copies of the file that a killed process has left.
   */
  takeOver: () => Promise<void>;
}

/**
 * The application turns the keychain off as soon as there is a file of secrets, and says by the
 * second variable that nothing but the file is the reason.
 */
export function chosenKeychain(root: string): Keychain | undefined {
  const { NIMBREL_DISABLE_KEYRING, ORVANE_TAKE_OVER_SECRETS } = process.env;
  return NIMBREL_DISABLE_KEYRING && !ORVANE_TAKE_OVER_SECRETS ? undefined : systemKeychain(root);
}

export function openSecretStore(root: string, keychain: Keychain | undefined): SecretStore {
  const filePath = join(root, 'config', 'secrets.yaml');
  const indexPath = join(root, 'config', 'keychain.yaml');
  const parseFile = entriesReader(filePath);
  const parseIndex = entriesReader(indexPath);

  async function readFile(): Promise<[string, string][]> {
    return Object.entries(parseFile((await readTextFile(filePath)) ?? '')).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '',
    );
  }

  async function readIndex(): Promise<Index> {
    const { keys, discarded } = parseIndex((await readTextFile(indexPath)) ?? '');
    return {
      keys: isObject(keys) ? (keys as Index['keys']) : {},
      discarded: isObject(discarded) ? (discarded as Index['discarded']) : {},
    };
  }

  async function saveFile(values: JsonObject): Promise<void> {
    const text = await readTextFile(filePath);
    const secrets = parse(text ?? '', filePath);
    assign(secrets, values);
    const changed = write(secrets);
    if (Object.keys(entriesOf(secrets)).length > 0) {
      if (changed !== text) await replaceFile(filePath, 0o600, changed);
    } else if (text !== undefined) await rm(filePath);
  }

  async function saveIndex(index: Index): Promise<void> {
    const isEmpty = [index.keys, index.discarded].every((part) => Object.keys(part).length === 0);
    if (isEmpty) await rm(indexPath, { force: true });
    else await replaceFile(indexPath, 0o600, stringify(index));
  }

  /** One process at a time decides where a secret lies; the keychain itself is asked outside. */
  async function exclusively<T>(work: () => Promise<T>): Promise<T> {
    await mkdir(join(root, 'config'), { recursive: true, mode: 0o700 });
    const unlock = await lock(`${filePath}.lock`);
    try {
      return await work();
    } finally {
      unlock();
    }
  }

  async function findCopies(): Promise<string[]> {
    const names = await readdir(dirname(filePath)).catch(() => []);
    return names.filter((name) => /^secrets\.yaml\.[\w-]+\.tmp$/.test(name));
  }

  /**
   * A killed process may have left copies of the file; whoever writes one now holds the lock. A
   * copy that another program has open is tried again at the next change or start.
   */
  async function removeLeftCopies(): Promise<void> {
    const copies = await findCopies();
    await Promise.allSettled(copies.map((name) => rm(join(dirname(filePath), name))));
  }

  function changeIndex(change: (index: Index) => void): Promise<void> {
    return exclusively(async () => {
      const index = await readIndex();
      change(index);
      await saveIndex(index);
    });
  }

  /** Answers the entry, which is still to be named; until then it counts as discarded. */
  async function writeEntry(keys: Keychain, name: string, value: string): Promise<string> {
    const entry = `${name}/${randomUUID()}`;
    await changeIndex((index) => (index.discarded[entry] = Date.now() + WRITING_LIMIT_MS));
    try {
      await keys.write(entry, value);
    } catch (error) {
      const wasRefused = error instanceof KeychainError && error.reason !== 'locked';
      if (wasRefused) await changeIndex((index) => delete index.discarded[entry]);
      throw error;
    }
    // An entry that cannot be read back stays discarded, so that no copy is left that nobody knows.
    if ((await keys.read(entry)) !== value) throw new KeychainError('refused');
    return entry;
  }

  /** Answers the entry of the keychain; undefined when the secret belongs into the file. */
  async function place(name: string, value: string): Promise<string | undefined> {
    if (!keychain) return undefined;
    try {
      if (!(await keychain.isPresent())) throw new KeychainError('missing');
      const entry = (await readIndex()).keys[name];
      if (entry && (await keychain.read(entry)) === value) return entry;
      return await writeEntry(keychain, name, value);
    } catch (error) {
      if (!(error instanceof KeychainError)) throw error;
      if (error.reason === 'refused') return undefined;
      // A keychain that has served before will do so again; a file would divide the secrets.
      const hasServed = Object.keys((await readIndex()).keys).length > 0;
      const hasFile = (await readTextFile(filePath)) !== undefined;
      if (error.reason === 'missing' && (hasFile || !hasServed)) return undefined;
      throw error;
    }
  }

  /** What cannot be deleted now is tried again at the next start. */
  async function deleteDiscarded(): Promise<void> {
    if (!keychain) return;
    const { discarded } = await readIndex();
    const due = Object.keys(discarded).filter((entry) => (discarded[entry] ?? 0) <= Date.now());
    const deleted: string[] = [];
    for (const entry of due) {
      try {
        await keychain.remove(entry);
        deleted.push(entry);
      } catch (error) {
        if (!(error instanceof KeychainError)) throw error;
        // Another process may be deleting the same entry; a locked keychain refuses them all.
        if (error.reason === 'locked') break;
      }
    }
    if (deleted.length > 0) {
      await changeIndex((index) => deleted.forEach((entry) => delete index.discarded[entry]));
    }
  }

  async function read(name: string): Promise<string | undefined> {
    const inFile = (await readFile()).find(([known]) => known === name);
    if (inFile) return inFile[1];
    const entry = (await readIndex()).keys[name];
    if (!keychain || !entry) return undefined;
    const value = await keychain.read(entry);
    if (value !== undefined) return value;
    // Another process may have replaced the entry meanwhile.
    return (await readIndex()).keys[name] === entry ? undefined : read(name);
  }

  return {
    read,
    async names() {
      const inKeychain = keychain ? Object.keys((await readIndex()).keys) : [];
      return [...new Set([...(await readFile()).map(([name]) => name), ...inKeychain])];
    },
    async change(values) {
      const entries = new Map<string, string | undefined>();
      for (const [name, value] of Object.entries(values)) {
        entries.set(name, value ? await place(name, value) : undefined);
      }
      await exclusively(async () => {
        const index = await readIndex();
        const before = JSON.stringify(index);
        for (const [name, entry] of entries) point(index, name, entry);
        // What the file gains, it gains first; what it loses, it loses last.
        const inFile = Object.entries(values).filter(
          ([name, value]) => value && !entries.get(name),
        );
        if (inFile.length > 0) await saveFile(Object.fromEntries(inFile));
        if (JSON.stringify(index) !== before) await saveIndex(index);
        const kept = new Set(inFile.map(([name]) => name));
        const gone = Object.keys(values).filter((name) => !kept.has(name));
        if (gone.length > 0)
          await saveFile(Object.fromEntries(gone.map((name) => [name, undefined])));
        // What the user takes away must not lie on in one of them.
        await removeLeftCopies();
      });
      await deleteDiscarded();
    },
    place: async () => ((await keychain?.isPresent()) ? 'keychain' : 'file'),
    async takeOver() {
      if ((await findCopies()).length > 0) await exclusively(removeLeftCopies);
      if (!keychain) return;
      const waiting = await readFile();
      if (waiting.length > 0 && !(await keychain.isPresent())) return;
      for (const [name, value] of waiting) {
        try {
          const entry = await writeEntry(keychain, name, value);
          await exclusively(async () => {
            const index = await readIndex();
            // Changed, removed or taken over by another process since it was read.
            const isCurrent = (await readFile()).some(
              ([known, now]) => known === name && now === value,
            );
            if (isCurrent) point(index, name, entry);
            else index.discarded[entry] = 0;
            await saveIndex(index);
            if (isCurrent) await saveFile({ [name]: undefined });
          });
        } catch (error) {
          if (!(error instanceof KeychainError)) throw error;
          // Each further secret would ask the user for the password again.
          if (error.reason === 'locked') return;
        }
      }
      await deleteDiscarded();
    },
  };
}

function point(index: Index, name: string, entry: string | undefined): void {
  const former = index.keys[name];
  if (former && former !== entry) index.discarded[former] = 0;
  if (!entry) {
    delete index.keys[name];
    return;
  }
  index.keys[name] = entry;
  delete index.discarded[entry];
}
