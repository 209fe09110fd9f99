/*
 * Keeps one Session for each partition name and decides in which browser its pages open. The
 * window partition uses the window process, every other persistent partition starts a browser with
 * its own folder, and a partition in memory gets a browser context inside the window process.
 * Browsers and contexts are made at the first openPage and then reused. startWindowProcess has to
 * finish before a session can be had, since it sets the window process that the other functions
 * check for.
 */
import { EventEmitter } from 'node:events';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CustomScheme, ProxyConfig } from 'electron';
import { answerCertificateErrors, type VerifyProc } from './certificates.ts';
import {
  type Chromium,
  type ChromiumOptions,
  type Page,
  startChromium,
} from './chromium-process.ts';
import { appEvents } from './events.ts';
import { answerDocumentRequests, WebRequest } from './requests.ts';
import { registerSchemes, SessionProtocol } from './schemes.ts';

/** The UI's windows live in this partition, the profile of the window process. */
const WINDOW_PARTITION = 'persist:nimbrel';
/** Everything else is refused. */
const WINDOW_PERMISSIONS = [
  'audioCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'notifications',
] as const;

/**
 * Sessions are not removed, so a partition name gives the same object for as long as the program
 * runs. The certificate answers read this map afresh through a function and so see sessions made
 * later.
 */
const sessions = new Map<string, Session>();
let settings: ChromiumOptions | undefined;
let windowProcess: Chromium | undefined;

export class Session extends EventEmitter {
  readonly webRequest = new WebRequest();
  readonly protocol: SessionProtocol;
  readonly partition: string;
  verifyCertificate: VerifyProc | null = null;
  /**
   * The promises are kept, not their results, so two pages opened at the same time share one
   * start.
   */
  #browser: Promise<Chromium> | undefined;
  #context: Promise<string> | undefined;
  #proxy: ProxyConfig = {};

  constructor(partition: string) {
    super();
    this.partition = partition;
    this.protocol = new SessionProtocol(partition);
  }

  get storagePath(): string | null {
    if (!this.isPersistent() || !settings) return null;
    // The window partition uses the data folder itself; the others lie beside it. For persist:mail
    // one the folder is named mail%20one, and encoding keeps a slash in the name from making a
    // deeper path.
    if (this.partition === WINDOW_PARTITION) return settings.dataFolder;
    const name = encodeURIComponent(this.partition.slice('persist:'.length));
    return join(settings.dataFolder, '..', name);
  }

  isPersistent(): boolean {
    return this.partition.startsWith('persist:');
  }

  setCertificateVerifyProc(verify: VerifyProc | null): void {
    this.verifyCertificate = verify;
  }

  /** Permissions are fixed for each partition: the handlers are never asked. */
  setPermissionRequestHandler(_handler: unknown): void {}

  setPermissionCheckHandler(_handler: unknown): void {}

  /** Chromium reads the usual proxy variables by itself; a partition in memory can have its own. */
  async setProxy(config: ProxyConfig): Promise<void> {
    // Read when the context is created, so for the pages of a partition in memory it must be set
    // before the first openPage. The environment below follows every change.
    this.#proxy = config;
  }

  /** For the layer: the proxy as the environment variables that Node understands. */
  get proxyEnvironment(): Record<string, string> {
    const { proxyRules: proxy, proxyBypassRules = '' } = this.#proxy;
    return proxy ? { HTTP_PROXY: proxy, HTTPS_PROXY: proxy, NO_PROXY: proxyBypassRules } : {};
  }

  setSpellCheckerLanguages(_languages: string[]): void {}

  setSpellCheckerEnabled(_isEnabled: boolean): void {}

  addWordToSpellCheckerDictionary(_word: string): boolean {
    return false;
  }

  async getCacheSize(): Promise<number> {
    // A partition without a folder counts as 0.
    return this.storagePath ? folderSize(join(this.storagePath, 'Default', 'Cache')) : 0;
  }

