import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { extensionName } from '../config/records.ts';
import {
  messageOf,
  type ExtensionPrompt,
  type ExtensionRecord,
  type JsonObject,
  type OpenExtension,
  type PromptMessage,
  type ToolDefinition,
  type ToolSource,
} from '../contracts.ts';
import type { StoredExtension } from './sessionStore.ts';

/** Programs that are fetched at their first start take this long. */
const OPEN_LIMIT_MS = 60_000;

/** A message waits no longer for extensions that it may not need. */
const PATIENCE_MS = 5_000;
/** The keys of those that kept a message waiting: until they answer, no other one waits for them. */
const silent = new Set<string>();

/** How an extension came up, as windows are told. */
export interface ExtensionLoadResult {
  name: string;
  success: boolean;
  error?: string;
}

export interface SessionPrompt extends ExtensionPrompt {
  extension: string;
  fill(values: Record<string, string>): Promise<PromptMessage[]>;
}

interface Connection {
  record: ExtensionRecord;
  opening: Promise<ToolSource>;
  source?: ToolSource;
}

export class SessionExtensions {
  readonly #sessionId: string;
  readonly #open: OpenExtension;
  readonly #connections = new Map<string, Connection>();
  readonly #tried = new Set<string>();
  /** Somebody was told that these were not there yet. */
  readonly #missed = new Set<string>();
  readonly #closed = new AbortController();

  constructor(sessionId: string, open: OpenExtension) {
    this.#sessionId = sessionId;
    this.#open = open;
  }

  /** Connects what is not connected yet, side by side. One that fails does not hinder others. */
  async load(
    extensions: readonly StoredExtension[],
    workingDir: string,
  ): Promise<ExtensionLoadResult[]> {
    return Promise.all(
      extensions.map(async ({ key, record }) => {
        const name = extensionName(record);
        try {
          await this.connect(key, record, workingDir);
          return { name, success: true };
        } catch (error) {
          return { name, success: false, error: messageOf(error) };
        }
      }),
    );
  }

  /**
   * Follows the session's list as it is stored now, which a window of another process may have
   * changed. One that failed is not tried again: it must not hold up each message.
   */
  async follow(extensions: readonly StoredExtension[], workingDir: string): Promise<void> {
    this.#dropUnlisted(extensions);
    const hasFailed = (key: string) => this.#tried.has(key) && !this.#connections.has(key);
    await this.load(
      extensions.filter(({ key }) => !hasFailed(key)),
      workingDir,
    );
  }

