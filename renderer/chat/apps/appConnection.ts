import {
  AppBridge,
  type McpUiHostContext,
  type McpUiResourceCsp,
  PostMessageTransport,
} from '@modelcontextprotocol/ext-apps/app-bridge';
import { isObject } from '../../../shared/jsonObject.ts';
import { mcpHostCapabilities } from '../../agent/connection/acpConnection.ts';
import { readAppStorage } from '../../agent/extensions/apps.ts';
import type { JsonObject, ToolResultValue } from '../../agent/message.ts';
import type { LeftPage } from './appBrowser.ts';
import { answerAppRequests, type AppReach, type AppToolResult } from './appRequests.ts';
import type { AppPage } from './appResource.ts';
import { keepStorage, withStorage } from './appStorage.ts';
import { AppUse } from './appUse.ts';
import { appWishes } from './appWishes.ts';
import { guardPast } from './pastMessages.ts';
import { buildSandboxProxyUrl } from './sandboxAddress.ts';

const READY_LIMIT_MS = 10_000;
const HOST = { name: 'MCP-UI Host', version: '1.0.0' };

/** What the window has for an app, and who hears from it. */
export interface AppSetting extends Omit<AppReach, 'use'> {
  readonly page: AppPage;
  readonly resourceUri: string;
  readonly hostContext: McpUiHostContext;
  readonly toolInput?: JsonObject | undefined;
  readonly toolResult?: ToolResultValue | undefined;
  readonly noSandboxText: string;
  readonly notKeptText: string;
  /** Hears each request and notification, as the bridge does. */
  readonly onHeard: (method: unknown, params: JsonObject) => void;
  readonly onError: (error: unknown) => void;
}

/** Runs one app in a frame, whose origin is the agent server's, until it is closed. */
export class AppConnection {
  readonly #frame: HTMLIFrameElement;
  readonly #closed = new AbortController();
  readonly #use: AppUse;
  #setting: AppSetting;
  #bridge: AppBridge | undefined;
  /** Later pages are held to what the first one may reach: the frame's address fixes it. */
  readonly #csp: AppPage['csp'];
  #shownHtml: string | undefined;
  /** What the page finds in its `localStorage`. Only a page that the agent has made has any. */
  #stored: string | undefined;
  /** Ends once all that the page has told is kept. */
  #kept: Promise<unknown> = Promise.resolve();
  #left: LeftPage = {};
  /** What the page has been told. It is undefined until the page has said that it listens. */
  #told: Pick<AppSetting, 'toolInput' | 'toolResult'> | undefined;

