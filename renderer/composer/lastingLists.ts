/**
 * Lists of what is not sent yet. They outlive a reload of the page, and the window: when it has
 * closed, the next one that opens the same chat goes on with them.
 */
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';

const DATABASE = 'orvane-composer';
const LISTS = 'lists';
const AGE = 'savedAt';
const LONGEST_LIFE_MS = 90 * 24 * 60 * 60 * 1000;
/** How long the page before a reload may take to go. */
const LEAVING_LIMIT_MS = 2_000;
/** Nobody waits longer for a slow disk. */
const WRITING_LIMIT_MS = 1_000;

/** Where a list belongs. */
export interface ListPlace {
  /** A session, or another place with a name of its own. */
  readonly chat: string;
  /** Whose it is; empty while that is unknown. */
  readonly account: string;
  readonly name: string;
}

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

async function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 2);
  request.addEventListener('upgradeneeded', () => {
    const database = request.result;
    // The lists of the first version belonged to windows that are gone.
    if (database.objectStoreNames.contains(LISTS)) database.deleteObjectStore(LISTS);
    database.createObjectStore(LISTS).createIndex(AGE, AGE);
  });
  const database = await settled(request);
  const lists = database.transaction(LISTS, 'readwrite').objectStore(LISTS);
  const old = IDBKeyRange.upperBound(Date.now() - LONGEST_LIFE_MS);
  const cursor = lists.index(AGE).openKeyCursor(old);
  cursor.addEventListener('success', () => {
    if (!cursor.result) return;
    lists.delete(cursor.result.primaryKey);
    cursor.result.continue();
  });
  return database;
}

let opened: Promise<IDBDatabase> | undefined;

