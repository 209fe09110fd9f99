/*
 * Holds the head of an account's conversation list in a store and reads it again on a timer, on
 * focus, when the page becomes visible and after a thread event. The triggers meet in `load`,
 * which reads pages from the start until `limit` conversations are found and then replaces the
 * list in one step. A failed reading keeps the items and sets the error.
 */
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { createStore } from '../../lib/store.ts';
import { type PhoneChatAccount, phoneChatErrorText, phoneChatRequest } from './phoneChat.ts';

const FIRST_LIMIT = 5;
const MORE = 30;
const RELOAD_MS = 20_000;

export interface PhoneConversationItem {
  readonly conversationId: string;
  readonly title: string;
  /** In seconds since 1970. */
  readonly updated: number;
  /** Set while a reply is being written. */
  readonly activeRunId?: string;
  /** The conversation began as a share of this or another computer. */
  readonly sourceShareId?: string;
}

interface Page {
  items: readonly PhoneConversationItem[];
  nextCursor?: string;
}

interface Shown {
  readonly items: readonly PhoneConversationItem[];
  readonly hasMore: boolean;
  readonly isLoading: boolean;
  readonly error: string;
}

async function readConversations(account: PhoneChatAccount, limit: number) {
  // Pages may overlap when the list shifts between two requests; the map keeps the first item of
  // an id and the order of arrival.
  const found = new Map<string, PhoneConversationItem>();
  let cursor: string | undefined;
  do {
    const page = await phoneChatRequest<Page>(
      account,
      'conversation-list',
      cursor ? { cursor } : {},
    );
    for (const item of page.items) {
      if (!found.has(item.conversationId)) found.set(item.conversationId, item);
    }
    // A cursor that comes back unchanged would ask for the same page for ever.
    if (page.nextCursor && page.nextCursor === cursor) throw new Error('手机会话分页异常。');
    cursor = page.nextCursor;
  } while (cursor && found.size < limit);
  // With a limit of 5 and 30 items found, five are returned and `hasMore` is true even without a
  // further cursor.
  return {
    items: [...found.values()].slice(0, limit),
    hasMore: Boolean(cursor) || found.size > limit,
  };
}

/** The newest conversations of an account; `start` keeps them up to date. */
export function createConversationList(account: PhoneChatAccount) {
  const shown = createStore<Shown>({ items: [], hasMore: false, isLoading: true, error: '' });
  let limit = FIRST_LIMIT;
  let isStopped = false;
  let isLoading = false;
  let isWanted = false;

  async function load(): Promise<void> {
    // A call during a reading only leaves its wish here. However many come, the loop reads once
    // more afterwards, with the limit as it is by then.
    isWanted = true;
    if (isLoading) return;
    isLoading = true;
    while (isWanted && !isStopped) {
      isWanted = false;
      shown.set({ ...shown.get(), isLoading: true });
      // A failure becomes a value, so the loop goes on. Once stopped, phoneChatErrorText is not
      // called, as it may tell the whole window of a lost right.
      const next = await readConversations(account, limit).then(
        (list) => ({ ...list, error: '' }),
        (error: unknown) => ({ error: isStopped ? '' : phoneChatErrorText(error) }),
      );
      if (!isStopped) shown.set({ ...shown.get(), ...next, isLoading: false });
    }
    isLoading = false;
  }

  return {
    shown,
    refresh: () => void load(),
    showMore: (): void => {
      limit += MORE;
      void load();
    },
    start(): () => void {
      isStopped = false;
      const look = () => {
        if (!document.hidden) void load();
      };
      const timer = setInterval(look, RELOAD_MS);
      const stop = listenAppEvent(appEvents.PHONE_THREAD_UPDATED, look);
      window.addEventListener('focus', look);
      document.addEventListener('visibilitychange', look);
      void load();
      return () => {
        isStopped = true;
        clearInterval(timer);
        stop();
        window.removeEventListener('focus', look);
        document.removeEventListener('visibilitychange', look);
      };
    },
  };
}
