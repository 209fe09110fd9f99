import { desktopBridge } from '../../agent/bridge.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import {
  appendIdList,
  idListKey,
  type NoticeRecord,
  readIdList,
  sanitizeNotices,
} from './notices.ts';

const POLL_STEP_MS = 300_000;

interface NoticeBoardState {
  activities: NoticeRecord[];
  /** The last reading failed; the notices are those of the one before. */
  hasFailed: boolean;
  readIds: string[];
  /** The notice that has popped up, until it is closed. */
  cardId: string | null;
}

/** The notices of one account, and what it has read of them. */
export function createNoticeBoard(account: string) {
  const readKey = idListKey(account, 'read');
  const shownKey = idListKey(account, 'shown');
  const state = createStore<NoticeBoardState>({
    activities: [],
    hasFailed: false,
    readIds: readIdList(readKey),
    cardId: null,
  });
  const change = (part: Partial<NoticeBoardState>) => state.set({ ...state.get(), ...part });
  const ask = latestOnly();
  let hasPoppedUp = false;

  async function poll(): Promise<void> {
    const isLatest = ask();
    try {
      const activities = sanitizeNotices(await desktopBridge.getOrvaneNotices());
      if (isLatest()) change({ activities, hasFailed: false });
    } catch {
      if (isLatest()) change({ hasFailed: true });
    }
  }

  function follow(): () => void {
    const takeOthersReading = ({ key }: StorageEvent) => {
      if (key === readKey) change({ readIds: readIdList(readKey) });
    };
    const timer = setInterval(() => void poll(), POLL_STEP_MS);
    window.addEventListener('storage', takeOthersReading);
    void poll();
    return () => {
      clearInterval(timer);
      window.removeEventListener('storage', takeOthersReading);
    };
  }

  /** Shows one card at most for this board, and each notice once for the account. */
  function popUp(unread: readonly NoticeRecord[]): void {
    if (hasPoppedUp || document.hidden) return;
    const shown = readIdList(shownKey);
    const notice = unread.find(({ id, auto }) => auto && !shown.includes(id));
    if (!notice) return;
    hasPoppedUp = true;
    appendIdList(shownKey, [notice.id]);
    change({ cardId: notice.id });
  }

  return {
    state,
    follow,
    popUp,
    closeCard: () => change({ cardId: null }),
    markRead: (ids: readonly string[]) =>
      change({ readIds: appendIdList(readKey, [...state.get().readIds, ...ids]), cardId: null }),
  };
}
