import { createStore } from './store.ts';

/** Where the list of earlier inputs lies. It is the one thing in this storage that nobody would miss. */
export const INPUT_HISTORY_KEY = 'nimbrel-chat-history';

/** Counts the texts that found no place, so that the window can tell its user. */
export const refusedTexts = createStore(0);

/*
 * Only the functions here change the storage: they tell the core, which keeps a copy for the case that
 * the disk is full. What it does not know of is gone then.
 */

export function removeText(key: string): void {
  if (localStorage.getItem(key) === null) return;
  localStorage.removeItem(key);
  window.desktopBridge?.noteChangedText(key);
}

/** Keeps what hardly anybody would miss. Fails in a full storage, where nothing gives way to it. */
export function storeIfRoom(key: string, text: string): void {
  localStorage.setItem(key, text);
  window.desktopBridge?.noteChangedText(key);
}

function makeRoom(error: unknown): void {
  const isFull = error instanceof DOMException && error.name === 'QuotaExceededError';
  if (!isFull || localStorage.getItem(INPUT_HISTORY_KEY) === null) throw error;
  removeText(INPUT_HISTORY_KEY);
}

/**
 * Keeps a text beyond a restart, for all windows. Whatever the user would miss is written in this
 * way: the storage is small, and when it is full, the earlier inputs give way. Where that is not
 * enough, the window tells its user, and the caller gets the error.
 */
export function storeText(key: string, text: string): void {
  try {
    try {
      storeIfRoom(key, text);
    } catch (error) {
      makeRoom(error);
      storeIfRoom(key, text);
    }
  } catch (error) {
    refusedTexts.set(refusedTexts.get() + 1);
    throw error;
  }
}
