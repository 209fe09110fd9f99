/*
 * Stands in for Electron's window class by driving a Chromium browser over its DevTools protocol.
 * Getters answer at once from recorded bounds, state and appearance, while changes to the real
 * window join one promise chain and reach the browser in the order of the calls. In the other
 * direction, notices from the page on screen come in through `onNotice`, which moves the focus,
 * corrects the bounds and emits Electron's events. A window's end runs through the `destroyed`
 * event of its contents, after which it leaves the shared set of open windows and takes its
 * children with it.
 */
import { EventEmitter } from 'node:events';
import type {
  BrowserWindowConstructorOptions,
  LoadURLOptions,
  Rectangle,
  WindowOpenHandlerResponse,
} from 'electron';
import { WINDOW_PARTITION } from '../chromium/browsers.ts';
import { hasNoDisplay, type Page } from '../chromium/chromium-process.ts';
import { EmbeddedPage } from './embedded-views.ts';
import { appEvents, createEvent } from '../events.ts';
import type { NativeImage } from '../system/images.ts';
import { Menu, runShortcut } from './menus.ts';
import type { PageNotice } from './messages.ts';
import { focusedWindow, focusedWindows, moveFocus, openWindows } from './open-windows.ts';
import { centredIn, screen } from '../system/screens.ts';
import { showWhatLiesBehind } from './screen-picture.ts';
import { ContentView } from './views.ts';
import { WebContents } from './web-contents.ts';

/**
 * These names go to the browser as `windowState` and are read back from it unchanged, so they must
 * stay the protocol's own words.
 */
type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/**
 * Each pair holds the event for entering the state, then the one for leaving it. `#noteState`
 * takes them by position, so their order matters; `normal` has none of its own.
 */
const stateEvents = {
  normal: [],
  minimized: ['minimize', 'restore'],
  maximized: ['maximize', 'unmaximize'],
  fullscreen: ['enter-full-screen', 'leave-full-screen'],
} as const;

/** What has no effect on these windows is kept, so that the core reads back what it set. */
interface Appearance {
  alwaysOnTop: boolean;
  resizable: boolean;
  minimumSize: [number, number];
  menuBarVisible: boolean;
  backgroundColor: string;
}

let lastId = 0;

/**
 * Runs inside the surface's page, where `document` exists, so it must use nothing from this
 * module.
 */
function showTitle(title: string): void {
  document.title = title;
}

/** On screen a window appears when it is made, and takes the focus long before it is to be shown. */
const isOverlayOpening = () =>
  [...openWindows].some((window) => window.isTransparent && !window.isVisible());

export class BrowserWindow extends EventEmitter {
  readonly id = ++lastId;
  readonly webContents: WebContents;
  readonly contentView = new ContentView(this);
  /** Beside Electron's API: one sees what lies behind the window. */
  readonly isTransparent: boolean;
  /** What is on screen: the window's own page, or one that shows it as a picture. */
  readonly #surface: WebContents;
  readonly #parent: BrowserWindow | null;
  readonly #appearance: Appearance;
  /**
   * What the core last asked for or the page last reported, whichever came later; getters read it
   * without asking the browser.
   */
  #bounds: Rectangle;
  /** Where the window returns to from full screen and the like. */
  #normalBounds: Rectangle;
  #state: WindowState = 'normal';
  #isVisible: boolean;
  #isDestroyed = false;
  /**
   * Set once a `close()` has been agreed to, or by `destroy()`. While it is false, `#onClosed`
   * still owes the listeners a `close` event.
   */
  #isEndedByCore = false;
  #title: string;
  /** Changes of the window on screen, one after the other. */
  #changes: Promise<unknown>;

  /**
   * Gives a copy, so a caller can close windows while going through the list.
   */
  static getAllWindows(): BrowserWindow[] {
    return [...openWindows];
  }

  static getFocusedWindow(): BrowserWindow | null {
    return focusedWindow();
  }

