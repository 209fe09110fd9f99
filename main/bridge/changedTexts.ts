/**
 * The window's half of the copy that the core keeps of what pages store (`main/storage/textCopy.ts`).
 * It runs before the page and beside it.
 */
import type { ChangedTexts, StorageAdvice } from '../../shared/bridge.ts';

/** Lies in the storage itself, so that each storage tells how far it has come. */
const MARK_KEY = 'orvane:copied-to-core';
const PAUSE_MS = 1_000;

interface Mark {
  /** Higher after each message to the core. */
  readonly number: number;
  /** The keys of what was changed since, by whichever window. */
  readonly unsent: readonly string[];
}

function readMark(): Mark {
  try {
    return JSON.parse(localStorage.getItem(MARK_KEY) ?? '');
  } catch {
    return { number: 0, unsent: [] };
  }
}

function store(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch (error) {
    // The core keeps what finds no place, and a storage without its number counts as an older one.
    console.error('Failed to store what the core has kept:', error);
  }
}
const writeMark = (mark: Mark) => store(MARK_KEY, JSON.stringify(mark));

const storedKeys = () => Object.keys(localStorage).filter((key) => key !== MARK_KEY);

/** Another window may read the storage at any moment: what is right already is never taken away. */
function replaceTexts({ texts, number, isFirst }: Exclude<StorageAdvice, string>): void {
  // The core does not have them yet. At a start they are as old as all the rest.
  const unsent = isFirst ? [] : readMark().unsent;
  for (const key of storedKeys()) {
    if (!Object.hasOwn(texts, key) && !unsent.includes(key)) localStorage.removeItem(key);
  }
  for (const [key, text] of Object.entries(texts)) {
    if (!unsent.includes(key) && localStorage.getItem(key) !== text) store(key, text);
  }
  writeMark({ number, unsent });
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
    const { number, unsent } = readMark();
    const texts = Object.fromEntries(
      Array.from(changed, (key) => [key, localStorage.getItem(key)] as const),
    );
    tell({ texts, isAll, found: number });
    writeMark({ number: number + 1, unsent: unsent.filter((key) => !changed.has(key)) });
    changed.clear();
    isAll = false;
  }
  function sendSoon(): void {
    if (isLeaving) send();
    else timer ??= setTimeout(send, PAUSE_MS);
  }

  try {
    const advice = ask(readMark().number);
    if (typeof advice === 'object') replaceTexts(advice);
    isAll = advice === 'tell all';
    // What a page that has crashed could not tell any more is told by the next one.
    for (const key of isAll ? storedKeys() : readMark().unsent) changed.add(key);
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
      const { number, unsent } = readMark();
      if (!unsent.includes(key)) writeMark({ number, unsent: [...unsent, key] });
    }
    sendSoon();
  };
}
