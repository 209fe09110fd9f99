import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { createStore, type Store } from '../../lib/store.ts';

/** A text in the making. It outlives its composer and a reload of the window. */
export interface Draft extends Store<string> {
  /** The same text, for hosts that hold the draft as a reference. */
  current: string;
}

const SAVE_PAUSE_MS = 500;
const keyOf = (name: string) => `orvane:draft:${name}`;

const drafts = new Map<string, Draft>();
const unsaved = new Set<string>();

function saveDrafts(): void {
  for (const name of unsaved) {
    const text = drafts.get(name)?.get();
    try {
      if (text) sessionStorage.setItem(keyOf(name), text);
      else sessionStorage.removeItem(keyOf(name));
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

function readDraft(name: string): string {
  try {
    return sessionStorage.getItem(keyOf(name)) ?? '';
  } catch {
    return '';
  }
}

/** The draft of a session, or of another place with a name of its own. */
export function keptDraft(name: string): Draft {
  const known = drafts.get(name);
  if (known) return known;
  const store = createStore(readDraft(name));
  const draft: Draft = {
    ...store,
    get current() {
      return store.get();
    },
    set current(text) {
      store.set(text);
    },
  };
  store.subscribe(() => saveSoon(name));
  drafts.set(name, draft);
  return draft;
}

if (typeof window !== 'undefined') {
  window.addEventListener('pagehide', saveDrafts);
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => drafts.get(sessionId)?.set(''));
}
