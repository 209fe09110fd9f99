import { isObject } from '../../shared/jsonObject.ts';
import { ModelError, type JsonObject, type ModelToolCall, type Tries } from '../contracts.ts';
import type { AdaptingRequest } from './adaptingRequest.ts';
import type { Lessons } from './lessons.ts';
import { describeFailure, toModelError, type Failure } from './refusals.ts';

/** A provider's address and what every request to it carries. */
export interface Endpoint {
  /** It has no slash at its end. */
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
  tries: Tries | undefined;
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
    const text = readText(response, endpoint, signal, silence);
    const isRecord = type.startsWith('application/json');
    return {
      headers: response.headers,
      ...(isRecord ? await withoutFalseLabel(text) : { whole: false, text }),
      expectEnd: () => silence.expectEnd(),
    };
  } catch (error) {
    silence.end();
    throw explain(error, signal, silence.signal) ?? connectionError(error, endpoint.url);
  }
}

async function send(call: ModelCall, endpoint: Endpoint, signal: AbortSignal): Promise<Response> {
  for (;;) {
    if (call.tries) call.tries.left -= 1;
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
    const isTooLong = error.kind === 'context' && !failure.message.includes('max_tokens');
    const isAboutForm = failure.status < 500 && failure.status !== 429 && !isTooLong;
    const isLast = call.tries?.left === 0;
    if (!isAboutForm || isLast || !call.body.adapt(failure.message)) throw error;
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

/** Some label a stream as a record: its lines begin with the name of a field, or with nothing. */
async function withoutFalseLabel(
  text: AsyncGenerator<string>,
): Promise<Pick<ModelReply, 'whole' | 'text'>> {
  let start = '';
  while (start.trimStart().length < 'event:'.length) {
    const { value, done } = await text.next();
    if (done) break;
    start += value;
  }
  async function* all() {
    try {
      yield start;
      yield* text;
    } finally {
      await text.return(undefined);
    }
  }
  return { whole: !/^\s*(data|event|id|retry)?:/.test(start), text: all() };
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
  if (/^\s*(null)?\s*$/.test(text)) return { input: {} };
  try {
    // Some models encode the record twice.
    const inner: unknown = text.trimStart().startsWith('"') ? JSON.parse(text) : text;
    return { input: parseRecord(String(inner) || '{}') };
  } catch {
    return { input: {}, brokenInput: text.slice(0, QUOTED_LENGTH) };
  }
}

const endless = () => new ModelError('模型服务的回答过长，已停止接收。', 'other');

export const cutOff = () => new ModelError('模型的回答中断了。', 'temporary');

export async function readFailure(response: Response, endpoint: Endpoint): Promise<Failure> {
  const text = await readStart(response, FAILURE_LIMIT).catch(() => '');
  let body: unknown = text;
  try {
    body = JSON.parse(text);
  } catch {
    // A page of a proxy says nothing to the user.
    if (text.trimStart().startsWith('<')) body = '';
  }
  return describeFailure(body, response.status, endpoint, response.headers);
}

/** Finds nothing to explain in a fault of the connection. */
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
