/** What the user opened and starred in the library, kept on this computer for each account. */
import { createStore, type Store } from '../../lib/store.ts';
import {
  isLocalEntry,
  type LibraryItem,
  libraryItemKey,
  type LibraryLocalEntry,
} from './libraryItems.ts';
import { storeText } from '../../lib/localTexts.ts';

export interface LibraryHistoryEntry {
  readonly key: string;
  /** When it was last opened, in milliseconds; 0 for never. */
  readonly time: number;
  readonly star: boolean;
  /** Files of the cloud are found again by their key. */
  readonly local?: LibraryLocalEntry;
}

export type HistoryAction = 'open' | 'star' | 'remove';

const MOST_WITHOUT_STAR = 100;

const isText = (value: unknown): value is string => typeof value === 'string';

function isLibraryHistoryEntry(value: unknown): value is LibraryHistoryEntry {
  if (typeof value !== 'object' || value === null) return false;
  const { key, time, star, local } = value as Partial<LibraryHistoryEntry>;
  if (!isText(key) || !Number.isFinite(time) || typeof star !== 'boolean') return false;
  if (local === undefined) return key.startsWith('cloud:');
  return (
    isText(local?.root) &&
    isText(local.name) &&
    Array.isArray(local.parts) &&
    local.parts.every(isText) &&
    local.directory !== true &&
    key === libraryItemKey(local)
  );
}

/** What is stored under the key; whatever has another form is passed over. */
export function readRecentLibraryItems(storageKey: string): LibraryHistoryEntry[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]');
    return Array.isArray(stored) ? stored.filter(isLibraryHistoryEntry) : [];
  } catch {
    return [];
  }
}

function withChange(
  entries: readonly LibraryHistoryEntry[],
  item: LibraryItem,
  action: HistoryAction,
): LibraryHistoryEntry[] {
  const key = libraryItemKey(item);
  const former = entries.find((entry) => entry.key === key);
  const changed = entries.filter((entry) => entry.key !== key);
  if (action !== 'remove') {
    changed.unshift({
      key,
      time: action === 'open' ? Date.now() : (former?.time ?? 0),
      star: (former?.star ?? false) !== (action === 'star'),
      ...(isLocalEntry(item) && { local: item }),
    });
  }
  return changed.filter(
    ({ star, time }, place) => star || (time !== 0 && place < MOST_WITHOUT_STAR),
  );
}

export class LibraryHistory {
  readonly entries: Store<readonly LibraryHistoryEntry[]>;
  readonly #storageKey: string;
  /** Changes that could not be stored last as long as the page. */
  #isStored = true;

  constructor(account: string) {
    this.#storageKey = `orvane.library.history.v1.${account}`;
    this.entries = createStore<readonly LibraryHistoryEntry[]>(
      readRecentLibraryItems(this.#storageKey),
    );
  }

  /** Takes over what other windows change, until the returned function is called. */
  follow(): () => void {
    const take = ({ key }: StorageEvent) => {
      if (key === this.#storageKey) this.entries.set(readRecentLibraryItems(key));
    };
    window.addEventListener('storage', take);
    return () => window.removeEventListener('storage', take);
  }

  /** Starts from what is stored, which another window may have changed. */
  readonly change = (item: LibraryItem, action: HistoryAction): void => {
    const former = this.#isStored ? readRecentLibraryItems(this.#storageKey) : this.entries.get();
    const entries = withChange(former, item, action);
    this.entries.set(entries);
    try {
      storeText(this.#storageKey, JSON.stringify(entries));
      this.#isStored = true;
    } catch {
      this.#isStored = false;
    }
  };
}
