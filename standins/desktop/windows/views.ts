/*
 * Lays further pages over a window's own page. `ContentView` keeps the order of the views and
 * hands a view its window through `attach`, or null when the view leaves. The view then embeds its
 * contents in that window's page, and changes of bounds, visibility or window all end in `#place`.
 * Bounds and visibility stay with the view, so they can be set before it has a window.
 */
import type { Rectangle, WebPreferences } from 'electron';
import { EmbeddedPage } from './embedded-views.ts';
import { WebContents } from './web-contents.ts';
import type { BrowserWindow } from './windows.ts';

const emptyArea = { x: 0, y: 0, width: 0, height: 0 };

/** A page placed over the page of a window. */
export class WebContentsView {
  readonly webContents: WebContents;
  #window: BrowserWindow | null = null;
  #embedded: EmbeddedPage | null = null;
  #bounds: Rectangle = emptyArea;
  #isVisible = true;

  constructor(options: { webPreferences?: WebPreferences } = {}) {
    this.webContents = new WebContents(options.webPreferences ?? {}, {
      // Shortcuts of the application hold in its views too.
      onNotice: (notice) => notice.name === 'shortcut' && this.#window?.onNotice(notice),
      // An allowed new window opens in this same view: its address replaces the page shown.
      openWindow: (url) => void this.webContents.loadURL(url).catch(() => {}),
    });
  }

  getBounds(): Rectangle {
    return { ...this.#bounds };
  }

  setBounds(bounds: Rectangle): void {
    this.#bounds = { ...bounds };
    this.#place();
  }

  getVisible(): boolean {
    return this.#isVisible;
  }

  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    this.#place();
  }

  setBackgroundColor(_color: string): void {}

  /** The window's content view calls this. */
  attach(window: BrowserWindow | null): void {
    // The old embedding has to go first, since the next line of state overwrites the only
    // reference to it.
    this.#embedded?.remove();
    this.#window = window;
    this.#embedded = window && new EmbeddedPage(this.webContents, window.webContents);
    this.#place();
  }

  #place(): void {
    // Without an area the view is hidden: bounds of 300 by 0 pass null, just as
    // `setVisible(false)` does.
    const hasArea = this.#bounds.width > 0 && this.#bounds.height > 0;
    this.#embedded?.place(this.#isVisible && hasArea ? this.#bounds : null);
  }
}

/** What lies over a window's own page, the last one on top. */
export class ContentView {
  readonly #window: BrowserWindow;
  readonly children: WebContentsView[] = [];

  constructor(window: BrowserWindow) {
    this.#window = window;
  }

  addChildView(view: WebContentsView): void {
    // Adding a view again moves it to the top: with children a and b, adding a leaves b, a.
    this.removeChildView(view);
    this.children.push(view);
    view.attach(this.#window);
  }

  removeChildView(view: WebContentsView): void {
    const index = this.children.indexOf(view);
    if (index < 0) return;
    this.children.splice(index, 1);
    view.attach(null);
  }
}
