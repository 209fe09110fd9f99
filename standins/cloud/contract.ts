import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Account, ApiToken, CloudState } from './state.ts';
import type { FileStore } from './fileStore.ts';
import type { OfficeLink } from './office/officePage.ts';
import type { PendingScan } from './channels/scans.ts';
import type { Run } from './phone/conversations.ts';
import type { Upload } from './uploads.ts';

/** A real provider that answers in place of the demonstration model. */
export interface Upstream {
  /** The address of its interface, up to and with `/v1`. */
  url: string;
  key: string;
  /** The published name of each model, and the provider's own. */
  models: { [alias: string]: string };
  /** Memory extraction and sub-agents ask on their own, so a day has an end. */
  dailyTokens: number;
}

/** One piece of an answer, in the form of a streamed `delta`. */
export interface Delta {
  content?: string;
  reasoning_content?: string;
  tool_calls?: (ToolCall & { index: number; type: 'function' })[];
}

interface ToolCall {
  id: string;
  function: { name: string; arguments: string };
}

export interface ChatCall {
  model: string;
  /** How much to think; empty for the model's own habit. */
  effort: string;
  messages: ChatMessage[];
  tools: { function: { name: string; parameters?: unknown } }[];
  signal: AbortSignal;
}

export interface ChatMessage {
  role: string;
  content: string | { type: string; text?: string }[] | null;
  tool_call_id?: string;
  tool_calls?: ToolCall[];
}

export function textOfMessage({ content }: ChatMessage): string {
  if (!Array.isArray(content)) return content ?? '';
  return content.map((part) => part.text ?? '').join('');
}

/** What a route knows of the service it belongs to. */
export interface Service {
  state: CloudState;
  files: FileStore;
  origin: () => string;
  now: () => number;
  playPhone: boolean;
  /** Without it, orders are paid offline and checked by hand. */
  wechatPay: boolean;
  automaticNotice: boolean;
  upstream: Upstream | null;
  /** Further names under which the demonstration model answers. */
  extraModels: string[];
  /** Uploads under way, keyed by id; a restart forgets them. */
  uploads: Map<string, Upload>;
  officeLinks: Map<string, OfficeLink>;
  /** Authorisations by scan that have begun, by the code in the address of their page. */
  scans: Map<string, PendingScan>;
  /** Turns of conversations on the phone, by id; a restart ends them. */
  phoneRuns: Map<string, Run>;
}

export interface CloudRequest {
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  body: { [key: string]: unknown };
  /** The bytes of the body. */
  size: number;
  /** The signed-in account, on routes that ask for an access token. */
  account: Account;
  /** The access token or dedicated key itself. */
  bearer: string;
  token: ApiToken | null;
  /** Ends when the caller goes away. */
  signal: AbortSignal;
}

export type Answer =
  | { json: unknown; status?: number; headers?: { [name: string]: string } }
  | { bytes: Buffer; type: string }
  | { stream: (response: ServerResponse) => Promise<void> };

export interface Route {
  method: 'GET' | 'POST' | 'PUT';
  path: RegExp;
  /** `access` takes an access token, `key` the dedicated key, `control` the key of this run. */
  credential: 'none' | 'access' | 'key' | 'control';
  answer: (request: CloudRequest) => Answer | Promise<Answer>;
}

export type Data = { [key: string]: unknown };

/** The actions behind `POST /orvane/<area>`; what one returns is the `data` of the answer. */
export type Area = { [action: string]: (request: CloudRequest, data: Data) => unknown };

/** A refusal whose text the user reads. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string | undefined;
  constructor(status: number, message: string, code?: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

export const ok = (data: unknown): Answer => ({ json: { success: true, data } });

/** A value of a request's body as text; anything else counts as missing. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export const estimateTokens = (said: unknown): number =>
  Math.ceil(JSON.stringify(said ?? '').length / 4);

export const streamHeaders = (requestId: string) => ({
  'Content-Type': 'text/event-stream; charset=utf-8',
  'Cache-Control': 'no-store',
  'X-Orvane-Request-Id': requestId,
});
