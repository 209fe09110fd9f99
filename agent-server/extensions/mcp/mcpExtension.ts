import { setTimeout as sleep } from 'node:timers/promises';
import type {
  CallToolResult,
  Client,
  Progress,
  Tool,
  Transport,
} from '@modelcontextprotocol/client';
import { isObject } from '../../../shared/jsonObject.ts';
import {
  type ExtensionPrompt,
  messageOf,
  type JsonObject,
  type ToolCallContext,
  type ToolDefinition,
  type ToolOutcome,
  type ToolSource,
} from '../../contracts.ts';
import type { ModelCallContext } from '../../turn/toolCalls.ts';
import { APP_MIME_TYPE } from '../appPage.ts';
import { failure } from '../ownTools.ts';
import { type McpServer, SIGN_IN_NEEDED, TOKEN_REFUSED } from './connection.ts';
import { shortenResult } from './longResult.ts';
import { ProgramTransport } from './programTransport.ts';
import { SilenceLimit } from './silenceLimit.ts';
import { toDefinition } from './toolDefinition.ts';

/** How long a call waits for the tools that it has added. */
const LIST_LIMIT_MS = 2_000;

/** The library has a limit of its own; ours starts anew with each sign of life. */
const NO_LIMIT_MS = 2 ** 31 - 1;
/** Some programs are fetched when they are first started. */
const START_LIMIT_MS = 60_000;

interface RunningCall {
  context: ToolCallContext;
  silence: SilenceLimit;
}

export async function openMcpExtension(
  server: McpServer,
  signal: AbortSignal,
): Promise<ToolSource> {
  const extension = new McpExtension(server);
  try {
    await extension.connect(signal);
    return extension.source();
  } catch (error) {
    await extension.close();
    throw error;
  }
}

class McpExtension {
  readonly #server: McpServer;
  /** The running calls, in the order they began. */
  readonly #calls = new Set<RunningCall>();
  readonly #requests = new Set<Promise<unknown>>();
  #tools: ToolDefinition[] = [];
  #isListOld = false;
  #listing: Promise<void> | undefined;
  #client: Promise<Client> | undefined;
  /** What the program wrote as errors before it ended by itself. */
  #lastWords = '';

  constructor(server: McpServer) {
    this.#server = server;
  }

