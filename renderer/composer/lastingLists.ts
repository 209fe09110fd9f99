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
/** A full disk may have room again after this time. */
const RETRY_MS = 2_000;

export interface ListPlace {
  /** A session, or another place with a name of its own. */
  readonly chat: string;
  /** Whose list it is; empty while that is unknown. */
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

/** Tries until it works: a full disk ends the connection, and may refuse the next one for a while. */
async function connect(): Promise<IDBDatabase> {
  for (let hasFailed = false; ; hasFailed = true) {
    try {
      const database = await openDatabase();
      database.addEventListener('close', () => (opened = undefined));
      return database;
    } catch (error) {
      if (!hasFailed) console.error('Failed to open what is not sent yet:', error);
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }
}

async function access<Result>(
  mode: IDBTransactionMode,
  ask: (lists: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const database = await (opened ??= connect());
  const transaction = database.transaction(LISTS, mode);
  const answer = settled(ask(transaction.objectStore(LISTS)));
  // A disk that is full refuses the transaction only when it ends.
  const completed = new Promise<void>((resolve, reject) => {
    transaction.addEventListener('complete', () => resolve());
    transaction.addEventListener('abort', () => reject(transaction.error ?? new Error(DATABASE)));
  });
  // It would end by itself, but later, and the page may be about to go.
  transaction.commit();
  await Promise.all([answer, completed]);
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
  // The latest window's shelf comes first.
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

function findShelf(chat: string, account: string): Promise<string> {
  const place = JSON.stringify([chat, account]);
  const known = shelvesInUse.get(place);
  if (known) return known;
  const shelf = chooseShelf(chat, account);
  shelvesInUse.set(place, shelf);
  shelf.catch(() => shelvesInUse.delete(place));
  return shelf;
}

/** Names a list within this page. */
const idOf = ({ chat, account, name }: ListPlace) => JSON.stringify([chat, account, name]);

async function findKey(id: string): Promise<string[]> {
  const [chat, account, name]: [string, string, string] = JSON.parse(id);
  return [chat, account, await findShelf(chat, account), name];
}

/** The latest items of each list that are not written yet. */
const unwritten = new Map<string, readonly unknown[]>();
/** Lists that could not be written together; tried again with the next change, or after a moment. */
const refused = new Set<ReadonlySet<string>>();
let retry: ReturnType<typeof setTimeout> | undefined;

function put(lists: IDBObjectStore, key: string[], items: readonly unknown[]): IDBRequest {
  const kept: KeptList = { items, savedAt: Date.now() };
  return items.length > 0 ? lists.put(kept, key) : lists.delete(key);
}

async function writeLatest(ids: readonly string[]): Promise<void> {
  const keys = await Promise.all(ids.map(findKey));
  // Some may have changed again, or been written meanwhile.
  const latest = ids.flatMap((id, place) => {
    const items = unwritten.get(id);
    return items ? [{ id, items, key: keys[place]! }] : [];
  });
  if (latest.length === 0) return;
  await access<unknown>('readwrite', (lists) =>
    latest.map(({ key, items }) => put(lists, key, items)).at(-1)!,
  );
  for (const { id, items } of latest) if (unwritten.get(id) === items) unwritten.delete(id);
}

/** These lists outlive the page as a whole or not at all. */
async function write(changed: ReadonlySet<string>, isRetry = false): Promise<void> {
  let ids = changed;
  for (const others of refused) {
    if (![...others].some((id) => ids.has(id))) continue;
    refused.delete(others);
    ids = new Set([...ids, ...others]);
  }
  try {
    await writeLatest([...ids]);
  } catch (error) {
    if (!isRetry) console.error('Failed to keep lists:', error);
    refused.add(ids);
    retry ??= setTimeout(() => {
      retry = undefined;
      for (const others of refused) void write(others, true);
    }, RETRY_MS);
  }
}

let writing: Promise<unknown> = Promise.resolve();
/** The lists that are being changed together. */
let together: Set<string> | undefined;

function writeSoon(ids: ReadonlySet<string>): void {
  const [before, written] = [writing, write(ids)];
  writing = written.then(() => before);
}

/** What `change` does to several lists outlives the page as a whole or not at all. */
export function changeTogether(change: () => void): void {
  const changed = new Set<string>();
  together = changed;
  try {
    change();
  } finally {
    together = undefined;
  }
  if (changed.size > 0) writeSoon(changed);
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
  const id = idOf(place);
  let isEnded = false;
  let saved: readonly Item[] = [];
  let savedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function keep(items: readonly Item[]): void {
    saved = items;
    unwritten.set(id, items);
    if (together) together.add(id);
    else writeSoon(new Set([id]));
  }
  function save(): void {
    clearTimeout(timer);
    timer = undefined;
    savedAt = Date.now();
    const items = list.get();
    if (items !== saved) keep(items);
  }
  const saveWaiting = () => timer !== undefined && save();
  function follow(): void {
    const waitMs = savedAt + pauseMs - Date.now();
    // What was sent must not come back.
    if (together || waitMs <= 0 || list.get().length === 0) save();
    else timer ??= setTimeout(save, waitMs);
  }

  const left = unwritten.get(id);
  async function restore(): Promise<void> {
    const key = await findKey(id);
    const kept = await access<KeptList | undefined>('readonly', (lists) => lists.get(key));
    const items = left ?? kept?.items ?? [];
    if (items.length === 0 || isEnded) return;
    list.restore(items as readonly Item[]);
    save();
  }
  restore().catch((error: unknown) => console.error(`Failed to read ${place.name}:`, error));
  if (list.get().length > 0) save();
  const stop = list.subscribe(follow);
  window.addEventListener('pagehide', saveWaiting);
  return (moves) => {
    isEnded = true;
    stop();
    window.removeEventListener('pagehide', saveWaiting);
    if (moves) keep([]);
    else saveWaiting();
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
