import { createParser } from 'eventsource-parser';
import { isObject } from '../config/records.ts';
import { ModelError, type JsonObject, type ModelToolCall } from '../contracts.ts';
import type { AdaptingRequest } from './adaptingRequest.ts';
import type { Lessons } from './lessons.ts';

/** A provider's address and what every request to it carries. */
export interface Endpoint {
  /** Without a slash at its end. */
  url: string;
  key?: string | undefined;
  headers: Record<string, string>;
  /** What the user reads when the key is refused. */
  keyRefusal?: string | undefined;
}

/** An endpoint as it is asked for the answers of one model. */
export interface ModelEndpoint extends Endpoint {
  streams: boolean;
  lessons: Lessons;
}

export interface ModelCall {
  url: string;
  headers: Record<string, string>;
  body: Pick<AdaptingRequest<object>, 'text' | 'adapt' | 'accepted'>;
}

/** Holds before the first word too: local models read a long conversation for minutes. */
const SILENCE_LIMIT_MS = 290_000;
/** How long a connection may stay open behind a whole answer. */
const LAST_WORDS_MS = 1_500;
/** Pictures come on one line too; without a limit a faulty server would fill the memory. */
const LINE_LIMIT = 32_000_000;
const FAILURE_LIMIT = 100_000;
/** How much of broken arguments the model is shown again. */
const QUOTED_LENGTH = 2_000;

export interface ModelReply {
  headers: Headers;
  /** The whole answer at once instead of a stream. */
  whole: boolean;
  text: AsyncIterable<string>;
  /** The answer is there; only its numbers may still follow. */
  expectEnd(): void;
}

/** Sends a request; every failure but the caller's own abort is a `ModelError`. */
export async function callModel(
  call: ModelCall,
  endpoint: Endpoint,
  signal: AbortSignal,
): Promise<ModelReply> {
  const silence = watchSilence(signal);
  try {
    const response = await send(call, endpoint, silence.signal);
    const type = response.headers.get('content-type') ?? '';
    if (type.startsWith('text/html')) throw notAnInterface(endpoint.url);
    return {
      headers: response.headers,
      whole: type.startsWith('application/json'),
      text: readText(response, endpoint, signal, silence),
      expectEnd: () => silence.expectEnd(),
    };
  } catch (error) {
    silence.end();
    throw explain(error, signal, silence.signal) ?? connectionError(error, endpoint.url);
  }
}

async function send(call: ModelCall, endpoint: Endpoint, signal: AbortSignal): Promise<Response> {
  for (;;) {
    const response = await fetch(call.url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...call.headers, ...endpoint.headers },
      body: call.body.text,
      // A redirect could carry the key to another server.
      redirect: 'manual',
      signal,
    });
    if (response.ok) {
      await call.body.accepted();
      return response;
    }
    const failure = await readFailure(response, endpoint);
    const error = toModelError(failure);
    const isAboutForm = failure.status < 500 && failure.status !== 429 && error.kind !== 'context';
    if (!isAboutForm || !call.body.adapt(failure.message)) throw error;
  }
}

async function* readText(
  response: Response,
  endpoint: Endpoint,
  signal: AbortSignal,
  silence: ReturnType<typeof watchSilence>,
): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let lineLength = 0;
  try {
    for await (const bytes of response.body ?? []) {
      silence.broken();
      const piece = decoder.decode(bytes, { stream: true });
      const lineEnd = piece.lastIndexOf('\n');
      lineLength = lineEnd < 0 ? lineLength + piece.length : piece.length - lineEnd - 1;
      if (lineLength > LINE_LIMIT) throw endless();
      yield piece;
    }
    yield decoder.decode();
  } catch (error) {
    const { host } = new URL(endpoint.url);
    const broken = new ModelError(
      `与模型服务 ${host} 的连接中断了。发送“继续”可以接着做。`,
      'temporary',
    );
    throw explain(error, signal, silence.signal) ?? broken;
  } finally {
    silence.end();
  }
}

function watchSilence(signal: AbortSignal) {
  const silent = new AbortController();
  let timer = setTimeout(() => silent.abort(), SILENCE_LIMIT_MS);
  return {
    signal: AbortSignal.any([signal, silent.signal]),
    broken: () => timer.refresh(),
    end: () => clearTimeout(timer),
    expectEnd() {
      clearTimeout(timer);
      timer = setTimeout(() => silent.abort(), LAST_WORDS_MS);
    },
  };
}

