/*
 * Plays Electron's `app` on top of a separately started Chromium process. The first `ready`
 * listener or `whenReady` call schedules the start, which brings up the loopback server and the
 * browser and then announces `ready`. Quitting goes through `before-quit`, the closing of the
 * windows and `will-quit`, and ends in `exit`, which skips these questions when called directly.
 * Windows report back through `appEvents`, and the private flags keep start, quit and exit from
 * running twice. Paths, name and switches must be set before the start reads them.
 */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { closeBrowsers, startWindowProcess } from './chromium/browsers.ts';
import { appEvents, createEvent } from './events.ts';
import { startLoopbackServer } from './chromium/loopback-server.ts';
import { focusedWindow, openWindows } from './windows/open-windows.ts';
import { readScreens } from './system/screens.ts';
import { InstanceLock, type LaterStart } from './system/single-instance.ts';
import { configurationFolder, isUserFolder, userFolder } from './system/user-folders.ts';

/** Raised by windows and partitions, passed on as they are. */
const forwardedEvents = [
  'browser-window-blur',
  'browser-window-created',
  'browser-window-focus',
  'certificate-error',
  'session-created',
  'web-contents-created',
];

/** The folder with the nearest `package.json` above the program's file. */
function findAppFolder(): string {
  const start = dirname(resolve(process.argv[1] ?? '.'));
  for (let folder = start; ; folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder;
    // Only the root is its own parent, so the climb ends there and falls back to the program's own
    // folder.
    if (folder === dirname(folder)) return start;
  }
}

/**
 * Must be set before `app` is created below, as the fields of `App` read the package from this
 * folder.
 */
const appFolder = findAppFolder();

function readPackage(): { name?: string; productName?: string; version?: string } {
  const path = join(appFolder, 'package.json');
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {};
}

/**
 * Understands only the form `--name=value`, and the first match counts. `--name=` gives an empty
 * string, `--name value` gives undefined.
 */
function argumentValue(name: string): string | undefined {
  const start = `--${name}=`;
  return process.argv.find((argument) => argument.startsWith(start))?.slice(start.length);
}

class CommandLine {
  readonly #switches = new Map<string, string>();

  appendSwitch(name: string, value = ''): void {
    this.#switches.set(name, value);
  }

  hasSwitch(name: string): boolean {
    return this.#switches.has(name) || process.argv.includes(`--${name}`) || !!argumentValue(name);
  }

  /** Chromium is started with these. */
  toArguments(): string[] {
    // Of the program's own arguments only these two reach Chromium, placed behind the appended
    // switches. One without a value is dropped.
    const given = ['remote-debugging-port', 'proxy-server'].flatMap((name) => {
      const value = argumentValue(name);
      return value ? [[name, value] as const] : [];
    });
    const switches = [...this.#switches, ...given];
    return switches.map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
  }
}

class App extends EventEmitter {
  readonly commandLine = new CommandLine();
  readonly isPackaged = false;
  readonly #package = readPackage();
  readonly #paths = new Map<string, string>();
  readonly #ready = Promise.withResolvers<void>();
  #name = this.#package.productName ?? this.#package.name ?? 'Electron';
  #lock: InstanceLock | undefined;
  #isStarting = false;
  #isReady = false;
  /**
   * Taken back when a window or a `will-quit` listener refuses, whereas `#isExiting` is never
   * reset.
   */
  #isQuitting = false;
  #isExiting = false;
  #relaunch: (() => void) | undefined;
  readonly #beforeExit: Promise<unknown>[] = [];

