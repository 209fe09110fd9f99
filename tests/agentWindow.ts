/*
 * Runs the renderer's connection and message code in a test, over a WebSocket opened by the test
 * itself. Requests go out through the ACP client; session updates come back through the message
 * adapter, and the window copies the run id and the title from them into its fields. Updates and
 * permission questions also wake the conditions that `until` waits for. Call `open` before any
 * session is made, loaded or prompted, since the protocol starts with `initialize`.
 */
import type { McpServer, RequestPermissionRequest, Stream } from '@agentclientprotocol/sdk';
import type { Page } from '@playwright/test';
import { WebSocket } from 'ws';
import { type AcpClient, buildAcpConnection } from '../renderer/agent/connection/acpClient.ts';
import type { Message } from '../renderer/agent/message.ts';
import {
  type AdapterResult,
  createMessageAdapter,
} from '../renderer/agent/conversation/sessionUpdates.ts';

function socketStream(url: string): Stream {
  // The test has no core process that would check the fingerprint for the page.
  const socket = new WebSocket(url, { rejectUnauthorized: false });
  // Listened for from the start, so the event can't be missed. Writes wait for it, which lets a
  // caller send its first request without knowing whether the socket is open.
  const opened = new Promise((resolve) => socket.once('open', resolve));
  return {
    readable: new ReadableStream({
      start(controller) {
        socket.on('message', (data) =>
          controller.enqueue(JSON.parse(Buffer.isBuffer(data) ? data.toString() : '')),
        );
        // Ends the stream with an error, not a normal close, so that whoever reads learns that the
        // connection broke off.
        socket.once('close', () => controller.error(new Error('The connection was lost.')));
      },
      cancel: () => socket.terminate(),
    }),
    writable: new WritableStream({
      async write(message) {
        await opened;
        socket.send(JSON.stringify(message));
      },
    }),
  };
}

/** A window's own connection code and message adapter, without its screens. */
export class AgentWindow {
  readonly #client: AcpClient;
  readonly #adapter = createMessageAdapter();
  readonly #waiting = new Set<() => void>();
  readonly asked: RequestPermissionRequest[] = [];
  /** What the user answers to each question; without one the question stays open. */
  decision: string | undefined = 'allow_once';
  /** What happens between a question and its answer. */
  beforeAnswer: () => void = () => {};
  runId: string | null = null;
  scheduledRuns: readonly string[] = [];
  /** Every session whose run was told since the window is open. */
  readonly knownRuns = new Set<string>();
  title = '';