/** The data of each server-sent event, up to the end mark. */
export async function* readEvents(text: AsyncIterable<string>): AsyncGenerator<string> {
  const events: string[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(data) });
  for await (const piece of text) {
    parser.feed(piece);
    yield* events.splice(0);
  }
  // Some servers leave out the blank line behind the last event.
  parser.feed('\n\n');
  yield* events;
}

/** The lines of a stream that sends one record a line. */
export async function* readLines(text: AsyncIterable<string>): AsyncGenerator<string> {
  let rest = '';
  for await (const piece of text) {
    // A long line is put together once, not searched again with each piece.
    const [end = '', ...lines] = piece.split('\n');
    rest += end;
    if (lines.length === 0) continue;
    const whole = [rest, ...lines.slice(0, -1)];
    rest = lines.at(-1) ?? '';
    yield* whole.filter((line) => line.trim() !== '');
  }
  if (rest.trim() !== '') yield rest;
}

export async function readWhole(text: AsyncIterable<string>): Promise<string> {
  let whole = '';
  for await (const piece of text) {
    whole += piece;
    if (whole.length > LINE_LIMIT) throw endless();
  }
  return whole;
}

async function readStart(response: Response, limit: number): Promise<string> {
  const decoder = new TextDecoder();
  let start = '';
  for await (const bytes of response.body ?? []) {
    start += decoder.decode(bytes, { stream: true });
    if (start.length > limit) break;
  }
  return start;
}

export function parseRecord(text: string): JsonObject {
  try {
    const value: unknown = JSON.parse(text);
    if (isObject(value)) return value;
  } catch {
    // Answered below.
  }
  throw new ModelError('模型服务的回答无法识别。', 'temporary');
}

type Arguments = Pick<ModelToolCall, 'input' | 'brokenInput' | 'cutAfter'>;

/** What a model wrote as a tool's arguments; it may leave out the empty record. */
export function readArguments(text: string, isCut = false): Arguments {
  if (isCut) return { input: {}, cutAfter: text.length };
  try {
    return { input: text.trim() === '' ? {} : parseRecord(text) };
  } catch {
    return { input: {}, brokenInput: text.slice(0, QUOTED_LENGTH) };
  }
}

const endless = () => new ModelError('模型服务的回答过长，已停止接收。', 'other');

export const cutOff = () => new ModelError('模型的回答中断了。', 'temporary');

interface Failure {
  status: number;
  message: string;
  code: string;
  /** The size of the context, where it stands beside the message. */
  contextSize?: unknown;
  url?: string | undefined;
  keyRefusal?: string | undefined;
}

export async function readFailure(response: Response, endpoint: Endpoint): Promise<Failure> {
  const text = await readStart(response, FAILURE_LIMIT).catch(() => '');
  let body: unknown = text;
  try {
    body = JSON.parse(text);
  } catch {
    // A page of a proxy says nothing to the user.
    if (text.trimStart().startsWith('<')) body = '';
  }
  return describeFailure(body, response.status, endpoint);
}

/** Reads the forms in which providers put errors, also those that arrive inside a stream. */
export function describeFailure(body: unknown, status: number, endpoint: Endpoint): Failure {
  const record = Array.isArray(body) ? (body[0] as unknown) : body;
  const error = isObject(record) ? (record['error'] ?? record) : record;
  const details: JsonObject = isObject(error) ? error : { message: error };
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const code = details['code'];
  return {
    status: typeof code === 'number' && code >= 400 ? code : status,
    message: withoutKeys(reasonIn(details), endpoint).slice(0, 600),
    contextSize: details['n_ctx'],
    code: `${text(code)} ${text(details['type'])}`,
    url: text(details['url']).startsWith('https://') ? text(details['url']) : undefined,
    keyRefusal: endpoint.keyRefusal,
  };
}

/** The reason may be a text, a record, a list of refused fields, or that of the provider behind. */
function reasonIn(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return [...new Set(value.map(reasonIn))].filter(Boolean).join('; ');
  if (!isObject(value)) return '';
  const { message, detail, msg, loc, metadata } = value;
  const field = Array.isArray(loc) ? loc.join('.') : '';
  const passedOn = isObject(metadata) ? metadata['raw'] : '';
  return [field, message ?? detail ?? msg, passedOn].map(reasonIn).filter(Boolean).join(': ');
}

/** Providers quote the refused key in their answers. */
function withoutKeys(message: string, endpoint: Endpoint): string {
  const secrets = [endpoint.key ?? '', ...Object.values(endpoint.headers)].filter(
    (secret) => secret.length >= 6,
  );
  const plain = secrets.reduce((text, secret) => text.replaceAll(secret, '•••'), message);
  return plain.replace(/\b(sk-|Bearer )[\w*.-]+/g, '$1•••');
}

