/*
 * Drives one Chromium page over its debugging protocol and presents it as Electron's
 * `webContents`. The constructor starts opening the page at once, and commands wait for that
 * promise, so callers need not wait themselves. Protocol events flow back through `#followTarget`
 * and `#followNavigation`, which update the shared state and emit Electron's events; notices from
 * the preload's world come in through `#onNotice` and mostly go on to the host. The request side
 * reports through `allowsDocument` and `noteResponse`, which rely on flags that the navigation
 * events set before. Whatever ends the page leads to `#onDestroyed`, which acts once.
 */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type {
  HandlerDetails,
  LoadURLOptions,
  Rectangle,
  WebPreferences,
  WindowOpenHandlerResponse,
} from 'electron';
import type { Page, ProtocolSession } from '../chromium/chromium-process.ts';
import { WINDOW_PARTITION } from '../chromium/browsers.ts';
import { BrowserZoom } from './browser-zoom.ts';
import { passViewInput } from './embedded-views.ts';
import { answerPathRequest, describeException, evaluate } from '../chromium/evaluation.ts';
import { appEvents, createEvent } from '../events.ts';
import { NativeImage } from '../system/images.ts';
import { copyImage } from '../in-page/copy-image.ts';
import { PageMessages, type PageNotice } from './messages.ts';
import { NavigationHistory } from './navigation-history.ts';
import { callText, pageScript, preloadScript } from '../chromium/page-scripts.ts';
import { type Session, session as sessions } from '../network/partitions.ts';
import { type DocumentOwner, ownFrame } from '../network/requests.ts';
import { schemeAddresses } from '../network/schemes.ts';
import { WebFrameMain } from './web-frame.ts';

/** The preload's own world: it shares the page's document but none of its variables. */
const PRELOAD_WORLD = 'desktop-preload';
/**
 * The function of this name exists only in the preload's world. Its calls arrive as
 * `Runtime.bindingCalled`, where name and context are both checked.
 */
const BINDING = 'sendToCore';
/** A page that does not answer within this time cannot keep its window open. */
const UNRESPONSIVE_MS = 5_000;

/**
 * Runs inside the page, so it can use nothing from this module. `dispatchEvent` gives false when a
 * listener cancelled the event, so true means that the page may go.
 */
function askToUnload(): boolean {
  return dispatchEvent(new Event('beforeunload', { cancelable: true }));
}

/**
 * Each name is also a field of `WebContents`, so a command can be run by its name.
 */
export type EditCommand =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll';

/** What the window around a page does with what happens in it. */
export interface ContentsHost {
  /** The answer reaches the page when it waits for one. */
  onNotice(notice: PageNotice): unknown;
  /**
   * Called after the window open handler has answered `allow`; a denied request never gets here.
   */
  openWindow(url: string, answer: WindowOpenHandlerResponse): void;
}

/**
 * Names missing here, such as `ERR_FAILED`, are reported as -2 by both `describeFailure` and
 * `#failLoad`.
 */
const errorCodes: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_CERT_AUTHORITY_INVALID: -202,
};

function describeFailure(name: string, url: string): Error {
  const errno = errorCodes[name] ?? -2;
  const error = new Error(`${name} (${errno}) loading '${url}'`);
  return Object.assign(error, { code: name, errno, url });
}

/**
 * Contents enter at the end of their constructor and leave in `#onDestroyed`, so lookups find none
 * that are destroyed.
 */
const allContents = new Set<WebContents>();
/** Far from the windows' numbers, so that a mix-up of the two shows. */
let lastId = 1_000;