  source(): ToolSource {
    return {
      tools: () => this.#tools,
      instructions: async () => (await this.connect()).getInstructions() ?? '',
      call: (name, input, context: ModelCallContext) => this.#call(name, input, context),
      readResource: (uri) =>
        this.#request(async (client) => ({ ...(await client.readResource({ uri })) })),
      prompts: () => this.#request(listPrompts),
      fillPrompt: (name, values) =>
        this.#request(async (client) => {
          const params = { name, arguments: values };
          return (await client.getPrompt(params)).messages;
        }),
      rest: () => this.close(),
      close: () => this.close(),
    };
  }

  /** Connects once, and again after the other side has gone. */
  connect(signal?: AbortSignal): Promise<Client> {
    this.#client ??= this.#open(signal).catch((error: unknown) => {
      this.#client = undefined;
      throw error;
    });
    return this.#client;
  }

  async close(): Promise<void> {
    const opened = this.#client;
    this.#client = undefined;
    const client = await opened?.catch(() => undefined);
    if (!client) return;
    // The client may take a while to end, and there may be a new one by then.
    client.onclose = () => undefined;
    await client.close();
  }

  /** A server that was started anew refuses the old session without doing anything: ask again. */
  async #request<T>(send: (client: Client) => Promise<T>, signal?: AbortSignal): Promise<T> {
    const opened = this.connect(signal);
    const client = await opened;
    const answer = send(client);
    this.#requests.add(answer);
    try {
      return await answer;
    } catch (error) {
      const status = httpStatus(error);
      if (!client.transport?.sessionId || (status !== 400 && status !== 404)) throw error;
      if (this.#client === opened) this.#giveUp(client);
      return await send(await this.connect(signal));
    } finally {
      this.#requests.delete(answer);
    }
  }

  /** Requests that are on their way must hear their own refusal, or they are not repeated. */
  #giveUp(client: Client): void {
    this.#client = undefined;
    client.onclose = () => undefined;
    Promise.allSettled(this.#requests)
      .then(() => client.close())
      .catch(() => undefined);
  }

  async #open(signal: AbortSignal | undefined): Promise<Client> {
    const { Client } = await import('@modelcontextprotocol/client');
    const client = new Client(
      { name: 'nimbrel', version: '1.0.0' },
      {
        capabilities: {
          elicitation: { form: {} },
          extensions: { 'io.modelcontextprotocol/ui': { mimeTypes: [APP_MIME_TYPE] } },
        },
        logger: {},
        listChanged: {
          tools: { autoRefresh: false, debounceMs: 0, onChanged: () => this.#listAnew(client) },
        },
      },
    );
    client.setNotificationHandler('notifications/message', ({ params }) => {
      const { level, logger, data } = params;
      const call = this.#lastCall();
      call?.silence.broken();
      const message = { level, ...(logger !== undefined && { logger }), data };
      call?.context.notify({ type: 'message', params: message });
    });
    client.setRequestHandler('elicitation/create', ({ params }) => this.#ask(params));
    const transport = await openTransport(this.#server);
    try {
      await client.connect(transport, { ...(signal && { signal }), timeout: START_LIMIT_MS });
      const abilities = client.getServerCapabilities();
      if (abilities?.logging) await client.setLoggingLevel('info').catch(() => undefined);
      if (abilities?.tools) this.#setTools((await client.listTools()).tools);
    } catch (error) {
      await client.close().catch(() => undefined);
      await transport.close();
      throw new Error(this.#explain(error, errorOutput(transport)), { cause: error });
    }
    client.onclose = () => {
      this.#client = undefined;
      this.#lastWords = errorOutput(transport);
    };
    return client;
  }

  #limitMs(): number {
    return this.#server.idleSeconds * 1000;
  }

  #lastCall(): RunningCall | undefined {
    return [...this.#calls].at(-1);
  }

  /** Many changes at once need one list, or two. */
  #listAnew(client: Client): void {
    this.#isListOld = true;
    const list = async () => {
      while (this.#isListOld) {
        this.#isListOld = false;
        this.#setTools((await client.listTools()).tools);
      }
    };
    this.#listing ??= list()
      .catch(() => undefined)
      .finally(() => (this.#listing = undefined));
  }

  #setTools(tools: readonly Tool[]): void {
    // Such a tool answers only as a task, which this client does not ask for.
    const callable = tools.filter(({ execution }) => execution?.taskSupport !== 'required');
    this.#tools = callable.map((tool) => toDefinition(this.#server.name, tool));
  }

  async #ask(params: JsonObject) {
    const call = this.#lastCall();
    const { message, requestedSchema: schema } = params;
    if (!call?.context.askForm || !isObject(schema) || typeof message !== 'string') {
      return { action: 'cancel' as const };
    }
    call.silence.hold();
    try {
      const answer = await call.context.askForm(message, schema, this.#server.name);
      if (!answer) return { action: 'cancel' as const };
      return { action: 'accept' as const, content: formValues(answer) };
    } finally {
      call.silence.release();
    }
  }

  async #call(name: string, input: JsonObject, context: ModelCallContext): Promise<ToolOutcome> {
    const silence = new SilenceLimit(this.#limitMs());
    const call: RunningCall = { context, silence };
    this.#calls.add(call);
    try {
      const signal = AbortSignal.any([context.signal, silence.signal]);
      const params = { name: name.slice(this.#server.name.length + 2), arguments: input };
      const onprogress = (progress: Progress) => {
        silence.broken();
        context.notify({ type: 'progress', params: { progressToken: name, ...progress } });
      };
      const result = await this.#request(
        (client) => client.callTool(params, { signal, timeout: NO_LIMIT_MS, onprogress }),
        signal,
      );
      // What the call has added is there for the next step.
      if (this.#listing) await Promise.race([this.#listing, sleep(LIST_LIMIT_MS)]);
      const outcome = toOutcome(result);
      // A page works with the whole result.
      const forModel = context.turn && shortenResult(outcome, context.turn.session);
      return { ...outcome, ...(forModel !== undefined && { forModel }) };
    } catch (error) {
      if (silence.signal.aborted) {
        return failure(`${this.#server.name} gave no sign for ${this.#server.idleSeconds} s.`);
      }
      return failure(this.#explain(error, this.#client ? '' : this.#lastWords));
    } finally {
      silence.end();
      this.#calls.delete(call);
    }
  }

  /** The other side's own words, without the secrets it was given. */
  #explain(error: unknown, output: string): string {
    const status = httpStatus(error);
    const { secrets } = this.#server;
    const { headers = {}, signIn } = 'url' in this.#server ? this.#server : {};
    const isRefused = status === 401 && !signIn;
    if (isRefused && Object.keys(headers).length === 0) return SIGN_IN_NEEDED;
    const words = [messageOf(error), status && `HTTP ${status}`, output].filter(Boolean).join('\n');
    const text = isRefused ? `${TOKEN_REFUSED}${words}` : words;
    return secrets.reduce((shown, secret) => shown.replaceAll(secret, '•••'), text);
  }
}

async function listPrompts(client: Client): Promise<ExtensionPrompt[]> {
  if (!client.getServerCapabilities()?.prompts) return [];
  const { prompts } = await client.listPrompts();
  return prompts.map(({ name, title, description, arguments: values = [] }) => ({
    name,
    description: description || title || '',
    arguments: values.map((value) => ({
      name: value.name,
      description: value.description ?? '',
      required: value.required === true,
    })),
  }));
}

const errorOutput = (transport: Transport) =>
  transport instanceof ProgramTransport ? transport.errorOutput.trim() : '';

/** The library keeps the status out of its message. */
function httpStatus(error: unknown): number | undefined {
  // An error whose code is a number is the server's own, maybe that of a service behind it.
  if (!(error instanceof Error && 'code' in error && typeof error.code === 'string')) {
    return undefined;
  }
  const data = 'data' in error ? error.data : undefined;
  return isObject(data) && typeof data['status'] === 'number' ? data['status'] : undefined;
}

async function openTransport(server: McpServer): Promise<Transport> {
  if ('program' in server) return new ProgramTransport(server.program);
  const { ClientCredentialsProvider, StreamableHTTPClientTransport } =
    await import('@modelcontextprotocol/client');
  const { url, headers, signIn } = server;
  return new StreamableHTTPClientTransport(url, {
    // The library asks whatever host the server names for a sign-in, which must not get them.
    fetch(target, init) {
      const isOwn = new URL(target).origin === url.origin;
      const all = new Headers({ ...(isOwn && headers) });
      for (const [name, value] of new Headers(init?.headers)) all.set(name, value);
      return fetch(target, { ...init, headers: all });
    },
    ...(signIn && { authProvider: new ClientCredentialsProvider(signIn) }),
  });
}

function toOutcome(result: CallToolResult): ToolOutcome {
  const { content, structuredContent, isError, _meta } = result;
  return {
    content: content.map((item) => ({ type: 'content', content: { ...item } })),
    failed: isError === true,
    ...(isObject(structuredContent) && { structured: structuredContent }),
    ...(_meta && { meta: _meta }),
  };
}

type FormValue = string | number | boolean | string[];

/** Forms are flat; anything else in an answer is no answer to them. */
function formValues(answer: JsonObject): Record<string, FormValue> {
  const entries = Object.entries(answer);
  return Object.fromEntries(
    entries.filter((entry): entry is [string, FormValue] => isFormValue(entry[1])),
  );
}

function isFormValue(value: unknown): value is FormValue {
  if (Array.isArray(value)) return value.every((item) => typeof item === 'string');
  return ['string', 'number', 'boolean'].includes(typeof value);
}
