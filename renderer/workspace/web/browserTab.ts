import type {
  PreviewBrowserRequest,
  PreviewBrowserState,
  ViewBounds,
} from '../../../shared/embeddedViews.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { safeHttpUrl } from '../../agent/paths.ts';
import { createStore } from '../../lib/store.ts';

interface BrowserTabState {
  /** The text of the address bar. */
  readonly address: string;
  readonly page?: PreviewBrowserState | undefined;
  readonly failure?: string | undefined;
  /** Names the window's view while it shows this tab's page. */
  readonly view?: string | undefined;
}

/** What the user typed as a web address, or an empty text. */
export function typedUrl(text: string): string {
  const typed = text.trim();
  return safeHttpUrl(/^[a-z]+:/i.test(typed) ? typed : `https://${typed}`);
}

/** Each chat may have a browser tab, but a window has one view: this ends its use by a tab. */
let releaseView: (() => void) | undefined;

/** The browser of one chat. Only while it is seen does it take the window's view. */
export class BrowserTab {
  readonly state = createStore<BrowserTabState>({ address: '' });
  /** The user is at work in the address bar, so the page's address does not replace its text. */
  #isEditing = false;
  /** The page that it has, or is to have when it is seen next. */
  #url = '';
  #isLoadDue = false;
  #isSeen = false;
  #target: object | undefined;
  #release: (() => void) | undefined;

  #change(change: Partial<BrowserTabState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }

  setEditing(isEditing: boolean): void {
    this.#isEditing = isEditing;
  }

  type(address: string): void {
    this.#isEditing = true;
    this.#change({ address });
  }

  restoreAddress(): void {
    this.#isEditing = false;
    this.#change({ address: this.#url });
  }

  load(text: string): void {
    const url = typedUrl(text);
    if (!url) return this.#change({ failure: '请输入 HTTP 或 HTTPS 网址' });
    this.#isEditing = false;
    this.#url = url;
    this.#isLoadDue = true;
    this.#change({ address: url, failure: undefined });
    this.#loadIfDue();
  }

  /** Each new `target` is loaded once, as soon as the tab is seen. */
  follow(target: { readonly url: string }, isSeen: boolean): void {
    this.#isSeen = isSeen;
    if (target !== this.#target && target.url) this.load(target.url);
    this.#target = target;
    this.#loadIfDue();
  }

  navigate(action: 'back' | 'forward' | 'reload'): void {
    this.#change({ failure: undefined });
    void this.#request({ action }, '无法加载网页');
  }

  readonly place = (bounds: ViewBounds | null): void => {
    void this.#request({ action: 'bounds', bounds }, '无法显示网页，请重试');
  };

  readonly close = (): void => this.#release?.();

  #loadIfDue(): void {
    if (!this.#isSeen || !this.#isLoadDue) return;
    if (!this.#release) this.#takeView();
    this.#isLoadDue = false;
    void this.#request({ action: 'load', url: this.#url }, '无法加载网页');
    // The first load makes the view, which is then to be placed.
    this.#change({ view: crypto.randomUUID() });
  }

  /** The view is made anew, so that no chat gets the history or the cookies of another. */
  #takeView(): void {
    releaseView?.();
    let isOwnView = false;
    // What arrives before this answer tells of the former view.
    void this.#closeView().then(() => (isOwnView = true));
    const stop = desktopBridge.onPreviewBrowser((page) => isOwnView && this.#notePage(page));
    this.#release = releaseView = () => {
      this.#release = releaseView = undefined;
      stop();
      void this.#closeView();
      this.#isLoadDue = true;
      this.#change({ page: undefined, view: undefined });
    };
  }

  async #closeView(): Promise<void> {
    await desktopBridge.previewBrowser({ action: 'close' }).catch(() => undefined);
  }

  #notePage(page: PreviewBrowserState): void {
    const url = this.#isLoadDue ? '' : safeHttpUrl(page.url);
    if (url) this.#url = url;
    const keepsText = this.#isEditing || this.state.get().failure !== undefined;
    this.#change({ page, ...(url && !keepsText && { address: url }) });
  }

  async #request(request: PreviewBrowserRequest, failure: string): Promise<void> {
    if (this.#release)
      await desktopBridge.previewBrowser(request).catch(() => this.#change({ failure }));
  }
}
