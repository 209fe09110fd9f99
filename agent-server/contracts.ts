/**
 * What the parts of the agent server hand to each other: the turn loop asks a model engine for an
 * answer and tool sources for results; configuration and providers lie behind small interfaces.
 */

export type JsonObject = { [key: string]: unknown };

export interface ToolDefinition {
  /** The full listed name, `<extension>__<tool>`. */
  name: string;
  description: string;
  inputSchema: JsonObject;
  /** Known to change nothing: `smart_approve` runs it without asking. */
  readOnly: boolean;
  /** The server's word decides what may run side by side, never whether the user is asked. */
  saysReadOnly?: boolean;
  /** It only speaks to the user or the agent itself, so no mode asks about it. */
  onlySpeaks?: boolean;
  /** Each call costs points of the cloud. */
  costsPoints?: boolean;
  /** Later calls of the same answer act in another place, which is known only behind this one. */
  leadsElsewhere?: boolean;
  /** The address of the page that shows this tool's results, from `_meta.ui.resourceUri`. */
  appResource?: string;
  /** Who may call it: `model`, `app`, or both without a list (`_meta.ui.visibility`). */
  visibility?: readonly unknown[];
}

/**
 * What a provider sent along and wants back. Only its engine reads it. Like all thinking it is
 * stored with the message and goes to no other provider.
 */
export interface ProviderExtras {
  extras?: JsonObject;
}

/** Without a text it only carries what the provider wants back. */
export interface Thinking extends ProviderExtras {
  type: 'thinking';
  text: string;
  signature?: string;
}

export interface ModelToolCall extends ProviderExtras {
  type: 'tool_call';
  id: string;
  name: string;
  input: JsonObject;
  /** What the model wrote as arguments, when that is no JSON record. Such a call is not run. */
  brokenInput?: string;
  /** The output limit ended the answer within this call, behind so many characters. It is not run. */
  cutAfter?: number;
}

export type ModelPart =
  | { type: 'text'; text: string }
  | { type: 'image'; data: string; mimeType: string }
  | Thinking
  | ModelToolCall
  | { type: 'tool_result'; callId: string; parts: ModelPart[]; failed: boolean };

export interface ModelMessage {
  role: 'user' | 'assistant';
  parts: ModelPart[];
}

/** How many requests may still leave for one question. All that ask again for it share this. */
export interface Tries {
  left: number;
}

export interface ModelRequest {
  model: string;
  system: string;
  messages: ModelMessage[];
  tools: ToolDefinition[];
  thinkingEffort?: string;
  temperature?: number;
  maxTokens?: number;
  /** Without a limit only the rules of whoever asks again hold. */
  tries?: Tries;
}

export interface ModelUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
}

export type ModelEvent =
  /** Comes once, before anything else, when the provider tells these. */
  | { type: 'response'; requestId?: string; resolvedModel?: string }
  /** What takes its time before the first word; shown while it lasts. */
  | { type: 'progress'; text: string }
  /**
   * The provider refused a part of the request, which went out again without it. Where that holds
   * for all requests, a chat says it once.
   */
  | { type: 'left_out'; text: string; isToldOnce?: true }
  | { type: 'text'; text: string }
  | Thinking
  /** Complete: the engine joins pieces before it reports a call. */
  | ModelToolCall
  | { type: 'usage'; usage: ModelUsage }
  | { type: 'end'; reason: 'stop' | 'tool_calls' | 'length' | 'refusal' };

/** What a provider does not take; `size` means all pictures together, `form` that it does not say. */
export type Refused = 'pictures' | 'size' | 'tools' | 'content' | 'form';

interface ModelErrorDetails {
  /** Where the user can buy credits, when the provider names it. */
  url?: string | undefined;
  /** The credits are those of an enterprise: what the user buys does not go there. */
  isOfTeam?: boolean | undefined;
  /** How many tokens the model takes, when it names that on refusing more. */
  contextLimit?: number | undefined;
  /** Another request may go without this part. */
  refused?: Refused | undefined;
  /** The model never takes such a part, whatever is in it. */
  isLasting?: boolean | undefined;
  /** The provider has no such address or model. */
  isAbsent?: boolean | undefined;
  /** The provider wants to be asked again later, after `waitMs` when it says so. */
  isBusy?: boolean | undefined;
  waitMs?: number | undefined;
}