async function access<Result>(
  mode: IDBTransactionMode,
  ask: (lists: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const database = await (opened ??= openDatabase());
  const transaction = database.transaction(LISTS, mode);
  const answer = settled(ask(transaction.objectStore(LISTS)));
  // Sooner than by itself: the page may be about to go.
  transaction.commit();
  return answer;
}

const keysFrom = (...start: readonly string[]) => IDBKeyRange.bound(start, [...start, []]);

/** Holds a lock until the page goes. False when another page has it. */
function holdLock(name: string, options: LockOptions): Promise<boolean> {
  return new Promise((resolve) => {
    const hold = (lock: Lock | null) => {
      resolve(lock !== null);
      return lock && new Promise(() => {});
    };
    navigator.locks.request(name, options, hold).catch(() => resolve(false));
  });
}

/**
 * All lists of a chat that one window has for an account lie on one shelf, so that a text keeps its
 * files. A lock tells that somebody uses the shelf.
 */
async function chooseShelf(chat: string, account: string): Promise<string> {
  const place = `orvane:shelf ${JSON.stringify([chat, account])}`;
  const take = (shelf: string, options: LockOptions) => holdLock(`${place} ${shelf}`, options);
  const own = sessionStorage.getItem(place);
  if (own && (await take(own, { signal: AbortSignal.timeout(LEAVING_LIMIT_MS) }))) return own;

  const keys = await access('readonly', (lists) => lists.getAllKeys(keysFrom(chat, account)));
  const shelves = new Set((keys as string[][]).map(([, , shelf = '']) => shelf));
  // The latest window's first.
  for (const shelf of [...shelves].toSorted().toReversed()) {
    if (!(await take(shelf, { ifAvailable: true }))) continue;
    sessionStorage.setItem(place, shelf);
    return shelf;
  }
  const shelf = `${new Date().toISOString()} ${crypto.randomUUID()}`;
  await take(shelf, {});
  sessionStorage.setItem(place, shelf);
  return shelf;
}

const shelvesInUse = new Map<string, Promise<string>>();

function findShelf({ chat, account }: ListPlace): Promise<string> {
  const place = JSON.stringify([chat, account]);
  const shelf = shelvesInUse.get(place) ?? chooseShelf(chat, account);
  shelvesInUse.set(place, shelf);
  return shelf;
}

type Write = (lists: IDBObjectStore) => IDBRequest;

let writing: Promise<unknown> = Promise.resolve();
/** What the lists write that are being changed together. */
let together: Promise<Write>[] | undefined;

function noteWriting(written: Promise<void>): void {
  const before = writing;
  writing = written.then(() => before);
}

async function writeTogether(changes: readonly Promise<Write>[]): Promise<void> {
  const writes = await Promise.all(changes);
  await access<unknown>('readwrite', (lists) => writes.map((write) => write(lists)).at(-1)!);
}

/** What `change` does to several lists outlives the page as a whole or not at all. */
export function changeTogether(change: () => void): void {
  const changes: Promise<Write>[] = [];
  together = changes;
  try {
    change();
  } finally {
    together = undefined;
  }
  if (changes.length === 0) return;
  const report = (error: unknown) => console.error('Failed to keep lists:', error);
  noteWriting(writeTogether(changes).catch(report));
}

/** Resolves when all that was changed before would outlive the page. */
export async function untilListsAreKept(): Promise<void> {
  const limit = new Promise((resolve) => setTimeout(resolve, WRITING_LIMIT_MS));
  await Promise.race([writing, limit]);
}

export interface LastingList<Item> {
  readonly get: () => readonly Item[];
  readonly subscribe: (listener: () => void) => () => void;
  /** Gets what was kept, if there was anything. */
  readonly restore: (items: readonly Item[]) => void;
}

/**
 * Saves a list with its changes, `pauseMs` apart at least, and brings it back. The returned
 * function ends that; what is saved then stays, unless it moves elsewhere.
 */
export function keepList<Item>(
  place: ListPlace,
  list: LastingList<Item>,
  pauseMs = 0,
): (moves: boolean) => void {
  if (typeof indexedDB === 'undefined') return () => {};
  const report = (error: unknown) => console.error(`Failed to keep ${place.name}:`, error);
  const keyOn = (shelf: string) => [place.chat, place.account, shelf, place.name];
  let isEnded = false;
  let saved: readonly Item[] = [];
  let savedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function put(lists: IDBObjectStore, shelf: string, items: readonly Item[]): IDBRequest {
    const kept: KeptList = { items, savedAt: Date.now() };
    return items.length > 0 ? lists.put(kept, keyOn(shelf)) : lists.delete(keyOn(shelf));
  }
  async function write(items: readonly Item[]): Promise<void> {
    const shelf = await findShelf(place);
    await access<unknown>('readwrite', (lists) => put(lists, shelf, items));
  }
  async function writeWithOthers(): Promise<Write> {
    const shelf = await findShelf(place);
    // Those may have taken longer, and this list may have changed again.
    return (lists) => put(lists, shelf, saved);
  }
  function save(): void {
    clearTimeout(timer);
    timer = undefined;
    savedAt = Date.now();
    const items = list.get();
    if (items === saved) return;
    saved = items;
    if (together) together.push(writeWithOthers());
    else noteWriting(write(items).catch(report));
  }
  const saveWaiting = () => timer !== undefined && save();
  function follow(): void {
    const waitMs = savedAt + pauseMs - Date.now();
    // What was sent must not come back.
    if (together || waitMs <= 0 || list.get().length === 0) save();
    else timer ??= setTimeout(save, waitMs);
  }

  async function restore(): Promise<void> {
    const key = keyOn(await findShelf(place));
    const kept = await access<KeptList | undefined>('readonly', (lists) => lists.get(key));
    if (!kept || isEnded) return;
    list.restore(kept.items as readonly Item[]);
    save();
  }
  restore().catch(report);
  if (list.get().length > 0) save();
  const stop = list.subscribe(follow);
  window.addEventListener('pagehide', saveWaiting);
  return (moves) => {
    isEnded = true;
    stop();
    window.removeEventListener('pagehide', saveWaiting);
    if (moves) {
      saved = [];
      write(saved).catch(report);
    } else saveWaiting();
  };
}

/** Whether anything that was not sent is kept for a chat, by whichever window. */
export async function hasUnsentLists(chat: string): Promise<boolean> {
  return (await access('readonly', (lists) => lists.count(keysFrom(chat)))) > 0;
}

if (typeof indexedDB !== 'undefined') {
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => {
    const removed = access('readwrite', (lists) => lists.delete(keysFrom(sessionId)));
    removed.catch((error: unknown) => console.error('Failed to remove what was not sent:', error));
  });
}
