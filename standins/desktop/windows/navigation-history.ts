import type { Page } from '../chromium/chromium-process.ts';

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

  constructor(page: Promise<Page>) {
    this.#page = page;
  }

  async refresh(): Promise<void> {
    const { session } = await this.#page;
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
    this.#entries = entries;
    this.#activeIndex = currentIndex;
  }

  canGoBack(): boolean {
    return this.canGoToOffset(-1);
  }

  canGoForward(): boolean {
    return this.canGoToOffset(1);
  }

  canGoToOffset(offset: number): boolean {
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
    const active = this.#entries[this.#activeIndex];
    this.#entries = active ? [active] : [];
    this.#activeIndex = 0;
  }
}