  /** Like `follow`, but goes on without those that take long to start. */
  async followBriefly(extensions: readonly StoredExtension[], workingDir: string): Promise<void> {
    void this.follow(extensions, workingDir);
    const starting = [...this.#connections].filter(([, { source }]) => !source);
    const awaited = starting.filter(([key]) => !silent.has(key));
    await Promise.race([
      Promise.allSettled(awaited.map(([, { opening }]) => opening)),
      sleep(PATIENCE_MS, undefined, { ref: false }),
    ]);
    for (const [key, { source }] of this.#connections) if (!source) silent.add(key);
  }

  /** The names of those that still start. */
  starting(): string[] {
    const starting = [...this.#connections.values()].filter(({ source }) => !source);
    return starting.map(({ record }) => extensionName(record));
  }

  /** Whether the tool `name` may belong to one of them. */
  mayCome(_name: string): boolean {
    return this.starting().length > 0;
  }

  /** The names of those that still start, each once. */
  takeMissing(): string[] {
    const missing = this.starting().filter((name) => !this.#missed.has(name));
    for (const name of missing) this.#missed.add(name);
    return missing;
  }

  /** An extension that still starts may be one that is just being added; it has no tools yet. */
  #dropUnlisted(extensions: readonly StoredExtension[]): void {
    for (const [key, { record, source }] of this.#connections) {
      const listed = extensions.find((extension) => extension.key === key);
      if (!source || isDeepStrictEqual(listed?.record, record)) continue;
      this.disconnect(key).catch(() => undefined);
    }
  }

  async connect(key: string, record: ExtensionRecord, workingDir: string): Promise<void> {
    const known = this.#connections.get(key);
    if (known) {
      await known.opening;
      return;
    }
    this.#tried.add(key);
    const limit = AbortSignal.timeout(OPEN_LIMIT_MS);
    const signal = AbortSignal.any([this.#closed.signal, limit]);
    const opening = this.#open(record, { sessionId: this.#sessionId, workingDir }, signal);
    const connection: Connection = { record, opening };
    this.#connections.set(key, connection);
    try {
      connection.source = await opening;
      silent.delete(key);
    } catch (error) {
      if (this.#connections.get(key) === connection) this.#connections.delete(key);
      if (limit.aborted)
        throw new Error(`${OPEN_LIMIT_MS / 1_000} 秒内没有应答。`, { cause: error });
      throw error;
    }
  }

  async disconnect(key: string): Promise<void> {
    const connection = this.#connections.get(key);
    this.#connections.delete(key);
    this.#tried.delete(key);
    const source = await connection?.opening.catch(() => undefined);
    await source?.close();
  }

  /** A message of the user begins a turn. */
  begin(): void {
    for (const { source } of this.#connections.values()) source?.begin?.();
  }

  /** Ends the programs until they are needed again. */
  async rest(): Promise<void> {
    const opening = [...this.#connections.values()].map((connection) => connection.opening);
    await Promise.allSettled(opening.map(async (source) => (await source).rest?.()));
  }

  /** Closes them, unless one still does something; `follow` connects them again. */
  async letGo(): Promise<void> {
    const connections = [...this.#connections.values()];
    if (connections.some(({ source }) => !source || source.isBusy?.())) return;
    await this.#disconnectAll();
  }

  async close(): Promise<void> {
    this.#closed.abort();
    await this.#disconnectAll();
  }

  async #disconnectAll(): Promise<void> {
    await Promise.allSettled([...this.#connections.keys()].map((key) => this.disconnect(key)));
  }

  tools(): ToolDefinition[] {
    return [...this.#connections.values()].flatMap(({ source }) => source?.tools() ?? []);
  }

  /** What the extensions tell the model besides their tools. */
  async instructions(workingDir: string): Promise<{ extension: string; text: string }[]> {
    const told = await Promise.all(
      [...this.#connections].map(async ([extension, { source }]) => {
        // An extension that just broke says so when its tools are used.
        const text = await source?.instructions?.(workingDir).catch(() => '');
        return { extension, text: text ?? '' };
      }),
    );
    return told.filter(({ text }) => text !== '');
  }

  /** The prompts of all extensions; one that cannot tell its own hides no other. */
  async prompts(): Promise<SessionPrompt[]> {
    const listed = await Promise.all(
      [...this.#connections].map(async ([extension, { source }]) => {
        const prompts = (await source?.prompts?.().catch(() => [])) ?? [];
        return prompts.map((prompt) => ({
          ...prompt,
          extension,
          fill: async (values: Record<string, string>) =>
            (await source?.fillPrompt?.(prompt.name, values)) ?? [],
        }));
      }),
    );
    return listed.flat();
  }

  findTool(name: string): { tool: ToolDefinition; source: ToolSource } | undefined {
    for (const { source } of this.#connections.values()) {
      const tool = source?.tools().find((candidate) => candidate.name === name);
      if (source && tool) return { tool, source };
    }
  }

  async readResource(name: string, uri: string): Promise<JsonObject> {
    const key = name.replace(/\s+/g, '').toLowerCase();
    const source = this.#connections.get(key)?.source;
    if (!source) throw new Error(`扩展 ${name} 未连接。`);
    if (!source.readResource) throw new Error(`扩展 ${name} 不提供资源。`);
    return source.readResource(uri);
  }
}

/** Tools are listed as `<extension>__<tool>`; the extension's own name may hold underscores. */
export function splitToolName(name: string): { extension: string; tool: string } {
  const at = name.indexOf('__');
  return at < 0
    ? { extension: '', tool: name }
    : { extension: name.slice(0, at), tool: name.slice(at + 2) };
}
