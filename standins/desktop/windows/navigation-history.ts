/*
 * Keeps a local copy of the browser's history so that questions about it are answered without
 * waiting. `refresh` starts a new read, which is retried while the browser refuses, and
 * `whenCurrent` delays a callback until that read is over. Moves are only sent to the browser; the
 * copy follows with the next refresh.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '../chromium/chromium-process.ts';

/** While a page changes its process, the browser refuses to tell its history. */
const READ_ATTEMPTS = 20;
/**
 * Twenty attempts make about one second of pauses; after that the old copy stays in use.
 */
const READ_PAUSE_MS = 50;

interface Entry {
  id: number;
  url: string;
  title: string;
}

/** A copy of the page's history, read again after each navigation: its questions need answers at once. */
export class NavigationHistory {
  readonly #page: Promise<Page>;
  #entries: Entry[] = [];
  #activeIndex = 0;
  #reading: Promise<void> | undefined;

  constructor(page: Promise<Page>) {
    this.#page = page;
  }

  refresh(): void {
    const reading = this.#readPatiently().then(() => {
      // A newer refresh may have started meanwhile; only the latest one may clear the field.
      if (this.#reading === reading) this.#reading = undefined;
    });
    this.#reading = reading;
  }

  whenCurrent(announce: () => void): void {
    // Also runs after a read that gave up, since `#readPatiently` swallows its failures.
    if (this.#reading) void this.#reading.then(announce);
    else announce();
  }

  async #readPatiently(): Promise<void> {
    for (let attempt = 0; attempt < READ_ATTEMPTS; attempt += 1) {
      try {
        // Without `await` a rejection would leave the loop instead of reaching the `catch`.
        return await this.#read();
      } catch {
        await sleep(READ_PAUSE_MS, undefined, { ref: false });
      }
    }
  }

  async #read(): Promise<void> {
    const { session } = await this.#page;
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
    // The empty page that it was opened with is nothing to go back to.
    const first = currentIndex > 0 && entries[0]?.url === 'about:blank' ? 1 : 0;
    // With a blank page, A and B, and B current at 2, the copy is A and B with index 1. A blank
    // page that is itself current stays, so the index does not fall below 0.
    this.#entries = entries.slice(first);
    this.#activeIndex = currentIndex - first;
  }

  canGoBack(): boolean {
    return this.canGoToOffset(-1);
  }

  canGoForward(): boolean {
    return this.canGoToOffset(1);
  }

  canGoToOffset(offset: number): boolean {
    // An index outside the list, also a negative one, gives undefined.
    return this.#entries[this.#activeIndex + offset] !== undefined;
  }

  goBack(): void {
    this.goToOffset(-1);
  }

  goForward(): void {
    this.goToOffset(1);
  }

  goToOffset(offset: number): void {
    this.goToIndex(this.#activeIndex + offset);
  }

  goToIndex(index: number): void {
    const entry = this.#entries[index];
    if (!entry) return;
    void this.#page.then(({ session }) =>
      session.tell('Page.navigateToHistoryEntry', { entryId: entry.id }),
    );
  }

  getActiveIndex(): number {
    return this.#activeIndex;
  }

  length(): number {
    return this.#entries.length;
  }

  getEntryAtIndex(index: number): { url: string; title: string } | null {
    return this.getAllEntries()[index] ?? null;
  }

  getAllEntries(): { url: string; title: string }[] {
    return this.#entries.map(({ url, title }) => ({ url, title }));
  }

  clear(): void {
    void this.#page.then(({ session }) => session.tell('Page.resetNavigationHistory'));
    // The current entry stays, now at index 0, so there is nothing to go back or forward to.
    const active = this.#entries[this.#activeIndex];
    this.#entries = active ? [active] : [];
    this.#activeIndex = 0;
  }
}
