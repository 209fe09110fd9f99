/**
 * The window's half of the copy that the core keeps of what pages store (`main/storage/textCopy.ts`).
 * It runs before the page and beside it.
 */
import type { ChangedTexts, StorageAdvice } from '../../shared/bridge.ts';

/*
 * Both lie in the storage itself: when the core was last told something of it, and the keys of what was
 * changed since. They are apart, since two windows may write them at the same moment.
 */
const NUMBER_KEY = 'orvane:copied-at';
const UNSENT_KEY = 'orvane:not-copied';
const PAUSE_MS = 1_000;

const readNumber = () => Number(localStorage.getItem(NUMBER_KEY));
const readUnsent = (): string[] => JSON.parse(localStorage.getItem(UNSENT_KEY) ?? '[]');

function store(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch (error) {
    // The core keeps what finds no place, and a storage without its number counts as an older one.
    console.error('Failed to store what the core has kept:', error);
  }
}
const storeUnsent = (keys: readonly string[]) => store(UNSENT_KEY, JSON.stringify(keys));

const storedKeys = () =>
  Object.keys(localStorage).filter((key) => key !== NUMBER_KEY && key !== UNSENT_KEY);

/** Another window may read the storage at any moment: what is right already is never taken away. */
function replaceTexts({ texts, number, isFirst }: Exclude<StorageAdvice, string>): void {
  // The core does not have these yet. At a start they are as old as all the rest.
  const unsent = isFirst ? [] : readUnsent();
  for (const key of storedKeys()) {
    if (!Object.hasOwn(texts, key) && !unsent.includes(key)) localStorage.removeItem(key);
  }
  for (const [key, text] of Object.entries(texts)) {
    if (!unsent.includes(key) && localStorage.getItem(key) !== text) store(key, text);
  }
  store(NUMBER_KEY, String(number));
  if (isFirst) storeUnsent([]);
}

/**
 * Brings the storage up to date; the page's scripts have not run yet. The returned function takes the
 * key of each text that is changed from then on.
 */
export function followStorage(
  ask: (found: number) => StorageAdvice,
  tell: (changed: ChangedTexts) => void,
): (key: string) => void {
  const changed = new Set<string>();
  let isAll = false;
  let isLeaving = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function send(): void {
    clearTimeout(timer);
    timer = undefined;
    if (changed.size === 0 && !isAll) return;
    const found = readNumber();
    const number = Math.max(Date.now(), found + 1);
    // Another window may have stored something since this page has loaded.
    const keys = isAll ? storedKeys() : [...changed];
    const texts = Object.fromEntries(keys.map((key) => [key, localStorage.getItem(key)] as const));
    tell({ texts, isAll, found, number });
    store(NUMBER_KEY, String(number));
    storeUnsent(readUnsent().filter((key) => !keys.includes(key)));
    changed.clear();
    isAll = false;
  }
  function sendSoon(): void {
    if (isLeaving) send();
    else timer ??= setTimeout(send, PAUSE_MS);
  }

  try {
    const advice = ask(readNumber());
    if (typeof advice === 'object') replaceTexts(advice);
    isAll = advice === 'tell all';
    // What a page that has crashed could not tell any more is told by the next one.
    for (const key of readUnsent()) changed.add(key);
  } catch {
    // Pages of no address, such as that of an error, have no storage.
    return () => {};
  }
  if (isAll || changed.size > 0) sendSoon();
  window.addEventListener('pagehide', () => {
    // The page's own listeners come later, and may store something.
    isLeaving = true;
    send();
  });
  return (key) => {
    if (!changed.has(key)) {
      changed.add(key);
      const unsent = readUnsent();
      if (!unsent.includes(key)) storeUnsent([...unsent, key]);
    }
    sendSoon();
  };
}