  static fromId(id: number): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.id === id) ?? null;
  }

  static fromWebContents(contents: unknown): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.webContents === contents) ?? null;
  }

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { width = 800, height = 600 } = options;
    const centre = centredIn(screen.getPrimaryDisplay().workArea, { width, height });
    // A single given coordinate replaces just that one: with `x: 0` and no `y`, the window stands
    // at the left edge and stays centred vertically.
    this.#bounds = { ...centre, x: options.x ?? centre.x, y: options.y ?? centre.y };
    this.#normalBounds = this.#bounds;
    this.#title = options.title ?? '';
    this.#isVisible = options.show !== false;
    this.isTransparent = options.transparent ?? false;
    // The parent is looked up by identity among the open windows, so one that has closed already
    // counts as no parent.
    const isParent = (window: unknown) => window === options.parent;
    this.#parent = BrowserWindow.getAllWindows().find(isParent) ?? null;
    this.#appearance = {
      alwaysOnTop: options.alwaysOnTop ?? false,
      resizable: options.resizable ?? true,
      minimumSize: [options.minWidth ?? 0, options.minHeight ?? 0],
      menuBarVisible: !options.autoHideMenuBar,
      backgroundColor: options.backgroundColor ?? '#FFFFFF',
    };
    this.webContents = new WebContents(options.webPreferences ?? {}, {
      onNotice: (notice) => this.#isOnScreen(notice) && this.onNotice(notice),
      openWindow: (url, answer) => this.#openWindow(url, answer, options),
    });
    // Must come after `webContents` is set, which `#openSurface` either returns or embeds, and
    // before everything below that uses the surface.
    this.#surface = this.#openSurface(options.webPreferences?.partition);
    if (options.backgroundColor) this.#surface.setGround(options.backgroundColor);
    if (this.isTransparent) showWhatLiesBehind(this.webContents);
    openWindows.add(this);
    // The chain starts with the surface's page. Its failure is swallowed here, so that later
    // changes can still be appended.
    this.#changes = this.#surface.page.catch(() => {});
    this.#followContents();
    this.#placeOnScreen(options.useContentSize ?? false);
    appEvents.emit('browser-window-created', createEvent({}), this);
    if (this.#isVisible) this.focus();
  }

  loadURL(url: string, options?: LoadURLOptions): Promise<void> {
    return this.webContents.loadURL(url, options);
  }

  loadFile(path: string, options?: { hash?: string; search?: string }): Promise<void> {
    return this.webContents.loadFile(path, options);
  }

  reload(): void {
    this.webContents.reload();
  }

  capturePage(area?: Rectangle): Promise<NativeImage> {
    return this.webContents.capturePage(area);
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  /** A listener of `close` can refuse, and so can the page, unless the user closed the window. */
  close(): void {
    // The work waits for a later turn of the event loop, so `close()` returns before any listener
    // of `close` runs.
    setImmediate(() => void this.#close());
  }

  async #close(): Promise<void> {
    if (this.#isDestroyed) return;
    const event = createEvent({});
    this.emit('close', event);
    // Listeners are asked first: if one prevents the event, the page is not asked at all. After a
    // refusal the window stays as it was, and `close()` can be called again.
    if (event.defaultPrevented || !(await this.webContents.mayUnload())) {
      appEvents.emit('close-refused');
      return;
    }
    // Set before the page leaves, because `#onClosed` reads it and would otherwise emit `close` a
    // second time.
    this.#isEndedByCore = true;
    this.webContents.leave();
  }

  destroy(): void {
    // Skips both the listeners of `close` and the page's consent; with the flag set, `#onClosed`
    // emits just `closed`.
    this.#isEndedByCore = true;
    this.webContents.destroy();
  }

  show(): void {
    this.#setVisible(true);
    this.focus();
  }

  showInactive(): void {
    this.#setVisible(true);
  }

  hide(): void {
    this.#setVisible(false);
    if (this.isFocused()) moveFocus(null);
  }

  isVisible(): boolean {
    return this.#isVisible && !this.#isDestroyed;
  }

  focus(): void {
    this.#surface.focus();
    // With a display the page reports when the window really got it.
    if (hasNoDisplay) moveFocus(this);
  }

  moveTop(): void {
    this.#surface.focus();
  }

  blur(): void {
    if (hasNoDisplay && this.isFocused()) moveFocus(null);
  }

  isFocused(): boolean {
    return focusedWindow() === this;
  }

  minimize(): void {
    this.#changeState('minimized');
  }

  isMinimized(): boolean {
    return this.#state === 'minimized';
  }

  maximize(): void {
    this.#changeState('maximized');
  }

  unmaximize(): void {
    // The check keeps a full-screen or minimised window from being put back to normal by this
    // call.
    if (this.isMaximized()) this.#changeState('normal');
  }

  isMaximized(): boolean {
    return this.#state === 'maximized';
  }

  restore(): void {
    this.#changeState('normal');
  }

  setFullScreen(isFullScreen: boolean): void {
    // Without this comparison, `setFullScreen(false)` on a maximised window would shrink it to
    // normal.
    if (isFullScreen !== this.isFullScreen()) {
      this.#changeState(isFullScreen ? 'fullscreen' : 'normal');
    }
  }

  isFullScreen(): boolean {
    return this.#state === 'fullscreen';
  }

  isNormal(): boolean {
    return this.#state === 'normal';
  }

  getBounds(): Rectangle {
    return { ...this.#bounds };
  }

  getNormalBounds(): Rectangle {
    return { ...this.#normalBounds };
  }

  getContentBounds(): Rectangle {
    return this.getBounds();
  }

  setBounds(bounds: Partial<Rectangle>): void {
    // Missing fields keep their values: `{ width: 900 }` applied to 800 × 600 at (10, 20) gives
    // 900 × 600 at (10, 20).
    this.#bounds = { ...this.#bounds, ...bounds };
    // Bounds set in another state leave the normal ones alone, so the place to return to is not
    // lost.
    if (this.isNormal()) this.#normalBounds = this.#bounds;
    this.#placeOnScreen(false);
  }

  getSize(): number[] {
    return [this.#bounds.width, this.#bounds.height];
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  getContentSize(): number[] {
    return this.getSize();
  }

  setContentSize(width: number, height: number): void {
    this.#bounds = { ...this.#bounds, width, height };
    this.#placeOnScreen(true);
  }

  getPosition(): number[] {
    return [this.#bounds.x, this.#bounds.y];
  }

  center(): void {
    this.setBounds(centredIn(screen.getPrimaryDisplay().workArea, this.#bounds));
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  getTitle(): string {
    return this.#title;
  }

  /** A page in a window of its own shows its own title there. */
  setTitle(title: string): void {
    this.#title = title;
    // Applies to an embedded page alone, as its title would not reach the window's frame by
    // itself.
    if (this.#surface !== this.webContents) void this.#surface.callInPage(showTitle, title);
  }

  getParentWindow(): BrowserWindow | null {
    return this.#parent;
  }

  getChildWindows(): BrowserWindow[] {
    return BrowserWindow.getAllWindows().filter((window) => window.getParentWindow() === this);
  }

  isAlwaysOnTop(): boolean {
    return this.#appearance.alwaysOnTop;
  }

  setAlwaysOnTop(alwaysOnTop: boolean): void {
    this.#appearance.alwaysOnTop = alwaysOnTop;
  }

  isResizable(): boolean {
    return this.#appearance.resizable;
  }

  setResizable(resizable: boolean): void {
    this.#appearance.resizable = resizable;
  }

  getMinimumSize(): number[] {
    return this.#appearance.minimumSize;
  }

  setMinimumSize(width: number, height: number): void {
    this.#appearance.minimumSize = [width, height];
  }

  isMenuBarVisible(): boolean {
    return this.#appearance.menuBarVisible;
  }

  setMenuBarVisibility(isVisible: boolean): void {
    this.#appearance.menuBarVisible = isVisible;
  }

  getBackgroundColor(): string {
    return this.#appearance.backgroundColor;
  }

  setBackgroundColor(color: string): void {
    this.#appearance.backgroundColor = color;
    this.#surface.setGround(color);
  }

  setTitleBarOverlay(_options: object): void {}

  setSkipTaskbar(_isSkipped: boolean): void {}

  /**
   * Uses `#applyState` and not `#changeState`: the minimising that stands for hiding is not
   * recorded here as the window's state, and listeners get `hide` or `show` from this call.
   */
  #setVisible(isVisible: boolean): void {
    if (isVisible === this.#isVisible) return;
    this.#isVisible = isVisible;
    // A window on screen can only be minimised; without a display there is nothing to hide.
    if (!hasNoDisplay) this.#applyState(isVisible ? 'normal' : 'minimized');
    this.emit(isVisible ? 'show' : 'hide');
  }

  #changeState(state: WindowState): void {
    // The browser's part is merely queued here, while the state is noted at once. So
    // `isMaximized()` is true directly after `maximize()`.
    this.#applyState(state);
    this.#noteState(state);
  }

  #noteState(state: WindowState): void {
    // Stands before the comparison below, so that a normal window which was moved or resized also
    // updates its normal bounds when `#readState` reports `normal` again.
    if (state === 'normal') this.#normalBounds = this.#bounds;
    // `#readState` calls this after each measurement; without this return a maximised window would
    // emit `unmaximize` and `maximize` every time.
    if (state === this.#state) return;
    const [, left] = stateEvents[this.#state];
    const [entered] = stateEvents[state];
    // Changed before the events, so that listeners read the new state. From maximised to full
    // screen they get `unmaximize` first, then `enter-full-screen`.
    this.#state = state;
    if (left) this.emit(left);
    if (entered) this.emit(entered);
  }

  #applyState(windowState: WindowState): void {
    this.#change(async ({ chromium: { browser } }, windowId) => {
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    });
  }

  /** Without a display a window has no frame: its page has the window's size. */
  #placeOnScreen(isContentSize: boolean): void {
    // Read now and not inside the queued work, so each placement carries the values of its own
    // call even if the bounds change while it waits.
    const { x, y, width, height } = this.#bounds;
    this.#change(async ({ chromium: { browser } }, windowId) => {
      const bounds = { left: x, top: y, width, height };
      await browser.send('Browser.setWindowBounds', { windowId, bounds });
      // The first command sizes the window with its frame. This second one makes width and height
      // apply to the page itself, and must follow it to have the last word.
      if (isContentSize || hasNoDisplay) {
        await browser.send('Browser.setContentsSize', { windowId, width, height });
      }
    });
  }

  #change(work: (page: Page, windowId: number) => Promise<void>): void {
    // Each change waits for the one before, so `setBounds()` followed by `maximize()` reaches the
    // browser in that order. The final catch keeps one failed change from blocking those after it.
    this.#changes = this.#changes
      .then(async () => {
        const page = await this.#surface.page;
        const { targetId, chromium } = page;
        // The protocol addresses windows by a number of its own, which is unrelated to `id`; it is
        // asked for anew with each change.
        const { windowId } = await chromium.browser.send('Browser.getWindowForTarget', {
          targetId,
        });
        await work(page, windowId);
      })
      .catch(() => {
        // The window was closed meanwhile.
      });
  }

  /** Only the process of the UI's partition has windows with a display; others lend it their pages. */
  #openSurface(partition: string | undefined): WebContents {
    if (hasNoDisplay || partition === WINDOW_PARTITION) return this.webContents;
    // This second page owns the real window. Its notices go to `onNotice` unfiltered, since its
    // size and focus are the window's, and its requests for new windows are ignored.
    const surface = new WebContents(
      { partition: WINDOW_PARTITION },
      { onNotice: (notice) => this.onNotice(notice), openWindow: () => {} },
    );
    const embedded = new EmbeddedPage(this.webContents, surface);
    // Stretches the embedded page over the whole window. It runs when the surface's document is
    // ready and again with each `resize` event.
    const fill = () => {
      const [width = 0, height = 0] = this.getContentSize();
      embedded.place({ x: 0, y: 0, width, height });
    };
    this.on('resize', fill);
    surface.on('dom-ready', fill);
    // The title can be written once the blank document is there; a title set while it was loading
    // is picked up too, as the field is read afterwards.
    surface.loadURL('data:text/html,').then(
      () => this.setTitle(this.#title),
      () => {},
    );
    // The two pages end together, whichever goes first: the surface's end destroys the window's
    // contents, and the contents' end destroys the surface.
    surface.once('destroyed', () => this.destroy());
    this.webContents.once('destroyed', () => surface.destroy());
    return surface;
  }

  /** A page shown as a picture knows nothing of the window's size and focus. */
  #isOnScreen({ name }: PageNotice): boolean {
    // From an embedded page just keyboard notices pass. Its `resize`, for instance, would
    // otherwise overwrite the bounds that the surface has measured.
    return this.#surface === this.webContents || ['shortcut', 'menu-key'].includes(name);
  }

  #followContents(): void {
    this.webContents.once('first-paint', () => this.emit('ready-to-show'));
    this.webContents.on('page-title-updated', (event, title, isExplicit) => {
      // The same event object is passed on, so a listener on the window can prevent it and thereby
      // keep the old title.
      this.emit('page-title-updated', event, title, isExplicit);
      if (!event.defaultPrevented) this.setTitle(title);
    });
    this.webContents.on('destroyed', () => this.#onClosed());
  }

  /** Beside Electron's API: something happened in the window's page. */
  onNotice({ name, detail }: PageNotice): unknown {
    // With a display, focus follows the page's reports, except while a transparent window waits to
    // be shown: its early focus must not count. Without a display, `focus()` and `blur()` have
    // moved it already.
    if (!hasNoDisplay && !isOverlayOpening()) {
      if (name === 'focus') moveFocus(this);
      if (name === 'blur' && this.isFocused()) moveFocus(null);
    }
    if (name === 'command') this.emit('app-command', createEvent({}), detail);
    // A focus notice carries measurements as well, so bounds are also brought up to date when the
    // window gets the focus.
    if (name === 'resize' || name === 'focus') this.#onMeasured(detail);
    if (name === 'menu-key') Menu.getApplicationMenu()?.popup({ window: this, x: 0, y: 0 });
    // The result goes back to whoever delivered the notice: false for everything but a shortcut,
    // otherwise what `runShortcut` returned.
    return name === 'shortcut' && runShortcut(detail, this);
  }

  #onMeasured({ x, y, width, height, contentWidth, contentHeight }: any): void {
    const before = this.#bounds;
    const zoom = this.#surface.getZoomFactor();
    // Without a display the position is kept and the size comes from the page, whose own pixels
    // shrink in number as it is zoomed in: a content width of 640 at zoom 1.25 gives 800.
    this.#bounds = hasNoDisplay
      ? {
          ...before,
          width: Math.round(contentWidth * zoom),
          height: Math.round(contentHeight * zoom),
        }
      : { x, y, width, height };
    // Queued, so events of a changed state follow after `move` and `resize` below.
    this.#readState();
    if (before.x !== this.#bounds.x || before.y !== this.#bounds.y) this.emit('move');
    const { width: newWidth, height: newHeight } = this.#bounds;
    if (before.width !== newWidth || before.height !== newHeight) this.emit('resize');
  }

  /** The user may have changed it by the window's own buttons. */
  #readState(): void {
    this.#change(async ({ chromium: { browser } }, windowId) => {
      const { bounds } = await browser.send('Browser.getWindowBounds', { windowId });
      this.#noteState(bounds.windowState ?? 'normal');
    });
  }

  #openWindow(
    url: string,
    answer: WindowOpenHandlerResponse,
    options: BrowserWindowConstructorOptions,
  ): void {
    const overrides =
      'overrideBrowserWindowOptions' in answer && answer.overrideBrowserWindowOptions;
    // The new window inherits the opener's web preferences without its preload script. Overrides
    // are spread over them as a whole: if they bring `webPreferences`, nothing of the inherited
    // ones remains.
    const { preload: _preload, ...webPreferences } = options.webPreferences ?? {};
    const window = new BrowserWindow({ webPreferences, ...overrides });
    // Told before loading starts, so a listener can attach its own handlers to the new window in
    // time.
    this.webContents.emit('did-create-window', window, { url });
    window.loadURL(url).catch(() => {});
  }

  #onClosed(): void {
    if (!this.#isEndedByCore) this.emit('close', createEvent({}));
    this.#isDestroyed = true;
    // Must precede the change of `id` below: `fromId` reads the id of each open window and would
    // throw on this one.
    openWindows.delete(this);
    focusedWindows.delete(this);
    if (this.isFocused()) moveFocus(null);
    Object.defineProperty(this, 'id', {
      // Electron does the same: whoever still needs the id has noted it before.
      get: () => {
        throw new TypeError('Object has been destroyed');
      },
    });
    this.emit('closed');
    // Collected after the listeners of `closed` have run. Each child closes its own children in
    // the same way.
    const children = this.getChildWindows();
    for (const child of children) child.destroy();
    // The last child has told it already.
    if (openWindows.size === 0 && children.length === 0) appEvents.emit('window-all-closed');
  }
}
