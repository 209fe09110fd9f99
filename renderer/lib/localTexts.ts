import { createStore } from './store.ts';

/** Where the list of earlier inputs lies. It is the one thing in this storage that nobody would miss. */
export const INPUT_HISTORY_KEY = 'nimbrel-chat-history';

/** Counts the texts that found no place, so that the window can tell its user. */
export const refusedTexts = createStore(0);

function makeRoom(error: unknown): void {
  const isFull = error instanceof DOMException && error.name === 'QuotaExceededError';
  if (!isFull || localStorage.getItem(INPUT_HISTORY_KEY) === null) throw error;
  localStorage.removeItem(INPUT_HISTORY_KEY);
}

/**
 * Keeps a text beyond a restart, for all windows. Whatever the user would miss is written in this
 * way: the storage is small, and when it is full, the earlier inputs give way. Where that is not
 * enough, the window tells its user, and the caller gets the error.
 */
export function storeText(key: string, text: string): void {
  try {
    try {
      localStorage.setItem(key, text);
    } catch (error) {
      makeRoom(error);
      localStorage.setItem(key, text);
    }
  } catch (error) {
    refusedTexts.set(refusedTexts.get() + 1);
    throw error;
  }
}
