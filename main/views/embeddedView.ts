import { type BrowserWindow, type Rectangle, type WebContents, WebContentsView } from 'electron';
import { foreignPagePreferences } from './foreignPages.ts';
import { viewArea } from './viewArea.ts';

/** A load that was replaced or stopped: it says nothing about the page. */
const ABORTED = -3;

interface ViewOptions {
  partition: string;
  /** An answer of 400 or more counts as a failed load. */
  failsByStatus?: boolean;
  /** Never called once the view is disposed. */
  onChange: () => void;
  onDisposed: () => void;
}

/** A page from the web over a part of a window's own page. It is hidden until it is placed. */
export class EmbeddedView {
  readonly page: WebContents;
  readonly #window: BrowserWindow;
  readonly #view: WebContentsView;
  readonly #options: ViewOptions;
  #hasFailed = false;
  #isDisposed = false;

  constructor(window: BrowserWindow, options: ViewOptions) {
    this.#window = window;
    this.#options = options;
    this.#view = new WebContentsView({ webPreferences: foreignPagePreferences(options.partition) });
    this.page = this.#view.webContents;
    this.#view.setVisible(false);
    // Pages without a ground of their own expect this one, also in a dark window.
    this.#view.setBackgroundColor('#FFFFFF');
    window.contentView.addChildView(this.#view);
    this.#followPage();
  }

  get isDisposed(): boolean {
    return this.#isDisposed;
  }

  get status(): { error: boolean; back: boolean; forward: boolean } {
    const { navigationHistory: history } = this.page;
    return { error: this.#hasFailed, back: history.canGoBack(), forward: history.canGoForward() };
  }

  /** `bounds` are in the pixels of the window's page. Answers where the view lies now. */
  place(bounds: unknown): Rectangle | null {
    const zoom = this.#window.webContents.getZoomFactor();
    const area = viewArea(bounds, zoom, this.#window.getContentSize());
    if (area) this.#view.setBounds(area);
    this.#view.setVisible(area !== null);
    return area;
  }

  navigate(action: string): void {
    const { navigationHistory: history } = this.page;
    if (action === 'back' && history.canGoBack()) history.goBack();
    if (action === 'forward' && history.canGoForward()) history.goForward();
    if (action === 'reload') this.page.reload();
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    if (!this.#window.isDestroyed()) this.#window.contentView.removeChildView(this.#view);
    if (!this.page.isDestroyed()) this.page.close({ waitForBeforeUnload: false });
    this.#options.onDisposed();
  }

  #followPage(): void {
    const { page } = this;
    const tell = (hasFailed = this.#hasFailed) => {
      this.#hasFailed = hasFailed;
      if (!this.#isDisposed) this.#options.onChange();
    };
    page.on('did-start-loading', () => tell(false));
    page.on('did-stop-loading', () => tell());
    page.on('did-navigate', (_event, _url, status) => {
      tell(this.#hasFailed || (this.#options.failsByStatus === true && status >= 400));
    });
    page.on('did-navigate-in-page', (_event, _url, isMainFrame) => isMainFrame && tell());
    page.on('did-fail-load', (_event, code, _name, _url, isMainFrame) => {
      if (isMainFrame && code !== ABORTED) tell(true);
    });
    page.on('render-process-gone', () => tell(true));
    page.once('destroyed', () => this.dispose());
  }
}
