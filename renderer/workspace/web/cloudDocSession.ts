/*
 * Runs a cloud document view through the desktop bridge and mirrors what the core tells of it into
 * a store. `open` drops the former view, makes a fresh id, subscribes to page news and then asks
 * the core to open. The id is published as `view` only once that request has succeeded, and
 * placing, navigating and `disconnect` depend on it. Answers that arrive late are ignored by
 * comparing their id with `#current`.
 */
import type { CloudDocRequest, CloudDocState, ViewBounds } from '../../../shared/embeddedViews.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';

/** Finds out what the core is to open. */
type FindRequest = () => Promise<Omit<CloudDocRequest, 'id'>>;

interface FailureTexts {
  readonly unopened: (error: unknown) => string;
  readonly closed: string;
  readonly unplaced: string;
}

const serviceTexts: FailureTexts = {
  unopened: () => '连接失败，请检查网络或重新登录 Orvane',
  closed: '当前页面已关闭',
  unplaced: '无法显示网页',
};

interface CloudDocSessionState {
  /** The id of the view, once it is open. */
  readonly view?: string | undefined;
  readonly page?: CloudDocState | undefined;
  readonly failure?: string | undefined;
  readonly isBlocked?: boolean;
}

/** The window's view of a cloud document, from the page's side. */
export class CloudDocSession {
  readonly state = createStore<CloudDocSessionState>({});
  readonly #onSelection: (text: string) => void;
  readonly #texts: FailureTexts;
  /**
   * Set from `open` until `close`, so it outlives a failure or a page that the core has closed:
   * `retry` takes `find` from here.
   */
  #current: { id: string; find: FindRequest; stop: () => void } | undefined;

  constructor(onSelection: (text: string) => void, texts = serviceTexts) {
    this.#onSelection = onSelection;
    this.#texts = texts;
  }

  /** What comes late for a former view changes nothing. */
  #change(id: string | undefined, change: CloudDocSessionState): void {
    if (id === this.#current?.id) this.state.set({ ...this.state.get(), ...change });
  }

  open(find: FindRequest): void {
    this.close();
    const id = crypto.randomUUID();
    // Subscribed before the core is asked, so news that comes while the view is still opening is
    // not lost.
    const stop = desktopBridge.onCloudDoc((page) => page.id === id && this.#notePage(page));
    this.#current = { id, find, stop };
    this.state.set({});
    this.#connect(id, find).catch((error: unknown) =>
      this.#change(id, { failure: this.#texts.unopened(error) }),
    );
  }

  async #connect(id: string, find: FindRequest): Promise<void> {
    const request = await find();
    // `find` may be slow. If `close` or another `open` came meanwhile, the core is not asked to
    // open the former id.
    if (id !== this.#current?.id) return;
    await desktopBridge.cloudDoc({ id, ...request });
    // The page may have been told closed while the request was pending; that failure stands and no
    // view is published.
    if (!this.state.get().failure) this.#change(id, { view: id });
  }

  readonly retry = (): void => this.#current && this.open(this.#current.find);

  readonly close = (): void => {
    if (!this.#current) return;
    const { id, stop } = this.#current;
    this.#current = undefined;
    stop();
    desktopBridge.cloudDoc({ id, action: 'close' }).catch(() => undefined);
  };

  readonly dismissBlocked = (): void => this.#change(this.#current?.id, { isBlocked: false });

  readonly navigate = (action: 'back' | 'forward' | 'home' | 'reload'): void => {
    this.dismissBlocked();
    this.#request({ action }, '请重新打开页面');
  };

  readonly place = (bounds: ViewBounds | null): void =>
    this.#request({ action: 'bounds', bounds }, this.#texts.unplaced);

  /** Wipes the sign-in to the service. The core knows it only by an open view. */
  async disconnect(): Promise<void> {
    const { view: id } = this.state.get();
    // Throws instead of resolving, so that a caller cannot take a missing view for a wiped
    // sign-in.
    if (id === undefined) throw new Error('当前页面已关闭');
    await desktopBridge.cloudDoc({ id, action: 'disconnect' });
  }

  #notePage(page: CloudDocState): void {
    const { id, closed, blocked, loading, selection } = page;
    if (closed)
      return this.#change(id, { view: undefined, page: undefined, failure: this.#texts.closed });
    // News that is neither blocked nor loading leaves `isBlocked` as it was; a new load without a
    // block sets it to false.
    this.#change(id, { page, ...((blocked || loading) && { isBlocked: blocked === true }) });
    if (selection) this.#onSelection(selection);
  }

  #request(request: Omit<CloudDocRequest, 'id'>, failure: string): void {
    const { view: id } = this.state.get();
    // Does nothing until `view` is published.
    if (id) desktopBridge.cloudDoc({ id, ...request }).catch(() => this.#change(id, { failure }));
  }
}
