/*
 * Asks a chat completions service for an answer and turns the reply, whole or as server events,
 * into model events. The engine sends a body that openAiBody writes from the learned habits, then
 * feeds the records to one Answer. That object yields thinking and text at once, but gathers tool
 * calls, signed reasoning, usage and the end reason, because these may arrive in pieces or late.
 * Its finish method gives them out, so it has to run last, and it throws if the answer never
 * became complete.
 */
import { randomUUID } from 'node:crypto';
import { readServerEvents } from '../../shared/serverEvents.ts';
import { isObject } from '../../shared/jsonObject.ts';
import {
  ModelError,
  type JsonObject,
  type ModelEngine,
  type ModelEvent,
  type ModelUsage,
} from '../contracts.ts';
import { AdaptingRequest } from './adaptingRequest.ts';
import { FRESH_START } from './freshStart.ts';
import {
  callModel,
  cutOff,
  parseRecord,
  readArguments,
  readWhole,
  type Endpoint,
  type ModelEndpoint,
  type ModelReply,
} from './modelCall.ts';
import { addCallPiece, type OpenCall } from './openAiCalls.ts';
import { losesEffort, openAiBody, openAiRules, type OpenAiHabits } from './openAiRequest.ts';
import { describeFailure, toModelError, WITHIN_ANSWER } from './refusals.ts';
import { toolNameReader } from './toolNames.ts';

export interface OpenAiEndpoint extends ModelEndpoint {
  chatUrl: string;
  /** The provider gets its own reasoning back with the conversation. */
  preservesThinking: boolean;
}

const EFFORT_LOST: ModelEvent = {
  type: 'left_out',
  text: '当前模型在这个模型服务中使用工具时不能思考，所选的思考强度没有生效。',
  isToldOnce: true,
};

/** The chat completions form that most providers offer. */
export function openAiEngine(endpoint: OpenAiEndpoint): ModelEngine {
  // Only this exact host starts with the newer limit field. Another one starts with max_tokens and
  // can learn the newer name from a refusal, through openAiRules.
  const official = new URL(endpoint.chatUrl).hostname === 'api.openai.com';
  const usual: OpenAiHabits = {
    withoutReasoning: !endpoint.preservesThinking,
    ...(official && { limitField: 'max_completion_tokens' }),
  };
  return {
    async *stream(request, signal) {
      const headers: Record<string, string> = {};
      if (endpoint.key) headers['Authorization'] = `Bearer ${endpoint.key}`;
      const write = (habits: OpenAiHabits) => openAiBody(request, endpoint.streams, habits);
      const body = new AdaptingRequest(write, openAiRules, endpoint.lessons, usual);
      const call = { url: endpoint.chatUrl, headers, body, tries: request.tries };
      const reply = await callModel(call, endpoint, signal);
      // The habits are read after the call, since a refusal during it can teach new ones.
      if (body.habits.withoutOldSignatures) yield FRESH_START;
      if (losesEffort(request, body.habits)) yield EFFORT_LOST;
      const answer = new Answer(toolNameReader(request.tools), reply.headers, endpoint);
      if (reply.whole) yield* answer.readWhole(parseRecord(await readWhole(reply.text)));
      else yield* readStream(reply, answer);
      yield* answer.finish();
    },
  };
}

/**
 * Reading goes on after a finish reason, because usage may follow in a later event. If the events
 * run out with neither a finish reason nor [DONE], complete stays false and finish throws.
 */
async function* readStream(reply: ModelReply, answer: Answer): AsyncGenerator<ModelEvent> {
  try {
    for await (const data of readServerEvents(reply.text)) {
      if (data === '[DONE]') {
        answer.complete = true;
        return;
      }
      yield* answer.read(parseRecord(data));
      if (answer.complete) reply.expectEnd();
    }
  } catch (error) {
    // The answer was there; only the numbers behind it are lost.
    if (!(error instanceof ModelError) || !answer.complete) throw error;
  }
}

/** Joins the pieces of one answer. */
class Answer {
  complete = false;
  readonly #toolName: (name: string) => string;
  readonly #headers: Headers;
  readonly #endpoint: Endpoint;
  /**
   * Arguments are streamed in fragments, so calls wait here until finish can read them as a whole.
   */
  readonly #calls: OpenCall[] = [];
  /** Signed or encrypted reasoning, which gateways want back. */
  readonly #details: JsonObject[] = [];
  #extraContent: unknown;
  /**
   * Moves from absent to empty when reasoning_content is an empty string, and to said with the
   * first thinking event, where it stays. Only empty makes #unseen yield a blank thought, so that
   * toReasoning can send the empty field back.
   */
  #reasoning: 'absent' | 'empty' | 'said' = 'absent';
  #introduced = false;
  #hasPieces = false;
  #usage: ModelUsage | undefined;
  /**
   * Holds for an answer that gives no reason of its own, such as one closed by [DONE] alone.
   */
  #reason = 'stop';

