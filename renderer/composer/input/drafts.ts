import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { keepForAccount } from '../sending/scopedMemory.ts';

/**
 * A text in the making. It outlives its composer, the page and the window. `set` is for a text that is
 * only offered: earlier inputs may take its place.
 */
export interface Draft extends Store<string> {
  /** Sets what the user writes, or has put in. */
  write: (text: string) => void;
  isWritten: () => boolean;
}

const SAVE_PAUSE_MS = 500;
const keyOf = (name: string) => `orvane:draft:${name}`;

const drafts = new Map<string, Draft>();
const unsaved = new Set<string>();

function saveDrafts(): void {
  for (const name of unsaved) {
    try {
      sessionStorage.setItem(keyOf(name), drafts.get(name)?.get() ?? '');
    } catch (error) {
      console.error('Failed to save a draft:', error);
    }
  }
  unsaved.clear();
}

/** Not with every key: a long text takes its time. */
function saveSoon(name: string): void {
  if (unsaved.size === 0) setTimeout(saveDrafts, SAVE_PAUSE_MS);
  unsaved.add(name);
}

/** As the page had it before it was loaded again; null for one that it did not have. */
function readDraft(name: string): string | null {
  try {
    return sessionStorage.getItem(keyOf(name));
  } catch {
    return null;
  }
}

/** Keeps the text beyond the window. */
function keepText(name: string, text: Store<string>, isReloaded: boolean): void {
  let isLatest = isReloaded;
  const list = {
    get: () => (text.get() ? [text.get()] : []),
    subscribe: text.subscribe,
    clear: () => {
      isLatest = false;
      text.set('');
    },
    restore: ([kept = '']: readonly string[]) => {
      const typed = text.get();
      if (!isLatest) text.set(kept.includes(typed) ? kept : `${kept}\n\n${typed}`);
    },
  };
  keepForAccount(name, 'draft', list, SAVE_PAUSE_MS);
}

/** Puts a text on a line of its own. */
export function addLine(draft: Draft, text: string): void {
  draft.write([draft.get(), text].filter(Boolean).join('\n'));
}

/** Puts a text behind what is written, as a quotation to be answered below it. */
export function addQuote(draft: Draft, text: string): void {
  const quotation = text.split('\n').map((line) => `> ${line}`);
  const before = draft.get() && `${draft.get()}\n\n`;
  draft.write(`${before}${quotation.join('\n')}\n\n`);
}

/** The draft of a session, or of another place with a name of its own. */
export function keptDraft(name: string): Draft {
  const known = drafts.get(name);
  if (known) return known;
  const reloaded = readDraft(name);
  const store = createStore(reloaded ?? '');
  let isWritten = false;
  const draft: Draft = {
    ...store,
    set(text) {
      isWritten = false;
      store.set(text);
    },
    write(text) {
      isWritten = true;
      store.set(text);
    },
    isWritten: () => isWritten,
  };
  store.subscribe(() => saveSoon(name));
  drafts.set(name, draft);
  keepText(name, store, reloaded !== null);
  return draft;
}

if (typeof window !== 'undefined') {
  window.addEventListener('pagehide', saveDrafts);
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => drafts.get(sessionId)?.set(''));
}