export class WebContents extends EventEmitter implements DocumentOwner {
  readonly id = ++lastId;
  readonly session: Session;
  readonly mainFrame = new WebFrameMain(this);
  readonly navigationHistory: NavigationHistory;
  readonly #browserZoom: BrowserZoom;
  readonly #host: ContentsHost;
  readonly #preferences: WebPreferences;
  readonly #messages: PageMessages;
  readonly #page: Promise<Page>;
  /**
   * Keyed by frame id. Calling an entry gives up the ownership that `ownFrame` registered for that
   * frame.
   */
  readonly #forgetFrames = new Map<string, () => void>();
  #openHandler: (details: HandlerDetails) => WindowOpenHandlerResponse = () => ({
    action: 'allow',
  });
  /**
   * The context of the preload's world in the main frame's current document. It changes with the
   * document and is undefined while there is none.
   */
  #preloadContext: number | undefined;
  /** The page itself asked for the document that is requested next. */
  #isPageNavigating = false;
  /** It has been decided that the page goes; the browser need not ask again. */
  #isUnloadSettled = false;
  #isLoading = false;
  /**
   * Numbers the loads, so that a late announcement can tell whether its load is still the latest.
   */
  #loadCount = 0;
  #hasLoaded = false;
  #hasFailed = false;
  #failedUrl = '';
  /** What the server answered to the latest request for the page. */
  #status: [code: number, text: string] = [200, 'OK'];
  #isDestroyed = false;
  #isCrashed = false;
  #title = '';
  #zoomFactor = 1;

  /**
   * The session and preferences must be set before `#open` runs, because it uses the session right
   * away, before its first wait.
   */
  constructor(preferences: WebPreferences, host: ContentsHost) {
    super();
    this.#preferences = preferences;
    this.#host = host;
    this.session = sessions.fromPartition(preferences.partition ?? '');
    this.#messages = new PageMessages(
      { sender: this, senderFrame: this.mainFrame },
      (...call) => void this.callPreloadWorld('desktopReceiver', ...call).catch(() => {}),
      (notice) => this.#onNotice(notice),
    );
    this.#page = this.#open();
    this.#browserZoom = new BrowserZoom(this.#page);
    this.navigationHistory = new NavigationHistory(this.#page);
    // A page that cannot be opened ends like a destroyed one, so those who wait for `destroyed`
    // are released. When the contents were destroyed in the meantime, the failure is expected and
    // stays unlogged.
    this.#page.catch((error: unknown) => {
      if (!this.#isDestroyed) console.error('A window could not be opened:', error);
      this.#onDestroyed();
    });
    allContents.add(this);
    appEvents.emit('web-contents-created', createEvent({}), this);
  }

  /** Resolves once the page exists; for the window that shows it. */
  get page(): Promise<Page> {
    return this.#page;
  }

  /**
   * Tells the application's own window pages from those of other partitions, which wait for their
   * history before events and do not report the browser's zoom.
   */
  get #isOwnPage(): boolean {
    return this.session.partition === WINDOW_PARTITION;
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.#isDestroyed) this.#messages.send(channel, args);
  }

  async loadURL(url: string, options: LoadURLOptions = {}): Promise<void> {
    const { session } = await this.#page;
    const referrer = typeof options.httpReferrer === 'string' ? options.httpReferrer : undefined;
    // The wait begins before the command is sent, because the load may stop before the answer to
    // `Page.navigate` is handled.
    const finished = this.#waitForLoad();
    // A load begun here is not the page's doing, so `allowsDocument` must not raise
    // `will-navigate` for it.
    this.#isPageNavigating = false;
    const { errorText, loaderId } = await session.send('Page.navigate', {
      url,
      ...(referrer && { referrer }),
    });
    // A step within the document is over when the command is answered.
    if (!loaderId || errorText) finished.stop();
    await finished.promise;
    // The empty page that the window was opened with is nothing to go back to.
    if (!this.#hasLoaded) this.navigationHistory.clear();
    this.#hasLoaded = true;
    // `net::ERR_NAME_NOT_RESOLVED` becomes `ERR_NAME_NOT_RESOLVED`, which is reported with -105.
    // Destruction also ends the wait above, so a load cut short that way has to be turned into a
    // failure here.
    const failure = errorText?.replace('net::', '') ?? (this.#isDestroyed ? 'ERR_FAILED' : null);
    if (!failure) return;
    // A failure is told twice: as `did-fail-load` to listeners and as a rejection to the caller.
    // Destroyed contents emit nothing more about it.
    if (!this.#isDestroyed) this.#failLoad(failure, url);
    throw describeFailure(failure, url);
  }

  loadFile(path: string, options: { hash?: string; search?: string } = {}): Promise<void> {
    const url = pathToFileURL(path);
    // The URL setters add the `#` or `?` if it is missing, and an empty string leaves that part
    // out.
    url.hash = options.hash ?? '';
    url.search = options.search ?? '';
    return this.loadURL(url.href);
  }

  reload(): void {
    void this.#reload(false);
  }

  reloadIgnoringCache(): void {
    void this.#reload(true);
  }

  async #reload(ignoreCache: boolean): Promise<void> {
    if (!(await this.mayUnload())) return;
    this.#isPageNavigating = false;
    // The page has just agreed, so the browser's own `beforeunload` dialog is accepted in
    // `#followNavigation`. The flag falls again when the next document arrives.
    this.#isUnloadSettled = true;
    this.#tell('Page.reload', { ignoreCache });
  }

  /**
   * Beside Electron's API: asks the page whether it may go, and the core when the page says no. The
   * browser's own question answers what the user does to the browser's window itself.
   */
  async mayUnload(): Promise<boolean> {
    // A crashed page cannot answer, and one that is still loading is not asked.
    if (this.#isCrashed || this.#isLoading) return true;
    const asked = this.callInPage(askToUnload).catch(() => true);
    // Silence counts as consent: a failed call or a page that hangs for 5 seconds gives true. The
    // timer does not keep the process alive.
    if (await Promise.race([asked, sleep(UNRESPONSIVE_MS, true, { ref: false })])) return true;
    const event = createEvent({});
    this.emit('will-prevent-unload', event);
    // Here the page has said no. As in Electron, a listener that prevents this event overrules the
    // page, so the result is then true.
    return event.defaultPrevented;
  }

  stop(): void {
    this.#tell('Page.stopLoading', {});
  }

  getURL(): string {
    return this.mainFrame.url;
  }

  getTitle(): string {
    return this.#title;
  }

  isLoading(): boolean {
    return this.#isLoading;
  }

  isLoadingMainFrame(): boolean {
    return this.#isLoading;
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  isCrashed(): boolean {
    return this.#isCrashed;
  }

  setWindowOpenHandler(handler: (details: HandlerDetails) => WindowOpenHandlerResponse): void {
    this.#openHandler = handler;
  }

  /** The value comes back as JSON would carry it. */
  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const { session } = await this.#page;
    // Code sent during a load runs in the document that arrives, not in the one being replaced.
    // The wait also ends on destruction.
    if (this.#isLoading) await this.#waitForLoad().promise;
    return evaluate(session, { expression: code, userGesture });
  }

  async executeJavaScriptInIsolatedWorld(
    _worldId: number,
    scripts: readonly { code: string }[],
  ): Promise<unknown> {
    // The target's id doubles as the id of its main frame, here and in the event handlers below.
    const { session, targetId } = await this.#page;
    const { executionContextId } = await session.send('Page.createIsolatedWorld', {
      frameId: targetId,
      worldName: 'desktop-isolated',
    });
    // The line break ends a trailing `//` comment of one script, and the semicolon keeps the next
    // from being read as its continuation.
    const expression = scripts.map(({ code }) => code).join('\n;');
    return evaluate(session, { expression, contextId: executionContextId });
  }

  async capturePage(area?: Rectangle): Promise<NativeImage> {
    const { session } = await this.#page;
    const { data } = await session.send('Page.captureScreenshot', {
      format: 'png',
      ...(area && { clip: { ...area, scale: 1 } }),
    });
    return new NativeImage(Buffer.from(data, 'base64'));
  }

  focus(): void {
    this.#tell('Page.bringToFront', {});
  }

  /** Chromium's tools are reached through the remote debugging port. */
  openDevTools(): void {
    console.log('The developer tools need a remote debugging port: open it in another browser.');
  }

  setZoomFactor(factor: number): void {
    // Stored before the event, so that a listener reading `getZoomFactor` finds the new value.
    this.#zoomFactor = factor;
    // An embedded page is drawn at its zoom.
    if (this.emit('zoom-set')) return;
    // `emit` returned false, so nobody listens for `zoom-set` and the page is zoomed by its own
    // style. `Number` makes sure that only a number gets into the expression.
    this.#tell('Runtime.evaluate', {
      expression: `document.documentElement.style.zoom = ${Number(factor)}`,
    });
  }

  /** Beside Electron's API: presses Ctrl and a key, which the page may answer first. */
  pressBrowserKey(key: string, keyCode: number): void {
    const codes = { windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode };
    this.#tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', modifiers: 2, key, ...codes });
  }

  getZoomFactor(): number {
    // The two zooms multiply: 1.5 set here and 2 in the browser give 3.
    return this.#zoomFactor * this.#browserZoom.factor;
  }

  copyImageAt(x: number, y: number): void {
    this.callInPage(copyImage, x, y).catch((error: unknown) => {
      console.error('The image could not be copied:', error);
    });
  }

  /**
   * Arrow functions keep their `this`, so these can be handed on as plain callbacks, for instance
   * to a menu.
   */
  readonly undo = () => this.#edit('Undo');
  readonly redo = () => this.#edit('Redo');
  readonly cut = () => this.#edit('Cut');
  readonly copy = () => this.#edit('Copy');
  readonly paste = () => this.#edit('Paste');
  readonly pasteAndMatchStyle = () => this.#edit('PasteAndMatchStyle');
  readonly delete = () => this.#edit('Delete');
  readonly selectAll = () => this.#edit('SelectAll');

  /** Beside Electron's API: runs one of its functions in the preload's world. */
  async callInPage<Args extends unknown[], Result>(
    func: (...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>> {
    // Function and arguments travel as text: `func` can use no variables from outside, and the
    // arguments must survive JSON. While no preload context is known, the call runs in the page's
    // default context instead.
    const { session } = await this.#page;
    return evaluate(session, {
      expression: callText(
        func,
        args.map((arg) => JSON.stringify(arg)),
      ),
      ...(this.#preloadContext !== undefined && { contextId: this.#preloadContext }),
    });
  }

  /** Beside Electron's API: calls what its script keeps in the preload's world, if any. */
  async callPreloadWorld(
    object: 'desktopReceiver' | 'desktopViews',
    method: string,
    ...args: unknown[]
  ): Promise<void> {
    const { session } = await this.#page;
    // Without a preload's world there is nobody to receive the call, and it ends quietly, unlike
    // `callInPage`.
    if (this.#preloadContext === undefined) return;
    // Only the object's name becomes part of the code, and its type limits it to two words. Method
    // and arguments are passed as values, so their content is never parsed as code.
    await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `(method, ...args) => ${object}[method](...args)`,
      executionContextId: this.#preloadContext,
      arguments: [method, ...args].map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
    });
  }

  /** Beside Electron's API: what shows where the page draws nothing, as `#RRGGBB` or `#AARRGGBB`. */
  setGround(color: string): void {
    // Reading the pairs from the end makes the optional alpha come last. `#80FF0000` gives 0, 0,
    // 255, 128, hence red at about half opacity; `#FF0000` has no fourth part, so alpha stays 255.
    // A text without pairs gives opaque black.
    const [b = 0, g = 0, r = 0, alpha = 255] =
      color
        .slice(1)
        .match(/../g)
        ?.map((part) => Number.parseInt(part, 16))
        .toReversed() ?? [];
    const ground = { r, g, b, a: alpha / 255 };
    this.#tell('Emulation.setDefaultBackgroundColorOverride', { color: ground });
  }

  async insertText(text: string): Promise<void> {
    const { session } = await this.#page;
    await session.send('Input.insertText', { text });
  }

  close(): void {
    this.destroy();
  }

  destroy(): void {
    // Closing is only requested here, while `destroyed` is emitted at once. The browser's later
    // report finds the contents destroyed and changes nothing.
    this.#endTarget();
    this.#onDestroyed();
  }

  /** Beside Electron's API: lets the page run its last scripts, whose messages still arrive. */
  leave(): void {
    this.#endTarget();
    // Normally the browser's report that the target is gone calls `#onDestroyed` first; this timer
    // covers a page that does not close. Until one of them fires, the messages stay open.
    setTimeout(() => this.#onDestroyed(), UNRESPONSIVE_MS).unref();
  }

  #endTarget(): void {
    // Goes through the browser's connection rather than the page's own. Since it waits for
    // `#page`, contents destroyed while still opening have their target closed as soon as it
    // exists.
    this.#page
      .then(({ chromium, targetId }) => chromium.browser.tell('Target.closeTarget', { targetId }))
      .catch(() => {});
  }

  #edit(command: string): void {
    // The event names no key: Chromium's editor carries out the command itself, on whatever has
    // the focus in the page.
    this.#tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /**
   * For commands whose answer nobody needs. Those given before the page is open are sent in the
   * same order once it is, and a failure to open is swallowed here because the constructor reports
   * it.
   */
  readonly #tell: ProtocolSession['tell'] = (...command) => {
    this.#page.then(({ session }) => session.tell(...command)).catch(() => {});
  };

  async #open(): Promise<Page> {
    const page = await this.session.openPage();
    const { session, targetId } = page;
    const { preload, javascript } = this.#preferences;
    this.session.openPages.add(page);
    this.once('destroyed', () => this.session.openPages.delete(page));
    this.#forgetFrames.set(targetId, ownFrame(targetId, { owner: this, isMainFrame: true }));
    // Listeners come before the commands below, because enabling a domain can report what already
    // exists, such as running contexts, straight away.
    this.#followTarget(page);
    this.#followNavigation(page);
    // `#page` resolves only after these are answered, so the scripts and the binding are in place
    // before `loadURL` can navigate.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: PRELOAD_WORLD }),
      // Only the paths of picked files need this.
      preload && session.send('Debugger.enable'),
      ...this.#addScripts(session),
      javascript === false && session.send('Emulation.setScriptExecutionDisabled', { value: true }),
    ]);
    return page;
  }

  /** The page's half comes first: the preload's half calls it. */
  #addScripts(session: ProtocolSession): Promise<unknown>[] {
    const { preload, additionalArguments = [] } = this.#preferences;
    // A fresh random name for these contents, given to both halves so that they can find each
    // other in the document.
    const linkName = randomUUID();
    const schemes = schemeAddresses(this.session.partition);
    const options = {
      linkName,
      binding: BINDING,
      address: preload || this.#isOwnPage ? this.#messages.address : '',
      platform: process.platform,
      arch: process.arch,
      argv: [process.execPath, ...additionalArguments],
    };
    // The page's half is needed only with a preload, while the other script is added to pages
    // without one too, since notices come from there.
    const scripts = [
      ...(preload ? [{ source: pageScript({ linkName, schemes }) }] : []),
      { source: preloadScript(options, preload), worldName: PRELOAD_WORLD },
    ];
    return scripts.map((script) => session.send('Page.addScriptToEvaluateOnNewDocument', script));
  }

  #followTarget({ session, targetId, chromium }: Page): void {
    const stopFollowing = chromium.browser.on('Target.targetDestroyed', (event) => {
      if (event.targetId === targetId) this.#onDestroyed();
    });
    // The browser's connection outlives this page, so its listener has to be taken off when the
    // contents end.
    this.once('destroyed', stopFollowing);
    void chromium.ended.then(() => this.#onDestroyed());
    session.on('Inspector.targetCrashed', () => {
      // A crash does not destroy the contents: the flag falls when the main frame gets its next
      // document, so a new load can revive them.
      this.#isCrashed = true;
      this.emit('render-process-gone', createEvent({}), { reason: 'crashed', exitCode: 1 });
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      // Frames inside the page get a context of the same name; without this check the last one
      // created would take the messages.
      const isMainFrame = context.auxData?.['frameId'] === targetId;
      if (isMainFrame && context.name === PRELOAD_WORLD) this.#preloadContext = context.id;
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      // The context of the new document may be announced before the old one is reported gone.
      // Comparing the ids keeps the new one from being wiped.
      if (executionContextId === this.#preloadContext) this.#preloadContext = undefined;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // Calls from inner frames or from a document already left fail this test and are dropped.
      const isOurs = name === BINDING && executionContextId === this.#preloadContext;
      if (isOurs) this.#messages.receive(payload);
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      // Errors of the page's own scripts pass through here too and are ignored.
      if (exceptionDetails.executionContextId !== this.#preloadContext) return;
      console.error('The preload failed:', describeException(exceptionDetails));
    });
    session.on('Debugger.paused', (event) => void answerPathRequest(session, event));
  }

  #followNavigation({ session, targetId }: Page): void {
    session.on('Page.frameAttached', ({ frameId }) => {
      // Requests of inner frames are thus traced to these contents, but marked as not the main
      // frame's.
      this.#forgetFrames.set(frameId, ownFrame(frameId, { owner: this, isMainFrame: false }));
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // A frame that moves to another process keeps its id.
      if (reason === 'remove') this.#forgetFrames.get(frameId)?.();
    });
    session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      // A navigation aimed elsewhere becomes a question for the window open handler. One in the
      // main frame only sets the flag, which `allowsDocument` reads when the document is
      // requested.
      if (disposition !== 'currentTab') this.#askForWindow(url, '', '', disposition);
      else if (frameId === targetId) this.#isPageNavigating = true;
    });
    session.on('Page.windowOpen', ({ url, windowName, windowFeatures }) => {
      this.#askForWindow(url, windowName, windowFeatures.join(','), 'newWindow');
    });
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      const isMainFrame = frameId === targetId;
      // Matches both `sameDocument` and `historySameDocument`, but not `differentDocument`.
      const isSameDocument = navigationType.toLowerCase().includes('samedocument');
      const event = createEvent({ url, isMainFrame, isSameDocument, frame: this.mainFrame });
      this.emit('did-start-navigation', event, url, isSameDocument, isMainFrame);
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      // Only a `beforeunload` dialog that `#reload` has settled beforehand is accepted; other
      // dialogs are left alone.
      const isSettled = type === 'beforeunload' && this.#isUnloadSettled;
      if (isSettled) session.tell('Page.handleJavaScriptDialog', { accept: true });
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId !== targetId) return;
      this.#isLoading = true;
      this.#loadCount += 1;
      this.#hasFailed = false;
      this.emit('did-start-loading');
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return;
      this.#isUnloadSettled = false;
      this.navigationHistory.refresh();
      // An error page took the place of the document. `mainFrame.url` keeps its old value, and no
      // `did-navigate` follows.
      if (frame.unreachableUrl) return this.#onErrorPage(frame.unreachableUrl);
      this.mainFrame.url = frame.url + (frame.urlFragment ?? '');
      this.#isCrashed = false;
      // Address and status are fixed now, because the announcement may wait for the history while
      // the next navigation changes them.
      const arrival = [this.getURL(), ...this.#status];
      this.#withHistory(() => this.emit('did-navigate', createEvent({}), ...arrival));
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const isMainFrame = frameId === targetId;
      if (isMainFrame) this.mainFrame.url = url;
      // A step within the document requests nothing, so `allowsDocument` will not clear the flag;
      // left standing, it would mark the next load as the page's own.
      this.#isPageNavigating = false;
      this.navigationHistory.refresh();
      this.#withHistory(() => this.emit('did-navigate-in-page', createEvent({}), url, isMainFrame));
    });
    session.on('Page.domContentEventFired', () => {
      if (this.#isLoading) this.emit('dom-ready', createEvent({}));
    });
    session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      // The empty page paints as well, and must not count as the first paint of real content.
      if (frameId === targetId && name === 'firstPaint' && this.getURL() !== 'about:blank') {
        this.emit('first-paint');
      }
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== targetId) return;
      // If load 3 stops and load 4 starts before the history is current, the numbers differ and
      // the end of load 3 is not announced, so `#isLoading` stays true for load 4.
      const load = this.#loadCount;
      this.#withHistory(() => load === this.#loadCount && this.#endLoad());
    });
  }

  /** Those who follow a page from the web ask at each event where its history can go. */
  #withHistory(announce: () => void): void {
    // Window pages announce at once, within the protocol event. For others the announcement may
    // come later, so destruction is checked again at that moment.
    if (this.#isOwnPage) announce();
    else this.navigationHistory.whenCurrent(() => this.#isDestroyed || announce());
  }

  #endLoad(): void {
    if (!this.#isLoading) return;
    // Cleared before the events, so that listeners already see a page at rest. `did-stop-loading`
    // also releases those in `#waitForLoad`; after a failure `did-finish-load` is left out.
    this.#isLoading = false;
    this.emit('did-stop-loading');
    if (!this.#hasFailed) this.emit('did-finish-load', createEvent({}));
  }

  /**
   * Decides over a requested document: false when a listener prevented the event. A redirect
   * raises only `will-redirect`, a navigation by the page `will-navigate`, and a load begun by the
   * core neither, so it is allowed.
   */
  allowsDocument(url: string, isMainFrame: boolean, isRedirect: boolean): boolean {
    const event = createEvent({ url, isMainFrame, isSameDocument: false, frame: this.mainFrame });
    if (isMainFrame && isRedirect) this.emit('will-redirect', event, url, false, true);
    else if (isMainFrame && this.#isPageNavigating)
      this.emit('will-navigate', event, url, false, true);
    this.#isPageNavigating = false;
    return !event.defaultPrevented;
  }

  noteResponse(statusCode: number, statusText: string): void {
    // Kept until the document arrives, when `did-navigate` passes it on.
    this.#status = [statusCode, statusText];
  }

  #failLoad(name: string, url: string): void {
    // A load that another one replaced says nothing about the page.
    if (name !== 'ERR_ABORTED') {
      this.#hasFailed = true;
      this.#failedUrl = url;
    }
    this.emit('did-fail-load', createEvent({}), errorCodes[name] ?? -2, name, url, true);
  }

  /** The browser has told before when a load fails that the core began. */
  #onErrorPage(url: string): void {
    // For a load begun by `loadURL`, `#failLoad` has noted the address and this call stays silent.
    // A link that fails finds no such note and is reported as `ERR_FAILED`. Clearing the note lets
    // a second failure at the same address be told again.
    const isKnown = this.#failedUrl === url;
    this.#failedUrl = '';
    if (!isKnown) this.#failLoad('ERR_FAILED', url);
  }

  #askForWindow(url: string, frameName: string, features: string, kind: string): void {
    const disposition = kind === 'newWindow' ? 'new-window' : 'foreground-tab';
    const referrer = { url: '', policy: 'default' as const };
    // The handler answers synchronously, and its default allows the window. Kinds other than
    // `newWindow` are presented to it as a foreground tab.
    const answer = this.#openHandler({ url, frameName, features, disposition, referrer });
    if (answer.action === 'allow') this.#host.openWindow(url, answer);
  }

  #onNotice(notice: PageNotice): unknown {
    const { name, detail } = notice;
    // The same title told again raises no event.
    if (name === 'title' && detail !== this.#title) {
      this.#title = detail;
      this.emit('page-title-updated', createEvent({}), detail, true);
    }
    if (name === 'context-menu') {
      const frame = { frame: this.mainFrame, pageURL: this.getURL(), frameURL: '' };
      const spelling = { misspelledWord: '', dictionarySuggestions: [] };
      this.emit('context-menu', createEvent({}), { ...detail, ...frame, ...spelling });
    }
    if (this.#isOwnPage && (name === 'resize' || name === 'focus')) {
      // Only the window's own page tells the browser's zoom, by the pixel ratio it sees when it is
      // resized or focused.
      this.#browserZoom.notePixelRatio(detail.pixelRatio);
    }
    if (name === 'view-input') passViewInput(detail);
    if (name === 'color-scheme') appEvents.emit('color-scheme', detail);
    if (name === 'outside-link') this.#followOutsideLink(detail);
    if (name === 'key') {
      const event = createEvent({});
      this.emit('before-input-event', event, detail);
      // The page waits for this answer: true means that a listener claimed the key. Key notices
      // end here and do not reach the host, while other notices are passed on and get the host's
      // answer.
      return event.defaultPrevented;
    }
    return this.#host.onNotice(notice);
  }

  #followOutsideLink({ url, newWindow }: { url: string; newWindow: boolean }): void {
    if (newWindow) return this.#askForWindow(url, '_blank', '', 'newTab');
    // In the same tab, only the event is raised; acting on the link is up to the listeners.
    const event = createEvent({ url, isMainFrame: true, isSameDocument: false });
    this.emit('will-navigate', event, url, false, true);
  }

  /** Settles when the page stops loading, or by `stop`. */
  #waitForLoad(): { promise: Promise<void>; stop: () => void } {
    const { promise, resolve } = Promise.withResolvers<void>();
    const stop = () => {
      // Either event takes off both listeners, so finished waits leave nothing behind. The promise
      // never rejects: callers that care must check for destruction or failure themselves.
      this.off('did-stop-loading', stop).off('destroyed', stop);
      resolve();
    };
    this.once('did-stop-loading', stop).once('destroyed', stop);
    return { promise, stop };
  }

  #onDestroyed(): void {
    // Target closed, browser ended, failed opening and `destroy` can all lead here, some of them
    // for the same page; the first one wins.
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    allContents.delete(this);
    this.#messages.close();
    // Gives up the frames before `destroyed` is emitted, so that listeners find the contents
    // already released.
    for (const forget of this.#forgetFrames.values()) forget();
    this.emit('destroyed', createEvent({}));
  }
}

export const webContents = {
  getAllWebContents: () => [...allContents],
  // Gives undefined for an id that was never given out or whose contents are destroyed.
  fromId: (id: number) => [...allContents].find((contents) => contents.id === id),
};