  constructor(toolName: (name: string) => string, headers: Headers, endpoint: Endpoint) {
    this.#toolName = toolName;
    this.#headers = headers;
    this.#endpoint = endpoint;
  }

  /** An answer in one piece is complete, whatever it gives as the reason for its end. */
  *readWhole(record: JsonObject): Generator<ModelEvent> {
    yield* this.read(record);
    const isAnswer = Array.isArray(record['choices']) && isObject(record['choices'][0]);
    // A record that is no answer may say why.
    const failure = describeFailure(record, 400, this.#endpoint);
    // Without a choice and without a message nothing is thrown here, but complete stays false, so
    // finish reports the answer as cut off.
    if (!isAnswer && failure.message) throw toModelError(failure);
    this.complete ||= isAnswer;
  }

  *read(record: JsonObject): Generator<ModelEvent> {
    const failure = findFailure(record);
    // Thrown before the response event, so a failure in the first record yields no events.
    if (failure) throw toModelError(describeFailure(failure, WITHIN_ANSWER, this.#endpoint));
    if (!this.#introduced) {
      this.#introduced = true;
      yield responseEvent(this.#headers, record['model']);
    }
    // Read before the choice, as a record with usage may have no choices. A later usage replaces
    // the earlier one: 10 and then 25 output tokens count as 25, not 35.
    if (isObject(record['usage'])) this.#usage = readUsage(record['usage']);
    const choice: unknown = Array.isArray(record['choices']) ? record['choices'][0] : undefined;
    if (!isObject(choice)) return;
    // Some say the whole answer again at the end of its pieces.
    const delta = choice['delta'] ?? (this.#hasPieces ? undefined : choice['message']);
    // After the pieces "Hel" and "lo", a closing message "Hello" is passed over. An answer in one
    // piece has no delta, so its message is read.
    this.#hasPieces ||= isObject(choice['delta']);
    if (isObject(delta)) yield* this.#readDelta(delta);
    if (typeof choice['finish_reason'] === 'string' && choice['finish_reason']) {
      this.#reason = choice['finish_reason'];
      this.complete = true;
    }
  }

  *#readDelta(delta: JsonObject): Generator<ModelEvent> {
    const { reasoning_content: usual, reasoning: other } = delta;
    if (usual === '' && this.#reasoning === 'absent') this.#reasoning = 'empty';
    for (const event of [...readReasoning(usual, other), ...readContent(delta)]) {
      if (event.type === 'thinking') this.#reasoning = 'said';
      yield event;
    }
    for (const piece of records(delta['tool_calls'])) addCallPiece(this.#calls, piece);
    for (const piece of records(delta['reasoning_details'])) addDetail(this.#details, piece);
    this.#extraContent = delta['extra_content'] ?? this.#extraContent;
  }

  /** What nobody reads but the provider, when it comes back. */
  *#unseen(): Generator<ModelEvent> {
    if (this.#reasoning === 'empty') yield { type: 'thinking', text: '' };
    const fields = {
      ...(this.#details.length > 0 && { reasoning_details: this.#details }),
      ...(isObject(this.#extraContent) && { extra_content: this.#extraContent }),
    };
    // toAnswer looks for these under extras.fields and spreads the last such set into the
    // assistant message. With no form among the extras, toReasoning does not take the part for
    // reasoning text.
    if (Object.keys(fields).length > 0) yield { type: 'thinking', text: '', extras: { fields } };
  }

  *finish(): Generator<ModelEvent> {
    // A reason such as network_error does set complete, yet it still counts as a broken answer.
    if (!this.complete || halfAnswers.test(this.#reason)) throw cutOff();
    yield* this.#unseen();
    const calls = this.#calls;
    // The last call of an answer that ran out of room is not whole.
    const cut = endReason(this.#reason, false) === 'length' ? calls.at(-1) : undefined;
    // A cut call without a name cannot be run, so it is dropped. One with a name stays, and
    // readArguments is told that its input was cut.
    if (cut?.name === '') calls.pop();
    for (const call of calls) {
      // A call without an id gets a new one, since its result must be able to refer to it.
      const { id, name, input, extras } = call;
      yield {
        type: 'tool_call',
        id: id || randomUUID(),
        name: this.#toolName(name),
        ...readArguments(input, call === cut),
        ...(Object.keys(extras).length > 0 && { extras }),
      };
    }
    if (this.#usage) yield { type: 'usage', usage: this.#usage };
    yield { type: 'end', reason: endReason(this.#reason, calls.length > 0) };
  }
}

/** Errors that come as an answer: beside it, within it, or as a number of the maker's own. */
function findFailure(record: JsonObject): unknown {
  const { error, base_resp: state, x_groq: more, choices } = record;
  if (error) return record;
  // A status_code of 0 is falsy and so does not count as a failure.
  if (isObject(state) && state['status_code']) return state;
  if (isObject(more) && more['error']) return more;
  const choice: unknown = Array.isArray(choices) ? choices[0] : undefined;
  return isObject(choice) && choice['error'] ? choice : undefined;
}

/** Reasons for an end before the end. */
const halfAnswers = /^(insufficient_system_resource|network_error|error)$|malformed_function_call/i;

/**
 * Gives an empty list for anything but an array and drops entries that are not objects, so callers
 * can loop without checks.
 */
const records = (list: unknown) => (Array.isArray(list) ? list.filter(isObject) : []);

function readReasoning(usual: unknown, other: unknown): ModelEvent[] {
  // The first field wins when both have text, so a thought sent under two names is not doubled.
  // Only the other field gets a form, which lets toReasoning send it back under the same name.
  if (typeof usual === 'string' && usual) return [{ type: 'thinking', text: usual }];
  if (typeof other !== 'string' || !other) return [];
  return [{ type: 'thinking', text: other, extras: { form: 'reasoning' } }];
}

/** A text, or a list of texts and thoughts. */
function readContent({ content, refusal }: JsonObject): ModelEvent[] {
  const pieces = Array.isArray(content) ? records(content) : [{ text: content || refusal }];
  return pieces.flatMap((piece): ModelEvent[] => {
    const thinking = textIn(piece['thinking']);
    if (thinking) return [{ type: 'thinking', text: thinking, extras: { form: 'list' } }];
    const text = textIn(piece['text']);
    return text ? [{ type: 'text', text }] : [];
  });
}

/**
 * Goes down through nested lists: [{text: 'a'}, {text: [{text: 'b'}]}] gives 'ab'. Other values
 * give an empty text.
 */
function textIn(value: unknown): string {
  if (typeof value === 'string') return value;
  return records(value)
    .map(({ text }) => textIn(text))
    .join('');
}

/** The text of a detail comes in pieces, its signature with the last one. */
function addDetail(details: JsonObject[], piece: JsonObject): void {
  const last = details.at(-1);
  const isSame = last && last['type'] === piece['type'] && last['index'] === piece['index'];
  // A piece with data stands alone, and a signature closes the detail before it, so neither is
  // merged.
  if (!isSame || 'data' in piece || last['signature']) {
    details.push({ ...piece });
    return;
  }
  for (const [field, value] of Object.entries(piece)) {
    const isText = field === 'text' || field === 'summary';
    // Texts are joined, while other fields take the newer value unless it is null or undefined.
    // The text 'ab', then 'c' with a signature, becomes one signed detail with 'abc'.
    last[field] = isText ? textIn(last[field]) + textIn(value) : (value ?? last[field]);
  }
}

/** Gateways may pass on the words of the maker, such as Gemini's. */
const fullAnswers = /^(length|model_length|max_tokens|model_context_window_exceeded)$/i;
const refusedAnswers =
  /^(sensitive|refusal|recitation|blocklist|spii)$|^content_filter|safety|prohibited_content/i;

/**
 * The order decides: MAX_TOKENS gives length even when there are calls, and SAFETY gives refusal.
 * An unknown reason falls through to tool_calls or stop.
 */
function endReason(reason: string, calls: boolean) {
  if (fullAnswers.test(reason)) return 'length';
  if (refusedAnswers.test(reason)) return 'refusal';
  return calls ? 'tool_calls' : 'stop';
}

/**
 * The order is the precedence; responseEvent takes the first header that is not empty.
 */
const requestIdHeaders = [
  'x-orvane-request-id',
  'x-request-id',
  'request-id',
  'x-oneapi-request-id',
];

export function responseEvent(headers: Headers, model: unknown): ModelEvent {
  const requestId = requestIdHeaders.map((name) => headers.get(name)).find(Boolean);
  return {
    type: 'response',
    ...(requestId && { requestId }),
    ...(typeof model === 'string' && model && { resolvedModel: model }),
  };
}

function readUsage(usage: JsonObject): ModelUsage {
  const details = usage['prompt_tokens_details'];
  // The flat field is read only when there is no details object. Cached tokens stay part of
  // inputTokens here, and costOf takes them out again.
  const cached = isObject(details) ? details['cached_tokens'] : usage['prompt_cache_hit_tokens'];
  return {
    inputTokens: count(usage['prompt_tokens']),
    outputTokens: count(usage['completion_tokens']),
    ...(typeof cached === 'number' && { cacheReadTokens: cached }),
  };
}

/**
 * Rounds 12.6 to 13 and turns negative, missing or non-numeric values into 0.
 */
export function count(value: unknown): number {
  return typeof value === 'number' && value > 0 ? Math.round(value) : 0;
}
