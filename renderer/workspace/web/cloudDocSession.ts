import type { CloudDocRequest, CloudDocState, ViewBounds } from '../../../shared/embeddedViews.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';

type Opening = Pick<CloudDocRequest, 'provider' | 'username' | 'url'>;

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
  #current: { id: string; opening: Opening; stop: () => void } | undefined;

  constructor(onSelection: (text: string) => void) {
    this.#onSelection = onSelection;
  }

  /** What comes late for a former view changes nothing. */
  #change(id: string | undefined, change: CloudDocSessionState): void {
    if (id === this.#current?.id) this.state.set({ ...this.state.get(), ...change });
  }

  open(opening: Opening): void {
    this.close();
    const id = crypto.randomUUID();
    const stop = desktopBridge.onCloudDoc((page) => page.id === id && this.#notePage(page));
    this.#current = { id, opening, stop };
    this.state.set({});
    desktopBridge.cloudDoc({ id, action: 'open', ...opening }).then(
      () => this.state.get().failure ?? this.#change(id, { view: id }),
      () => this.#change(id, { failure: '连接失败，请检查网络或重新登录 Orvane' }),
    );
  }

  readonly retry = (): void => this.#current && this.open(this.#current.opening);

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
    this.#request({ action: 'bounds', bounds }, '无法显示网页');

  /** Wipes the sign-in to the service. The core knows it only by an open view. */
  async disconnect(): Promise<void> {
    const { view: id } = this.state.get();
    if (id === undefined) throw new Error('当前页面已关闭');
    await desktopBridge.cloudDoc({ id, action: 'disconnect' });
  }

  #notePage(page: CloudDocState): void {
    const { id, closed, blocked, loading, selection } = page;
    if (closed)
      return this.#change(id, { view: undefined, page: undefined, failure: '当前页面已关闭' });
    this.#change(id, { page, ...((blocked || loading) && { isBlocked: blocked === true }) });
    if (selection) this.#onSelection(selection);
  }

  #request(request: Omit<CloudDocRequest, 'id'>, failure: string): void {
    const { view: id } = this.state.get();
    if (id) desktopBridge.cloudDoc({ id, ...request }).catch(() => this.#change(id, { failure }));
  }
}
