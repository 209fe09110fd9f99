import { randomUUID } from 'node:crypto';
import type { Rectangle } from 'electron';
import type { Page, ProtocolSession } from '../chromium/chromium-process.ts';
import type { EmbeddedViews, ViewInput } from '../in-page/embedded-views.ts';
import type { WebContents } from './web-contents.ts';

const PICTURE = { format: 'jpeg', quality: 85 } as const;
/** The browser may fail to send the first picture of a page at rest; it is then asked for one. */
const FIRST_PICTURE_MS = 1_000;

const embeddedPages = new Map<string, EmbeddedPage>();

/** Called with what the user did in a picture. */
export function passViewInput({ id, input }: { id: string; input: ViewInput }): void {
  embeddedPages.get(id)?.passInput(input);
}

/** A page without a window of its own, shown as a live picture inside another one. */
export class EmbeddedPage {
  readonly #id = randomUUID();
  readonly #shown: WebContents;
  readonly #host: WebContents;
  #area: Rectangle | null = null;
  #overdue: NodeJS.Timeout | undefined;
  #newestPicture: string | undefined;
  #stop: () => void = () => {};

  constructor(shown: WebContents, host: WebContents) {
    this.#shown = shown;
    this.#host = host;
    embeddedPages.set(this.#id, this);
    shown.page.then((page) => this.#follow(page)).catch(() => {});
    shown.on('zoom-set', () => this.place(this.#area));
    host.on('dom-ready', this.#showAgain);
    shown.on('did-stop-loading', this.#showAgain);
    shown.once('destroyed', () => this.remove());
  }

  /** Null hides the picture. */
  place(area: Rectangle | null): void {
    this.#area = area;
    void this.#callHost('place', this.#id, area, this.#host.getZoomFactor());
    this.#inShownPage((session) => {
      this.#endWait();
      if (!area) return session.tell('Page.stopScreencast');
      const zoom = this.#shown.getZoomFactor();
      session.tell('Emulation.setDeviceMetricsOverride', {
        width: Math.round(area.width / zoom),
        height: Math.round(area.height / zoom),
        deviceScaleFactor: zoom,
        mobile: false,
      });
      session.tell('Page.startScreencast', PICTURE);
      this.#overdue = setTimeout(() => void this.#takePicture(session), FIRST_PICTURE_MS).unref();
    });
  }

  #endWait(): void {
    clearTimeout(this.#overdue);
    this.#overdue = undefined;
  }

  async #takePicture(session: ProtocolSession): Promise<void> {
    const wait = this.#overdue;
    const picture = await session.send('Page.captureScreenshot', PICTURE).catch(() => null);
    if (picture && wait === this.#overdue) await this.#draw(picture.data);
  }

  remove(): void {
    embeddedPages.delete(this.#id);
    this.#stop();
    this.#endWait();
    this.#host.off('dom-ready', this.#showAgain);
    this.#shown.off('did-stop-loading', this.#showAgain);
    void this.#callHost('remove', this.#id);
  }

  passInput(input: ViewInput): void {
    if (input.kind === 'copy') return void this.#copy(input.isCut);
    this.#inShownPage((session) => {
      const { kind, ...event } = input;
      if (kind === 'text') return session.tell('Input.insertText', input);
      if (input.kind === 'key') return session.tell('Input.dispatchKeyEvent', event);
      if (input.kind !== 'mouse') return;
      const zoom = this.#shown.getZoomFactor() / this.#host.getZoomFactor();
      const place = { x: input.x / zoom, y: input.y / zoom };
      session.tell('Input.dispatchMouseEvent', { ...event, ...place });
    });
  }

  /**
   * A new document around it has nothing of the picture, and a page at rest sends none by itself.
   * Nor does a page always send one that was loaded while its pictures began.
   */
  readonly #showAgain = (): void => {
    this.#inShownPage((session) => session.tell('Page.stopScreencast'));
    this.place(this.#area);
  };

  /** A page that was closed while it was being opened gets nothing. */
  #inShownPage(work: (session: ProtocolSession) => void): void {
    this.#shown.page.then(({ session }) => work(session)).catch(() => {});
  }

  #follow({ session }: Page): void {
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
    // Nobody sees the dialogs of a page without a window, and it stands still until they end.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      session.tell('Page.handleJavaScriptDialog', { accept: type === 'alert' });
    });
    this.#stop = session.on('Page.screencastFrame', ({ data, sessionId }) => {
      // Told at once: the browser drops pictures while it waits, also the last one of a page.
      session.tell('Page.screencastFrameAck', { sessionId });
      this.#endWait();
      void this.#draw(data);
    });
  }

  /** Pictures are drawn one at a time; of those that come meanwhile only the newest is. */
  async #draw(picture: string): Promise<void> {
    const isDrawing = this.#newestPicture !== undefined;
    this.#newestPicture = picture;
    if (isDrawing) return;
    for (let drawn; drawn !== this.#newestPicture;) {
      drawn = this.#newestPicture;
      await this.#callHost('draw', this.#id, drawn);
    }
    this.#newestPicture = undefined;
  }

  /** The shown page's process has a clipboard of its own. */
  async #copy(isCut: boolean): Promise<void> {
    const text = await this.#shown.callInPage(() => String(getSelection()));
    if (!text) return;
    await this.#callHost('copy', text);
    if (isCut) this.#shown.delete();
  }

  async #callHost<Method extends keyof EmbeddedViews>(
    method: Method,
    ...args: Parameters<EmbeddedViews[Method]>
  ): Promise<void> {
    await this.#host.callPreloadWorld('desktopViews', method, ...args).catch(() => {});
  }
}
