import type { SessionListItem } from '../agent/session/sessions.ts';
import { createStore } from '../lib/store.ts';
import { sessionPages } from './sessionPages.ts';

const TYPING_PAUSE_MS = 180;

interface FoundSessions {
  readonly sessions: readonly SessionListItem[];
  readonly progress: 'searching' | 'failed' | 'more' | 'all';
}

export class SessionSearch {
  readonly found = createStore<FoundSessions>({ sessions: [], progress: 'searching' });
  #readPage: ReturnType<typeof sessionPages> | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** An empty text finds every session. */
  start(keyword: string): void {
    this.stop();
    this.#readPage = sessionPages({ keyword });
    this.found.set({ sessions: [], progress: 'searching' });
    this.#timer = setTimeout(() => void this.#read(), TYPING_PAUSE_MS);
  }

  /** Adds the next page, or the one that failed. */
  readOn(): void {
    this.found.set({ ...this.found.get(), progress: 'searching' });
    void this.#read();
  }

  async #read(): Promise<void> {
    const readPage = this.#readPage;
    if (!readPage) return;
    const { sessions: known } = this.found.get();
    try {
      const { sessions, isLast } = await readPage();
      if (this.#readPage !== readPage) return;
      this.found.set({ sessions: [...known, ...sessions], progress: isLast ? 'all' : 'more' });
    } catch (error) {
      console.error('Failed to search sessions:', error);
      if (this.#readPage === readPage) this.found.set({ sessions: known, progress: 'failed' });
    }
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#readPage = undefined;
  }
}
