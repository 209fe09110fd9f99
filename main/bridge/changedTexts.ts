/**
 * The window's half of the copy that the core keeps of what pages store (`main/storage/textCopy.ts`).
 * It runs before the page and beside it.
 */
import type { ChangedText, StorageAdvice } from '../../shared/bridge.ts';

/** Beside each text lies when it was changed, also when it is gone since. */
export const TIME_PREFIX = 'orvane:changed:';
/** Earlier versions knew one time for all texts. */
const EARLIER_TIME_KEY = 'orvane:copied-at';
const PAUSE_MS = 1_000;

const readTime = (key: string) =>
  Number(localStorage.getItem(TIME_PREFIX + key) ?? localStorage.getItem(EARLIER_TIME_KEY));

function readTimes(): Map<string, number> {
  const keys = Object.keys(localStorage).map((key) => key.replace(TIME_PREFIX, ''));
  return new Map(keys.map((key) => [key, readTime(key)]));
}

/** Answers whether it found a place. */
function store(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  } catch (error) {
    console.error('The storage is full:', error);
    return false;
  }
}
const storeTime = ({ key, time }: Pick<ChangedText, 'key' | 'time'>) =>
  store(TIME_PREFIX + key, String(time));

/**
 * Brings the storage up to date; the page's scripts have not run yet. The returned function takes the
 * key of each text that is changed from then on.
 */
export function followStorage(
  ask: (times: ReadonlyMap<string, number>) => StorageAdvice,
  tell: (changed: ChangedText) => void,
): (key: string) => void {
  const untold = new Set<string>();
  let isLeaving = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function send(): void {
    timer = undefined;
    for (const key of untold) tell({ key, text: localStorage.getItem(key), time: readTime(key) });
    untold.clear();
  }
  function tellSoon(key: string): void {
    untold.add(key);
    if (isLeaving) send();
    else timer ??= setTimeout(send, PAUSE_MS);
  }

  try {
    const { later, unknown } = ask(readTimes());
    // The texts come first where there is no room for all. What has no time is tried again.
    later.filter(({ key, text }) => store(key, text)).forEach(storeTime);
    unknown.forEach(tellSoon);
  } catch {
    // Pages of no address, such as that of an error, have no storage.
    return () => {};
  }
  window.addEventListener('pagehide', () => {
    // The page's own listeners come later, and may store something.
    isLeaving = true;
    send();
  });
  return (key) => {
    storeTime({ key, time: Math.max(Date.now(), readTime(key) + 1) });
    tellSoon(key);
  };
}