/** Why a model request failed, as far as callers treat failures differently. */
export class ModelError extends Error {
  readonly kind: 'sign-in' | 'credits' | 'temporary' | 'context' | 'other';
  readonly details: Readonly<ModelErrorDetails>;
  constructor(message: string, kind: ModelError['kind'], details: ModelErrorDetails = {}) {
    super(message);
    this.name = 'ModelError';
    this.kind = kind;
    this.details = details;
  }
}

/** What the user reads of a failure. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export interface ModelEngine {
  /** Fails with `ModelError`; retries are the caller's, who knows what was already shown. */
  stream(request: ModelRequest, signal: AbortSignal): AsyncIterable<ModelEvent>;
}

export interface ChosenModel {
  engine: ModelEngine;
  provider: string;
  model: string;
  contextLimit: number;
  seesImages: boolean;
  /** Leaves out what the provider refuses, for whoever writes a conversation down as one text. */
  withoutRefused?(messages: readonly ModelMessage[]): ModelMessage[];
}

export interface ProviderDirectory {
  /** Reads the provider's stored settings anew. Fails with `ModelError` `sign-in` without a key. */
  choose(provider: string, model: string): Promise<ChosenModel>;
  /** Whether there is such a provider, with or without a key. */
  has(provider: string): Promise<boolean>;
  /** The stored default, else the environment's, else the demo model. */
  defaultModel(): Promise<{ provider: string; model: string }>;
  /** The name that the user reads. */
  nameOf?(provider: string): Promise<string | undefined>;
  /** Fails when the provider does not answer now, or refuses the key. */
  check?(provider: string): Promise<void>;
}

/** One entry of `content` in a tool result, in the form of the Agent Client Protocol. */
export type ToolContent =
  | { type: 'content'; content: JsonObject }
  | { type: 'diff'; path: string; oldText: string | null; newText: string };

export interface ToolOutcome {
  content: ToolContent[];
  structured?: JsonObject;
  /** What the model reads in the place of the texts: they are too long for it. */
  forModel?: string;
  failed: boolean;
  /** It failed before the tool could begin: nobody allowed it, say, or there is no such tool. */
  notRun?: true;
  /** The user did not want it: nothing went wrong. */
  refused?: true;
  /** `_meta` of the result, passed on as `toolResultMeta`. */
  meta?: JsonObject;
  /** It started a sub-agent: windows get the outcome at once, the model waits for `report`. */
  subagent?: { id: string; report: Promise<ToolContent[]> };
}

export interface ToolNotification {
  type: 'message' | 'progress' | 'live_output' | 'platform_event';
  params: JsonObject;
}

/** Why the signal of a turn aborts that nobody has stopped. */
export const TURN_ENDED = new Error('The turn has ended.');

export interface ToolCallContext {
  sessionId: string;
  workingDir: string;
  signal: AbortSignal;
  notify(notification: ToolNotification): void;
  /**
   * The turn whose model made the call; absent when a page made it. What it holds is in
   * `ModelCallContext` of `turn/toolCalls.ts`.
   */
  turn?: object;
  /** Shows a form to the user; null when it was cancelled or nobody can answer. */
  askForm?(message: string, schema: JsonObject, requester: string): Promise<JsonObject | null>;
}

/** What a question says of the place where a call acts, which may change while the user reads. */
export interface Description {
  text: string;
  /**
   * Looks again once the user has allowed the call: answers this description, or another one to ask
   * about. Fails where the place changes too often to be asked about.
   */
  renew: () => Promise<Description>;
}

