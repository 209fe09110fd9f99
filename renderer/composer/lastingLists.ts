/** Lists that outlive a reload of the page. They belong to one window and go with it. */

const DATABASE = 'orvane-composer';
const LISTS = 'lists';
const WINDOW_KEY = 'orvane:composer-window';
const LONGEST_LIFE_MS = 7 * 24 * 60 * 60 * 1000;

interface KeptList {
  readonly items: readonly unknown[];
  readonly savedAt: number;
}

function settled<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result));
    request.addEventListener('error', () => reject(request.error ?? new Error(DATABASE)));
  });
}

/** The session storage is a window's own, so the name stays until the window closes. */
function windowName(): string {
  const name = sessionStorage.getItem(WINDOW_KEY) ?? crypto.randomUUID();
  sessionStorage.setItem(WINDOW_KEY, name);
  return name;
}

async function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 1);
  request.addEventListener('upgradeneeded', () => request.result.createObjectStore(LISTS));
  const database = await settled(request);
  // What closed windows left behind.
  const lists = database.transaction(LISTS, 'readwrite').objectStore(LISTS);
  const cursor = lists.openCursor();
  cursor.addEventListener('success', () => {
    const entry = cursor.result;
    const list: KeptList | undefined = entry?.value;
    if (list && list.savedAt < Date.now() - LONGEST_LIFE_MS) entry?.delete();
    entry?.continue();
  });
  return database;
}

let opened: Promise<IDBDatabase> | undefined;

async function access<Result>(
  mode: IDBTransactionMode,
  ask: (lists: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const database = await (opened ??= openDatabase());
  return settled(ask(database.transaction(LISTS, mode).objectStore(LISTS)));
}

interface LastingList<Item> {
  readonly get: () => readonly Item[];
  readonly subscribe: (listener: () => void) => () => void;
  /** Gets what the page had before it was loaded again, if there was anything. */
  readonly restore: (items: readonly Item[]) => void;
}

/**
 * Saves a list with every change and brings it back after a reload. The returned function ends that;
 * what is saved then stays.
 */
export function keepAcrossReloads<Item>(name: string, list: LastingList<Item>): () => void {
  if (typeof indexedDB === 'undefined') return () => {};
  const key = `${windowName()} ${name}`;
  const report = (error: unknown) => console.error(`Failed to keep ${name}:`, error);
  let isEnded = false;
  let saved: readonly Item[] = [];
  const save = () => {
    const items = list.get();
    if (items === saved) return;
    saved = items;
    const kept: KeptList = { items, savedAt: Date.now() };
    const saving = access<unknown>('readwrite', (lists): IDBRequest =>
      items.length > 0 ? lists.put(kept, key) : lists.delete(key),
    );
    saving.catch(report);
  };
  access<{ items: readonly Item[] } | undefined>('readonly', (lists) => lists.get(key)).then(
    (kept) => kept && !isEnded && list.restore(kept.items),
    report,
  );
  if (list.get().length > 0) save();
  const stop = list.subscribe(save);
  return () => {
    isEnded = true;
    stop();
  };
}