  async openPage(): Promise<Page> {
    if (this.isPersistent()) return (await this.#ownBrowser()).openPage();
    if (!windowProcess) throw new Error('The browser has ended');
    // Partitions in memory share the window process, but each has a context of its own, which
    // keeps cookies and storage apart.
    this.#context ??= createContext(windowProcess, this.#proxy);
    return windowProcess.openPage(await this.#context);
  }

  #ownBrowser(): Promise<Chromium> {
    // A second Chromium cannot run on a profile folder that is in use, so the running process is
    // taken.
    if (this.partition === WINDOW_PARTITION && windowProcess) return Promise.resolve(windowProcess);
    const { storagePath } = this;
    if (!settings || !storagePath) throw new Error('The browser has ended');
    // The window process's switches are not passed on, and the empty list of permissions grants
    // the pages nothing.
    this.#browser ??= startBrowser({ ...settings, dataFolder: storagePath, switches: [] }, []);
    return this.#browser;
  }
}

async function createContext(browser: Chromium, proxy: ProxyConfig): Promise<string> {
  // The proxy fields are left out when unset, not sent empty. The context is disposed of when the
  // connection that made it ends.
  const { browserContextId } = await browser.browser.send('Target.createBrowserContext', {
    disposeOnDetach: true,
    ...(proxy.proxyRules && { proxyServer: proxy.proxyRules }),
    ...(proxy.proxyBypassRules && { proxyBypassList: proxy.proxyBypassRules }),
  });
  // An empty list grants nothing and has Chromium reject every permission in this context.
  await browser.browser.send('Browser.grantPermissions', { permissions: [], browserContextId });
  await browser.browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
  return browserContextId;
}

async function folderSize(folder: string): Promise<number> {
  // A folder that does not exist yet counts as empty. Chromium may delete a file between the
  // listing and the stat, and such a file counts as 0 and does not fail the sum.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const sizes = entries
    .filter((entry) => entry.isFile())
    .map(async (entry) => (await stat(join(entry.parentPath, entry.name)).catch(() => null))?.size);
  return (await Promise.all(sizes)).reduce<number>((sum, size) => sum + (size ?? 0), 0);
}

export const session = {
  get defaultSession(): Session {
    return session.fromPartition('');
  },
  fromPartition(partition: string): Session {
    if (!windowProcess) throw new Error('Session can only be received when app is ready');
    const known = sessions.get(partition);
    if (known) return known;
    const created = new Session(partition);
    // Stored before the event: a listener that asks for the same partition gets this session and
    // does not create another.
    sessions.set(partition, created);
    appEvents.emit('session-created', created);
    return created;
  },
};

export const protocol = {
  registerSchemesAsPrivileged(customSchemes: CustomScheme[]): void {
    if (windowProcess) {
      throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    }
    registerSchemes(customSchemes);
  },
  // The default session is looked up at each call, not on import, when no window process exists
  // and fromPartition would throw.
  handle: (...args: Parameters<SessionProtocol['handle']>) =>
    session.defaultSession.protocol.handle(...args),
  unhandle: (scheme: string) => session.defaultSession.protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => session.defaultSession.protocol.isProtocolHandled(scheme),
};

/** A page of the layer's own, outside the application's windows. */
export function openDialogPage(): Promise<Page> {
  if (!windowProcess) throw new Error('dialog can only be used after app is ready');
  return windowProcess.openPage();
}

/** Starts the process that holds the application's windows. */
export async function startWindowProcess(options: ChromiumOptions): Promise<Chromium> {
  // The settings stand while the browser starts, but windowProcess is set only once it is ready,
  // so until then fromPartition still throws.
  settings = options;
  windowProcess = await startBrowser(options, WINDOW_PERMISSIONS);
  return windowProcess;
}

async function startBrowser(
  options: ChromiumOptions,
  permissions: readonly (typeof WINDOW_PERMISSIONS)[number][],
): Promise<Chromium> {
  const chromium = await startChromium(options);
  // The four run side by side, and the browser is handed out only when all are done, so no caller
  // opens a page before its requests are answered here.
  await Promise.all([
    chromium.closeForeignPages(),
    answerDocumentRequests(chromium),
    answerCertificateErrors(chromium, () => [...sessions.values()]),
    chromium.browser.send('Browser.grantPermissions', { permissions: [...permissions] }),
  ]);
  return chromium;
}
