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
  /** Sets what the user has made of the text in the text box, perhaps by undoing a change. */
  edit: (text: string, isUndone: boolean) => void;
  /**
   * Whether somebody else may have written it, or a part of it: in a link or a workflow. That ends
   * when the text is emptied or sent.
   */
  readonly isForeign: Store<boolean>;
  /** What a new chat has taken over while the box still shows it. The next window finds it there alone. */
  readonly taken: Store<string>;
  /** What was written behind the taken text or in its place. */
  rest: () => WrittenText;
}

interface WrittenText {
  readonly text: string;
  readonly isForeign: boolean;
}

const SAVE_PAUSE_MS = 500;
const keyOf = (name: string) => `orvane:draft:${name}`;
const foreignKeyOf = (name: string) => `orvane:foreign-draft:${name}`;
/** Stands behind a text in its kept list when somebody else may have written it. */
const FOREIGN = 'foreign';

/** No address and no sentence of somebody else has room in fewer characters. */
const SHORTEST_REST = 4;

/** The text box shows each `\r` as `\n`. */
const asShown = (sign: string | undefined) => (sign === '\r' ? '\n' : sign);

/** Whether one change has left nothing of a text, as when all of it was selected and typed over. */
const isReplaced = (before: string, text: string): boolean =>
  text.length < SHORTEST_REST ||
  (text[0] !== asShown(before[0]) && text.at(-1) !== asShown(before.at(-1)));

const drafts = new Map<string, Draft>();
const unsaved = new Set<string>();

function saveDrafts(): void {
  for (const name of unsaved) {
    try {
      sessionStorage.setItem(keyOf(name), drafts.get(name)?.get() ?? '');
      if (drafts.get(name)?.isForeign.get()) sessionStorage.setItem(foreignKeyOf(name), FOREIGN);
      else sessionStorage.removeItem(foreignKeyOf(name));
    } catch (error) {
      console.error('Failed to save a draft:', error);
    }
  }
  unsaved.clear();
}

/** Saves after a pause instead of with every key: a long text takes its time. */
function saveSoon(name: string): void {
  if (unsaved.size === 0) setTimeout(saveDrafts, SAVE_PAUSE_MS);
  unsaved.add(name);
}

/** The draft that the page had before it was loaded again; null when it had none. */
function readDraft(key: string): string | null {
  try {
    return sessionStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Keeps the text beyond the window. */
function keepText(name: string, draft: Draft, isReloaded: boolean): void {
  let isLatest = isReloaded;
  const list = {
    get: () => {
      const { text, isForeign } = draft.rest();
      return text ? [text, isForeign ? FOREIGN : ''] : [];
    },
    subscribe: (listener: () => void) => {
      const stops = [draft, draft.isForeign, draft.taken].map((store) => store.subscribe(listener));
      return () => stops.forEach((stop) => stop());
    },
    clear: () => {
      isLatest = false;
      draft.set('');
    },
    restore: ([kept = '', mark]: readonly string[]) => {
      if (isLatest) return;
      const typed = draft.get();
      draft.set(kept.includes(typed) ? kept : `${kept}\n\n${typed}`);
      if (mark === FOREIGN) draft.isForeign.set(true);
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
  const quotation = text.split(/\r\n|[\n\r\u2028\u2029]/).map((line) => `> ${line}`);
  const before = draft.get() && `${draft.get()}\n\n`;
  draft.write(`${before}${quotation.join('\n')}\n\n`);
}

/** The draft of a session, or of another place with a name of its own. */
export function keptDraft(name: string): Draft {
  const known = drafts.get(name);
  if (known) return known;
  const reloaded = readDraft(keyOf(name));
  const store = createStore(reloaded ?? '');
  const isForeign = createStore(readDraft(foreignKeyOf(name)) !== null);
  const taken = createStore('');
  let isWritten = false;
  /** Undoing can bring back what somebody else has written, until a text is put in by a program. */
  let mayReturn = false;
  const put = (text: string) => {
    mayReturn = false;
    store.set(text);
    if (text === '') isForeign.set(false);
  };
  const draft: Draft = {
    ...store,
    set(text) {
      isWritten = false;
      put(text);
    },
    write(text) {
      isWritten = true;
      put(text);
    },
    isWritten: () => isWritten,
    edit(text, isUndone) {
      mayReturn ||= isForeign.get();
      const isLeft = isForeign.get() && !isReplaced(store.get(), text);
      isWritten = true;
      store.set(text);
      isForeign.set(isLeft || (isUndone && mayReturn));
    },
    isForeign,
    taken,
    rest() {
      const text = store.get();
      const isAdded = taken.get() !== '' && text.startsWith(taken.get());
      if (isAdded) return { text: text.slice(taken.get().length), isForeign: false };
      return { text, isForeign: isForeign.get() };
    },
  };
  store.subscribe(() => saveSoon(name));
  isForeign.subscribe(() => saveSoon(name));
  drafts.set(name, draft);
  keepText(name, draft, reloaded !== null);
  return draft;
}

if (typeof window !== 'undefined') {
  window.addEventListener('pagehide', saveDrafts);
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => drafts.get(sessionId)?.set(''));
}