  constructor(url: string) {
    this.#client = buildAcpConnection(socketStream(url), {
      // Nothing in here awaits, so the handler runs through in one go. A test that `until` wakes
      // for this question continues only after `decision` was read; to change the answer to this
      // very question, use `beforeAnswer`.
      requestPermission: async (request) => {
        this.asked.push(request);
        this.#wake();
        this.beforeAnswer();
        const optionId = this.decision;
        // A promise that never settles keeps the question open on the agent's side, as when a user
        // doesn't react.
        if (!optionId) return new Promise(() => {});
        return { outcome: { outcome: 'selected', optionId } };
      },
      createElicitation: async () => ({ action: 'cancel' }),
      unstable_sessionRecipeRequestParams: async () => ({ action: 'cancel' }),
      unstable_sessionHandOver: async () => ({ context: '' }),
      sessionUpdate: (params) => this.#take(this.#adapter.apply(params)),
      unstable_sessionUpdate: (params) => this.#take(this.#adapter.applyNimbrel(params)),
      unstable_providerDeviceCode: () => {},
      unstable_scheduledRuns: ({ sessionIds }) => {
        // The latest list replaces the one before, while `knownRuns` only grows and so still has
        // runs that have ended.
        this.scheduledRuns = sessionIds;
        for (const id of sessionIds) this.knownRuns.add(id);
      },
    });
  }

  #take(results: readonly AdapterResult[]): void {
    for (const result of results) {
      if (result.type !== 'sessionInfo') continue;
      // Undefined means that the update says nothing about the run, so the old id stays; null is
      // taken over. A name that is null or undefined leaves the title as it is.
      if (result.activeRunId !== undefined) this.runId = result.activeRunId;
      this.title = result.name ?? this.title;
    }
    // Wakes on every update, also on one without session info, because conditions may look at
    // `messages` too.
    this.#wake();
  }

  #wake(): void {
    for (const look of this.#waiting) look();
  }

  /** One more window of the agent that the window on this page talks to. */
  static async openBeside(page: Page): Promise<AgentWindow> {
    // The address is known to the page's bridge, so it is asked for inside the page; the new
    // window then has a connection of its own.
    const url = await page.evaluate(() => window.desktopBridge.getAcpUrl());
    const agent = new AgentWindow(url ?? '');
    await agent.open();
    return agent;
  }

  get nimbrel() {
    return this.#client.nimbrel;
  }

  get messages(): readonly Message[] {
    return this.#adapter.getMessages();
  }

  /**
   * Looks at once, as no further update may come when the condition already holds. After that only
   * `#wake` looks again, so the condition should read state that updates or questions change.
   * There is no time limit here; a condition that never holds waits until the test's own limit.
   */
  async until(condition: () => boolean): Promise<void> {
    if (condition()) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    // May run again between resolving and its removal from the set; resolving a second time does
    // nothing.
    const look = () => condition() && resolve();
    this.#waiting.add(look);
    await promise;
    this.#waiting.delete(look);
  }

  async open(): Promise<void> {
    await this.#client.connection.agent.request('initialize', { protocolVersion: 1 });
  }

  async newSession(cwd: string, meta = {}): Promise<string> {
    // `meta` is spread last, so a test can also replace `client`.
    const { sessionId } = await this.#client.connection.agent.request('session/new', {
      cwd,
      mcpServers: [],
      _meta: { client: 'nimbrel-desktop', ...meta },
    });
    return sessionId;
  }

  async load(sessionId: string, cwd: string, mcpServers: McpServer[] = []): Promise<void> {
    const params = { sessionId, cwd, mcpServers };
    await this.#client.connection.agent.request('session/load', params);
  }

  async list() {
    return (await this.#client.connection.agent.request('session/list', {})).sessions;
  }

  /** The id of the copy. */
  async fork(sessionId: string, cwd: string): Promise<string> {
    const { agent } = this.#client.connection;
    return (await agent.request<{ sessionId: string }>('session/fork', { sessionId, cwd }))
      .sessionId;
  }

  async setMode(sessionId: string, modeId: string): Promise<void> {
    await this.#client.connection.agent.request('session/set_mode', { sessionId, modeId });
  }

  /**
   * The answer comes when the turn is over, so a test that wants to act during the run must keep
   * the promise and await it later.
   */
  async prompt(sessionId: string, text: string): Promise<string> {
    const { stopReason } = await this.#client.connection.agent.request('session/prompt', {
      sessionId,
      prompt: [{ type: 'text', text }],
    });
    return stopReason;
  }

  /** Adds a provider with one model, as the settings would; answers its id. */
  async addProvider(displayName: string, apiUrl: string, ...models: string[]): Promise<string> {
    const { providerId } = await this.nimbrel.providersCustomCreate_unstable({
      engine: 'openai',
      displayName,
      apiUrl,
      apiKey: 'key',
      models,
      supportsStreaming: true,
      requiresAuth: true,
      catalogProviderId: null,
      basePath: null,
      preservesThinking: null,
      toolshim: false,
    });
    return providerId;
  }

  /**
   * A notification has no answer: the promise says only that it was sent. How the turn ended shows
   * in the stop reason of the pending `prompt`.
   */
  cancel(sessionId: string): Promise<void> {
    return this.#client.connection.agent.notify('session/cancel', { sessionId });
  }

  close(): void {
    this.#client.connection.close();
  }
}