  constructor(frame: HTMLIFrameElement, setting: AppSetting) {
    this.#frame = frame;
    this.#setting = setting;
    this.#csp = setting.page.csp;
    this.#use = new AppUse(frame, this.#closed.signal, () =>
      this.#fail(new Error('It took the keyboard while you were writing elsewhere')),
    );
    this.#open().catch(this.#fail);
  }

  update(setting: AppSetting): void {
    this.#setting = setting;
    this.#tell();
  }

  close(): void {
    this.#closed.abort();
    void this.#bridge?.close();
  }

  readonly #fail = (error: unknown): void => {
    if (!this.#closed.signal.aborted) this.#setting.onError(error);
  };

  readonly #stopFlood = (): void => {
    // Until the error is drawn the app would go on.
    this.#frame.remove();
    this.#fail(new Error('It sent messages without pause'));
  };

  async #open(): Promise<void> {
    const address = await buildSandboxProxyUrl(this.#csp);
    this.#closed.signal.throwIfAborted();
    if (!address) throw new Error(this.#setting.noSandboxText);
    const { hostContext, extensionName, resourceUri } = this.#setting;
    const [proxy, stored] = await Promise.all([
      this.#load(address),
      extensionName === 'apps' ? readAppStorage(resourceUri) : undefined,
    ]);
    this.#closed.signal.throwIfAborted();
    this.#stored = stored;
    const bridge = new AppBridge(null, HOST, mcpHostCapabilities, { hostContext });
    this.#bridge = bridge;
    answerAppRequests(bridge, () => ({ ...this.#setting, use: this.#use }));
    // oxlint-disable-next-line unicorn/prefer-add-event-listener -- it has no such event
    bridge.onerror = this.#fail;
    bridge.addEventListener('initialized', () => {
      this.#told = {};
      this.#tell();
    });
    await bridge.connect(new PostMessageTransport(proxy, proxy));
    this.#tell();
  }

  #load(address: string): Promise<Window> {
    const { signal } = this.#closed;
    const { promise, resolve, reject } = Promise.withResolvers<Window>();
    const giveUp = (text: string) => () => reject(new Error(text));
    const hear = ({ source, data }: MessageEvent<unknown>) => {
      const proxy = this.#frame.contentWindow;
      if (!proxy || source !== proxy || !isObject(data)) return;
      const { method, params } = data;
      if (method === 'ui/notifications/sandbox-proxy-ready') resolve(proxy);
      else void this.#hear(method, isObject(params) ? params : {});
    };
    const { contentWindow } = this.#frame;
    if (contentWindow) guardPast(contentWindow, signal, this.#stopFlood);
    window.addEventListener('message', hear, { signal });
    this.#frame.addEventListener('error', giveUp('Failed to load sandbox proxy iframe'), {
      signal,
    });
    signal.addEventListener('abort', giveUp('Closed'));
    const timer = setTimeout(
      giveUp('Timed out waiting for sandbox proxy iframe to be ready'),
      READY_LIMIT_MS,
    );
    this.#frame.src = address;
    return promise.finally(() => clearTimeout(timer));
  }

  /** The page tells what has changed since once this is kept. */
  async #keep({ changes }: JsonObject): Promise<void> {
    const { resourceUri, notKeptText } = this.#setting;
    // A page that leaves does not wait for its earlier changes to be kept, and this window may go too.
    const kept = keepStorage(resourceUri, changes, notKeptText);
    this.#kept = Promise.all([this.#kept, kept]);
    await kept;
    this.#frame.contentWindow?.postMessage({ method: 'orvane/kept' }, '*');
  }

  /** A page that loads itself again stops and asks for this, since its text has old entries. */
  async #showAnew(): Promise<void> {
    await this.#kept;
    this.#stored = await readAppStorage(this.#setting.resourceUri);
    this.#shownHtml = undefined;
    this.#tell();
  }

  async #hear(method: unknown, params: JsonObject): Promise<void> {
    if (this.#stored !== undefined) {
      if (method === 'orvane/keep') return this.#keep(params);
      if (method === 'orvane/leave') return void (this.#left = params);
      if (method === 'orvane/anew') return this.#showAnew().catch(this.#fail);
      const wish = appWishes.get(method);
      if (wish) return wish(params, this.#use);
    }
    // An app leaves its place in the conversation only when the user wants it to.
    const isLeaving = method === 'ui/request-display-mode' && params['mode'] !== 'inline';
    if (!isLeaving || (await this.#use.isRecent())) this.#setting.onHeard(method, params);
  }

  /** Tells the page what has changed. */
  #tell(): void {
    const bridge = this.#bridge;
    if (!bridge?.transport || this.#closed.signal.aborted) return;
    const { page, hostContext, toolInput, toolResult } = this.#setting;
    if (page.html !== this.#shownHtml) {
      this.#shownHtml = page.html;
      this.#told = undefined;
      const csp = this.#csp as McpUiResourceCsp | null;
      const { html } = page;
      const shown = this.#stored === undefined ? html : withStorage(html, this.#stored, this.#left);
      bridge.sendSandboxResourceReady({ html: shown, ...(csp && { csp }) }).catch(this.#fail);
    }
    if (!this.#told) return;
    bridge.setHostContext(hostContext);
    const isNewResult = toolResult && toolResult !== this.#told.toolResult;
    if (toolInput ? toolInput !== this.#told.toolInput : isNewResult) {
      bridge.sendToolInput({ arguments: toolInput ?? {} }).catch(this.#fail);
    }
    if (isNewResult) bridge.sendToolResult(toolResult as AppToolResult).catch(this.#fail);
    this.#told = { toolInput, toolResult };
  }
}