const noCredits =
  /insufficient_?(user_)?(quota|balance|credits)|积分不足|额度不足|余额不足|not enough quota|credit balance is too low/i;
/** How providers say that a request is too long; the group is the limit, where they name it. */
const tooLong: readonly RegExp[] = [
  /maximum (?:context|prompt) length(?: is (\d+))?/i,
  /(\d+) maximum context length/i,
  /(?:prompt|input) is too long(?:: \d+ tokens > (\d+))?/i,
  /range of input length should be(?: \[\d+, ?(\d+))?/i,
  /exceeded model token limit(?:: (\d+))?/i,
  /input token count.*exceeds the maximum(?: number of tokens allowed \(?(\d+))?/i,
  /exceeds the available context size(?: \((\d+))?/i,
  /prompt exceeds max length|prompt ?超长/i,
  /context.?length|context (?:window|limit)|maximum context|exceed.context.size/i,
];
/** A smaller number in such a sentence is something else. */
const SMALLEST_CONTEXT = 1_000;
const passing = /overloaded|rate_limit|server_error|api_error|timeout/i;

const KEY_REFUSED = '模型服务没有接受 API Key，它可能填错了或已失效。';

export function toModelError(failure: Failure): ModelError {
  const { status, message, code, url, keyRefusal = KEY_REFUSED } = failure;
  const all = `${code} ${message}`;
  if (status === 402 || noCredits.test(all)) {
    const reason = message.replace(/[。.]$/, '') || '模型服务的额度已用完';
    const wayOut = '充值后可以继续，也可以在“设置 → 模型”中换用其他模型服务。';
    return new ModelError(`${reason}。${wayOut}`, 'credits', { url });
  }
  if (status === 401) {
    return new ModelError(keyRefusal, 'sign-in');
  }
  if (tooLong.some((words) => words.test(all))) {
    const named = [...tooLong.map((words) => words.exec(all)?.[1]), failure.contextSize];
    const contextLimit = named.map(Number).find((tokens) => tokens >= SMALLEST_CONTEXT);
    return new ModelError('对话太长，超出了模型的上下文。', 'context', { contextLimit });
  }
  if (status >= 300 && status < 400) {
    return new ModelError('模型服务的地址会跳转到别处，请填写最终地址。', 'other');
  }
  const reason = message ? `：${message}` : '。';
  if (status === 404) {
    return new ModelError(`模型服务没有这个地址或模型（404）${reason}`, 'other');
  }
  const temporary = status === 408 || status === 429 || status >= 500 || passing.test(code);
  const text = `模型服务返回错误（${status}）${reason}`;
  return new ModelError(text, temporary ? 'temporary' : 'other');
}

/** Nothing for a fault of the connection. */
function explain(error: unknown, caller: AbortSignal, any: AbortSignal): unknown {
  if (caller.aborted) return caller.reason;
  if (error instanceof ModelError) return error;
  // Whoever waited for minutes is told, not kept waiting for another try.
  if (any.aborted) return new ModelError('模型服务长时间没有响应。', 'other');
  return undefined;
}

const untrusted = /CERT|TLS|SSL|SIGNATURE/;

/** What the system's codes mean to a user. */
const connectionFaults: readonly [RegExp, string][] = [
  [/REFUSED/, '那里没有服务在运行，请检查地址和端口'],
  [/ENOTFOUND|EAI_AGAIN/, '找不到这个地址，请检查地址和网络'],
  [/TIMEDOUT|TIMEOUT/, '连接超时，请检查地址和网络'],
  [untrusted, '对方的证书不可信'],
  [/UNREACH|ENETDOWN/, '网络不通'],
];

export function connectionError(error: unknown, url: string): ModelError {
  const cause = error instanceof Error ? error.cause : undefined;
  const code = cause instanceof Error && 'code' in cause ? String(cause.code) : '';
  const fault = connectionFaults.find(([codes]) => codes.test(code))?.[1] ?? '请检查地址和网络';
  const text = `无法连接模型服务 ${new URL(url).host}：${fault}。`;
  return new ModelError(text, untrusted.test(code) ? 'other' : 'temporary');
}

/** The address belongs to a web site, or to another part of the provider's. */
export function notAnInterface(url: string): ModelError {
  const { host } = new URL(url);
  return new ModelError(`${host} 返回的不是模型服务的回答，请检查 API 地址。`, 'other');
}
