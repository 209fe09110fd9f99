import { storeIfRoom } from '../../lib/localTexts.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import type { SessionListItem } from '../../agent/session/sessions.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import { sessionPages } from '../sessionPages.ts';

interface HistoryQuery {
  readonly keyword: string;
  /** The sessions that other programs started are listed, too. */
  readonly includeAcp: boolean;
}

interface SessionHistoryState {
  readonly query: HistoryQuery;
  readonly sessions: readonly SessionListItem[];
  /** True until the first answer to the query. */
  readonly isLoading: boolean;
  readonly isLoadingMore: boolean;
  readonly hasFailed: boolean;
}

const INCLUDE_ACP_KEY = 'sessions_include_acp';

function joinSessions(
  first: readonly SessionListItem[],
  rest: readonly SessionListItem[],
): SessionListItem[] {
  const known = new Set(first.map(({ id }) => id));
  return [...first, ...rest.filter(({ id }) => !known.has(id))];
}

/** Every session that fits the query, read page by page in the background. */
export class SessionHistory {
  readonly state = createStore<SessionHistoryState>({
    query: { keyword: '', includeAcp: localStorage.getItem(INCLUDE_ACP_KEY) === 'true' },
    sessions: [],
    isLoading: true,
    isLoadingMore: false,
    hasFailed: false,
  });
  readonly #ask = latestOnly();
  /** What the latest load has read so far. */
  #read: readonly SessionListItem[] = [];

  #change(changes: Partial<SessionHistoryState>): void {
    this.state.set({ ...this.state.get(), ...changes });
  }

  /** Follows what happens to sessions. Returns the function that ends that and all loading. */
  start(): () => void {
    const stops = [
      listenAppEvent(appEvents.SESSION_RENAMED, ({ sessionId, newName }) =>
        this.#changeSessions((session) =>
          session.id === sessionId ? { ...session, name: newName } : session,
        ),
      ),
      listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => {
        this.#changeSessions((session) => (session.id === sessionId ? undefined : session));
        void this.load();
      }),
      listenAppEvent(appEvents.SESSION_CREATED, () => void this.load()),
      listenAppEvent(appEvents.SESSIONS_CHANGED, (change) =>
        change === 'new' ? void this.load() : void this.#readLatest(),
      ),
    ];
    void this.load();
    return () => {
      this.#ask();
      stops.forEach((stop) => stop());
    };
  }

  #changeSessions(change: (session: SessionListItem) => SessionListItem | undefined): void {
    const changed = (list: readonly SessionListItem[]) =>
      list.flatMap((item) => change(item) ?? []);
    this.#read = changed(this.#read);
    this.#change({ sessions: changed(this.state.get().sessions) });
  }

  search(keyword: string): void {
    const { query } = this.state.get();
    if (keyword !== query.keyword) this.#begin({ ...query, keyword });
  }

  includeAcp(includeAcp: boolean): void {
    storeIfRoom(INCLUDE_ACP_KEY, String(includeAcp));
    this.#begin({ ...this.state.get().query, includeAcp });
  }

  #begin(query: HistoryQuery): void {
    this.#change({ query, isLoading: true });
    void this.load();
  }

  /**
   * What changes without an event of its own is among the latest sessions, such as one whose turn
   * has ended: that must not cost a look at thousands of others.
   */
  async #readLatest(): Promise<void> {
    const { query, isLoading, isLoadingMore, hasFailed } = this.state.get();
    if (isLoading || isLoadingMore || hasFailed) return this.load();
    const isLatest = this.#ask();
    try {
      const { sessions } = await sessionPages(query)();
      if (isLatest()) this.#change({ sessions: joinSessions(sessions, this.state.get().sessions) });
    } catch (error) {
      console.error('Failed to load the latest sessions:', error);
    }
  }

  /** Reads everything again. What is shown stays until its place in the list has been read. */
  async load(): Promise<void> {
    const isLatest = this.#ask();
    const readPage = sessionPages(this.state.get().query);
    this.#read = [];
    this.#change({ hasFailed: false, isLoadingMore: false });
    try {
      for (let isLast = false; !isLast;) {
        const page = await readPage();
        if (!isLatest()) return;
        ({ isLast } = page);
        this.#read = joinSessions(this.#read, page.sessions);
        const { isLoading, sessions: shown } = this.state.get();
        this.#change({
          sessions: isLast || isLoading ? this.#read : joinSessions(this.#read, shown),
          isLoading: false,
          isLoadingMore: !isLast,
        });
      }
    } catch (error) {
      console.error('Failed to load sessions:', error);
      if (!isLatest()) return;
      const hasFailed = this.#read.length === 0;
      this.#change({ hasFailed, isLoading: false, isLoadingMore: false });
      if (hasFailed) this.#change({ sessions: [] });
    }
  }
}
