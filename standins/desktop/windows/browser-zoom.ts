import type { Page } from '../chromium/chromium-process.ts';

/**
 * The zoom that the user sets by the browser's own keys. The page's pixel ratio tells of a change
 * before any message that the page sends because of it; the browser is asked afterwards, since the
 * ratio also changes with the screen.
 */
export class BrowserZoom {
  factor = 1;
  readonly #page: Promise<Page>;
  #pixelRatio: number | undefined;

  constructor(page: Promise<Page>) {
    this.#page = page;
  }

  notePixelRatio(ratio: number): void {
    if (ratio === this.#pixelRatio) return;
    this.factor *= ratio / (this.#pixelRatio ?? ratio);
    this.#pixelRatio = ratio;
    this.#confirm(ratio).catch(() => {});
  }

  async #confirm(ratio: number): Promise<void> {
    const { session } = await this.#page;
    const { cssVisualViewport } = await session.send('Page.getLayoutMetrics');
    // After a second key the answer may be ahead of the page's news, which would count it again.
    const { result } = await session.send('Runtime.evaluate', { expression: 'devicePixelRatio' });
    if (ratio !== result.value || ratio !== this.#pixelRatio) return;
    this.factor = cssVisualViewport.zoom ?? this.factor;
  }
}