/** What a call would do that its arguments do not show. */
export interface CallInspection {
  /** The user who is asked about the call reads this. */
  warning?: string;
  /** Tells the user more, which takes too long to find out for a call that nobody is asked about. */
  describe?: () => Promise<Description>;
  /** This call changes nothing, although the tool is not marked so: another may depend on it. */
  onlyReads?: true;
  /** `smart_approve` asks although the call changes nothing. */
  isSensitive?: boolean;
  /** The call is sensitive only for this web address: one that the user wrote needs no question. */
  address?: string;
  /** The call is sensitive only for this file elsewhere, which the user may have attached. */
  file?: string;
  /** It reaches a place where keys lie: that the tool was allowed for always does not cover it. */
  reachesKeys?: true;
  /** It looks like an attack: the user is asked in every mode, whatever was allowed before. */
  isSuspect?: boolean;
  /** The tool itself shows the user the whole change and asks: no mode asks as well. */
  asksItself?: boolean;
}

export interface PromptMessage {
  role: 'user' | 'assistant';
  content: unknown;
}

/** A request that an extension has ready for the user. */
export interface ExtensionPrompt {
  name: string;
  description: string;
  arguments: { name: string; description: string; required: boolean }[];
}

/** A connected extension of one session. */
export interface ToolSource {
  tools(): ToolDefinition[];
  /** What the extension tells the model besides its tools; ask for it at the start of a turn. */
  instructions?(workingDir: string): Promise<string>;
  /** Changes nothing. Fails when the call cannot run, so that nobody is asked about it. */
  inspect?(
    name: string,
    input: JsonObject,
    workingDir: string,
    sessionId?: string,
  ): Promise<CallInspection>;
  /** Whether a call with this input would run at all. Servers of others cannot tell. */
  accepts?(name: string, input: JsonObject): boolean;
  /** `name` is the full listed name. */
  call(name: string, input: JsonObject, context: ToolCallContext): Promise<ToolOutcome>;
  readResource?(uri: string): Promise<JsonObject>;
  prompts?(): Promise<ExtensionPrompt[]>;
  /** The messages of a prompt, as the Model Context Protocol has them. */
  fillPrompt?(name: string, values: Record<string, string>): Promise<PromptMessage[]>;
  /** The user has sent a message: what follows is done for whoever is signed in now. */
  begin?(): void;
  /** Ends what runs beside this program until a tool is used again. */
  rest?(): Promise<void>;
  /** Whether a close would end something that the user has left running. */
  isBusy?(): boolean;
  close(): Promise<void>;
}

/**
 * An extension as it is stored and sent, `NimbrelExtension`; unknown fields are kept. An `mcp`
 * record has its name in `server`, so read names with `extensionName` of `config/records.ts`.
 */
export type ExtensionRecord = JsonObject & { type: string; name?: string };

/** Connects one extension; a failure keeps the system's own words. */
export type OpenExtension = (
  record: ExtensionRecord,
  session: { sessionId: string; workingDir: string },
  signal: AbortSignal,
) => Promise<ToolSource>;

/** The program at the other end of a connection, mostly a chat window. */
export interface Client {
  notify(method: string, params: unknown): void;
  /** Sends what `work` notifies in one piece, which a long conversation needs far less time for. */
  notifyAtOnce(work: () => void): void;
  /** Fails when the connection ends before the answer. */
  request(method: string, params: unknown, signal: AbortSignal): Promise<unknown>;
  /** Resolves when the client can take more, at once while it keeps up. */
  drained(): Promise<void>;
  readonly closed: AbortSignal;
}

/** Answers one method of `_nimbrel/unstable/`, named by what follows that prefix. */
export type MethodTable = Record<string, (params: JsonObject) => Promise<unknown>>;

/** The same, for methods that must know who asks, or when the asking is taken back. */
export type ClientMethodTable = Record<
  string,
  (params: JsonObject, client: Client, signal: AbortSignal) => Promise<unknown>
>;

export interface ConfigStore {
  read(key: string): Promise<unknown>;
  readAll(): Promise<JsonObject>;
  /** The value of a secret: the secret store first, then the environment. */
  secret(key: string): Promise<string | undefined>;
  /**
   * The enabled extensions by key, and those of `named` that are switched off; also those whose
   * programs this system lacks.
   */
  enabledExtensions(
    named?: readonly ExtensionRecord[],
  ): Promise<{ key: string; record: ExtensionRecord }[]>;
  /** What the user wrote in the place of a prompt template. */
  customPrompt(name: string): Promise<string | undefined>;
}
