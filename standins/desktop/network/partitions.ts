import { EventEmitter } from 'node:events';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CustomScheme, ProxyConfig } from 'electron';
import {
  createMemoryContext,
  deletePartition,
  hasStarted,
  openPersistentPage,
  profileFolder,
  WINDOW_PARTITION,
} from '../chromium/browsers.ts';
import { type VerifyProc, verifiers } from './certificates.ts';
import type { Page } from '../chromium/chromium-process.ts';
import { appEvents } from '../events.ts';
import type { PermissionHandler } from './permissions.ts';
import { WebRequest } from './requests.ts';
import { registerSchemes, SessionProtocol } from './schemes.ts';

const sessions = new Map<string, Session>();

const PROXY_SWITCH = '--proxy-server=';
const proxySwitch = process.argv
  .find((argument) => argument.startsWith(PROXY_SWITCH))
  ?.slice(PROXY_SWITCH.length);

export class Session extends EventEmitter {
  readonly webRequest = new WebRequest();
  readonly protocol: SessionProtocol;
  readonly partition: string;
  /** Beside Electron's API: what `webContents` show of this partition. */
  readonly openPages = new Set<Page>();
  verifyCertificate: VerifyProc | null = null;
  #context: ReturnType<typeof createMemoryContext> | undefined;
  #proxy: ProxyConfig = {};
  #permissionHandler: PermissionHandler | null = null;

  constructor(partition: string) {
    super();
    this.partition = partition;
    this.protocol = new SessionProtocol(partition);
    verifiers.add(this);
    if (partition === WINDOW_PARTITION) {
      appEvents.on('will-download', (event, item) => this.emit('will-download', event, item));
    }
  }

  get storagePath(): string | null {
    return this.isPersistent() ? profileFolder(this.partition) : null;
  }

  isPersistent(): boolean {
    return this.partition.startsWith('persist:');
  }

  setCertificateVerifyProc(verify: VerifyProc | null): void {
    this.verifyCertificate = verify;
  }

  setPermissionRequestHandler(handler: PermissionHandler | null): void {
    this.#permissionHandler = handler;
  }

  /** Beside Electron's API. Pages outside the windows' partition get no permission. */
  get permissionHandler(): PermissionHandler | null | undefined {
    return this.partition === WINDOW_PARTITION ? this.#permissionHandler : undefined;
  }

  setPermissionCheckHandler(_handler: unknown): void {}

  /** Chromium reads the usual proxy variables by itself; a partition in memory can have its own. */
  async setProxy(config: ProxyConfig): Promise<void> {
    this.#proxy = config;
  }

  /** Neither the exceptions of `setProxy` nor the system's own settings are looked at. */
  async resolveProxy(_url: string): Promise<string> {
    const host = URL.parse(this.#proxy.proxyRules ?? '')?.host ?? proxySwitch;
    return host ? `PROXY ${host}` : 'DIRECT';
  }

  /** Beside Electron's API: the proxy as the environment variables that Node understands. */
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
    return this.storagePath ? folderSize(join(this.storagePath, 'Default', 'Cache')) : 0;
  }

  /** Only a running browser knows which of its files are still in use, and it is asked by a page. */
  async clearCache(): Promise<void> {
    if (!this.isPersistent()) return;
    const known = [...this.openPages][0];
    const page = known ?? (await this.openPage());
    await page.session.send('Network.clearBrowserCache');
    if (!known) page.chromium.browser.tell('Target.closeTarget', { targetId: page.targetId });
  }

  /** Pages that still show the partition are closed by it. */
  async clearStorageData(): Promise<void> {
    if (this.partition === WINDOW_PARTITION) throw new Error("The windows' data cannot be cleared");
    if (this.isPersistent()) return deletePartition(this.partition);
    const context = await this.#context;
    this.#context = undefined;
    if (!context) return;
    const { chromium, contextId: browserContextId } = context;
    await chromium.browser.send('Target.disposeBrowserContext', { browserContextId });
  }

  /** Answers to a site's password question last as long as the process, which ends with the data. */
  async clearAuthCache(): Promise<void> {}

  /** Beside Electron's API: a page that belongs to this partition until it is closed. */
  async openPage(): Promise<Page> {
    if (this.isPersistent()) return openPersistentPage(this.partition);
    this.#context ??= createMemoryContext(this.#proxy);
    const { chromium, contextId } = await this.#context;
    return chromium.openPage(contextId);
  }
}

async function folderSize(folder: string): Promise<number> {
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
    if (!hasStarted()) throw new Error('Session can only be received when app is ready');
    const known = sessions.get(partition);
    if (known) return known;
    const created = new Session(partition);
    sessions.set(partition, created);
    appEvents.emit('session-created', created);
    return created;
  },
};

export const protocol = {
  registerSchemesAsPrivileged(customSchemes: CustomScheme[]): void {
    if (hasStarted()) {
      throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    }
    registerSchemes(customSchemes);
  },
  handle: (...args: Parameters<SessionProtocol['handle']>) =>
    session.defaultSession.protocol.handle(...args),
  unhandle: (scheme: string) => session.defaultSession.protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => session.defaultSession.protocol.isProtocolHandled(scheme),
};