  constructor() {
    super();
    for (const name of forwardedEvents) {
      appEvents.on(name, (...args) => this.emit(name, ...args));
    }
    appEvents.on('window-all-closed', () => this.#onAllClosed());
    appEvents.on('quit-requested', () => this.quit());
    // Without this, the next `quit()` would return at once and ask nobody.
    appEvents.on('close-refused', () => (this.#isQuitting = false));
    // Node emits `newListener` before it adds the listener, which is still in time because the
    // start waits for `setImmediate`.
    this.on('newListener', (name) => name === 'ready' && this.#startSoon());
  }

  setName(name: string): void {
    this.#name = name;
  }

  setAppUserModelId(): void {
    // Only the task bar of Windows asks for the id, and it shows none of these windows.
  }

  getAppPath(): string {
    return appFolder;
  }

  getVersion(): string {
    return this.#package.version ?? '0.0.0';
  }

  getPath(name: string): string {
    // A path that was set wins over everything, even `--user-data-dir`. Derived paths follow it:
    // with `userData` at `/x`, `logs` is `/x/logs`.
    const known = this.#paths.get(name);
    if (known) return known;
    if (isUserFolder(name)) return userFolder(name);
    switch (name) {
      case 'home':
        return homedir();
      case 'temp':
        return tmpdir();
      case 'appData':
        return configurationFolder();
      case 'userData':
        return argumentValue('user-data-dir') ?? join(this.getPath('appData'), this.#name);
      case 'sessionData':
        return this.getPath('userData');
      case 'logs':
        return join(this.getPath('userData'), 'logs');
      case 'crashDumps':
        return join(this.getPath('userData'), 'Crashpad');
      case 'exe':
      case 'module':
        return process.execPath;
      default:
        throw new Error(`Failed to get '${name}' path`);
    }
  }

  setPath(name: string, path: string): void {
    this.#paths.set(name, path);
  }

  /** The language of the session, as `LANG` and its relatives name it. */
  getLocale(): string {
    const { LC_ALL, LC_MESSAGES, LANG } = process.env;
    // `de_DE.UTF-8` is cut to `de_DE` and becomes `de-DE`; `C.UTF-8` is cut to `C` and becomes
    // `en-US`. Empty variables are passed over.
    const [language = ''] = (LC_ALL || LC_MESSAGES || LANG || '').split(/[.@]/);
    return ['', 'C', 'POSIX'].includes(language) ? 'en-US' : language.replace('_', '-');
  }

  isReady(): boolean {
    return this.#isReady;
  }

  /** Chromium starts with the first who waits for it, so merely importing the module costs nothing. */
  whenReady(): Promise<void> {
    this.#startSoon();
    return this.#ready.promise;
  }

  requestSingleInstanceLock(additionalData?: unknown): boolean {
    // The lock is made once, with the `userData` path of the first call; a later `setPath` does
    // not move it.
    this.#lock ??= new InstanceLock(this.getPath('userData'), (start) => this.#onLaterStart(start));
    return this.#lock.request(additionalData ?? null);
  }

  /** Nothing is installed into the desktop: links arrive as arguments of a start. */
  setAsDefaultProtocolClient(): boolean {
    return false;
  }

  focus(): void {
    const [first] = openWindows;
    (focusedWindow() ?? first)?.focus();
  }

  /**
   * Only notes what to start; `#end` runs it as the last step before the process exits. A second
   * call replaces the first.
   */
  relaunch(options: { args?: string[]; execPath?: string } = {}): void {
    const args = options.args ?? process.argv.slice(1);
    const program = options.execPath ?? process.execPath;
    // Node's own flags are passed on only when the same program runs again, since another one may
    // not know them.
    const runArgs = options.execPath ? args : [...process.execArgv, ...args];
    this.#relaunch = () => {
      spawn(program, runArgs, { detached: true, stdio: 'inherit' }).unref();
    };
  }

  quit(): void {
    if (this.#isQuitting) return;
    const event = createEvent({});
    this.emit('before-quit', event);
    // The flag is still unset here, so a later `quit()` asks again.
    if (event.defaultPrevented) return;
    this.#isQuitting = true;
    // With no window open, no closing would lead to `#onAllClosed`, so the quit goes on directly.
    // Otherwise it continues there once the last window is gone.
    if (openWindows.size === 0) return this.#finishQuitting();
    for (const window of openWindows) window.close();
  }

  exit(exitCode = 0): void {
    if (this.#isExiting) return;
    this.#isExiting = true;
    for (const window of openWindows) window.destroy();
    void this.#end(exitCode);
  }

  /** Beside Electron's API: what the user must still read keeps the program running. */
  holdExit(work: Promise<unknown>): void {
    this.#beforeExit.push(work);
  }

  /** Whoever sends a signal does not see the questions of a window, so nothing can refuse. */
  #quitBySignal(): void {
    if (this.#isQuitting) return;
    this.emit('before-quit', createEvent({}));
    this.#isQuitting = true;
    if (openWindows.size === 0) return this.#finishQuitting();
    for (const window of openWindows) {
      // Listeners still get their `close` event, but its `defaultPrevented` is not read and the
      // window is destroyed regardless.
      window.emit('close', createEvent({}));
      window.destroy();
    }
  }

  #onAllClosed(): void {
    if (this.#isExiting) return;
    if (this.#isQuitting) return this.#finishQuitting();
    // `emit` returns false when nobody listens, and then the program quits by default. With a
    // listener, that listener decides.
    if (!this.emit('window-all-closed')) this.quit();
  }

  #finishQuitting(): void {
    const event = createEvent({});
    this.emit('will-quit', event);
    // A prevented `will-quit` leaves the program running without windows, ready for another
    // `quit()`.
    this.#isQuitting = !event.defaultPrevented;
    if (this.#isQuitting) this.exit(0);
  }

  /**
   * The order matters: held work settles while the browsers still run, the lock is released only
   * after they have closed, and the relaunched program starts last so that it can get the lock.
   * Work held by a `quit` listener during the event is still awaited, and work that fails does not
   * stop the exit.
   */
  async #end(exitCode: number): Promise<void> {
    this.emit('quit', createEvent({}), exitCode);
    await Promise.allSettled(this.#beforeExit);
    // The next start would find the profile still in use.
    await closeBrowsers();
    this.#lock?.release();
    this.#relaunch?.();
    process.exit(exitCode);
  }

  /** The switches and the user-data folder are set while the core's modules load. */
  #startSoon(): void {
    if (this.#isStarting) return;
    this.#isStarting = true;
    setImmediate(() => {
      this.#start().catch((error: unknown) => {
        console.error(error instanceof Error ? error.message : error);
        this.exit(1);
      });
    });
  }

  async #start(): Promise<void> {
    // A quit or exit may have come between the scheduling and this moment.
    if (this.#isQuitting || this.#isExiting) return;
    this.emit('will-finish-launching');
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
      process.on(signal, () => this.#quitBySignal());
    const userData = this.getPath('userData');
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    await startLoopbackServer();
    // Read once, so switches appended after this point do not reach the browser.
    const switches = this.commandLine.toArguments();
    const profiles = join(this.getPath('sessionData'), 'web');
    const browser = await startWindowProcess(profiles, switches);
    void browser.ended.then(() => {
      // `#end` closes Chromium itself, and by then the flag is set, so only an end from elsewhere
      // counts as a failure.
      if (this.#isExiting) return;
      console.error('Chromium has ended unexpectedly.');
      this.exit(1);
    });
    await readScreens(browser);
    // Set before the event, so that `ready` listeners already see `isReady()` as true. The promise
    // resolves after they have been called.
    this.#isReady = true;
    this.emit('ready', createEvent({}), {});
    this.#ready.resolve();
    // Whoever started this program over a channel may wait for it.
    process.send?.('ready');
  }

  async #onLaterStart({ argv, workingDirectory, additionalData }: LaterStart): Promise<void> {
    // A second start may arrive while this one is still starting; its event waits until `ready`
    // has been emitted.
    await this.#ready.promise;
    this.emit('second-instance', createEvent({}), argv, workingDirectory, additionalData);
  }
}

export const app = new App();

Object.defineProperty(process, 'resourcesPath', { value: join(appFolder, 'resources') });
