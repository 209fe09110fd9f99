/*
 * Streams a model's answer from the Messages API as the engine's own events. The request goes out
 * through an `AdaptingRequest`, and the reply comes back either whole or as server events. A whole
 * reply is first turned into the same events, so both ways lead through one `Answer`. That object
 * passes text and thinking on at once, but collects the input of a tool call until the block is
 * over. `finish` must come last, as it closes the open call and reports usage and the reason for
 * the end.
 */
import { readServerEvents } from '../../shared/serverEvents.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { ModelError, type JsonObject, type ModelEngine, type ModelEvent } from '../contracts.ts';
import { AdaptingRequest } from './adaptingRequest.ts';
import { anthropicBody, anthropicRules, type AnthropicHabits } from './anthropicRequest.ts';
import { FRESH_START, NOT_THINKING } from './freshStart.ts';
import {
  callModel,
  cutOff,
  parseRecord,
  readArguments,
  readWhole,
  type Endpoint,
  type ModelEndpoint,
} from './modelCall.ts';
import { count, responseEvent } from './openai.ts';
import { describeFailure, toModelError, WITHIN_ANSWER } from './refusals.ts';
import { toolNameReader } from './toolNames.ts';

export interface AnthropicEndpoint extends ModelEndpoint {
  messagesUrl: string;
}

export const ANTHROPIC_VERSION = '2023-06-01';

export function anthropicEngine(endpoint: AnthropicEndpoint): ModelEngine {
  return {
    async *stream(request, signal) {
      const headers: Record<string, string> = { 'anthropic-version': ANTHROPIC_VERSION };
      if (endpoint.key) headers['x-api-key'] = endpoint.key;
      const write = (habits: AnthropicHabits) => anthropicBody(request, endpoint.streams, habits);
      const body = new AdaptingRequest(write, anthropicRules, endpoint.lessons, {});
      const call = { url: endpoint.messagesUrl, headers, body, tries: request.tries };
      const reply = await callModel(call, endpoint, signal);
      // The habits are read after the call, because a refusal may have changed them since the
      // request was first written.
      if (body.habits.withoutOldThinking) yield FRESH_START;
      if (body.habits.notThinking) yield NOT_THINKING;
      const answer = new Answer(toolNameReader(request.tools), reply.headers, endpoint);
      if (reply.whole) {
        const message = parseRecord(await readWhole(reply.text));
        for (const event of toEvents(message)) yield* answer.read(event);
        return yield* answer.finish();
      }
      try {
        for await (const data of readServerEvents(reply.text)) {
          yield* answer.read(parseRecord(data));
          // Stops at `message_stop` without waiting for the connection to close.
          if (answer.ended) break;
          if (answer.complete) reply.expectEnd();
        }
      } catch (error) {
        // Once the stop reason is known, a `ModelError` costs nothing of the answer and is
        // dropped. Before that, or for an error of another kind, the stream fails.
        if (!(error instanceof ModelError) || !answer.complete) throw error;
      }
      yield* answer.finish();
    },
  };
}

/** A whole message as the events in which it would have been streamed. */
function toEvents(message: JsonObject): JsonObject[] {
  // `read` turns this into a thrown error, just as it does within a stream.
  if (message['type'] === 'error') return [message];
  const blocks = Array.isArray(message['content']) ? message['content'].filter(isObject) : [];
  const { stop_reason, usage } = message;
  return [
    { type: 'message_start', message },
    ...blocks.flatMap((block) => {
      // Fields that a block lacks give deltas without a text, which `#add` ignores. Text needs no
      // delta, since `#open` already takes it from the block. A tool input such as { path: 'a' }
      // becomes the text {"path":"a"}, which is read back when the call closes.
      const { thinking, signature, input } = block;
      const deltas = [
        { type: 'thinking_delta', thinking },
        { type: 'signature_delta', signature },
        ...(input ? [{ type: 'input_json_delta', partial_json: JSON.stringify(input) }] : []),
      ];
      return [
        { type: 'content_block_start', content_block: block },
        ...deltas.map((delta) => ({ type: 'content_block_delta', delta })),
      ];
    }),
    { type: 'message_delta', delta: { stop_reason }, usage },
  ];
}

/** Joins the blocks of one answer. */
class Answer {
  /** The reason for the end is known, so nothing of the answer is missing. */
  complete = false;
  /**
   * Set by `message_stop`, which follows the stop reason; `complete` alone does not end the
   * reading.
   */
  ended = false;
  readonly #toolName: (name: string) => string;
  readonly #headers: Headers;
  readonly #endpoint: Endpoint;
  /** Known to be whole only when another block or the end of the answer follows. */
  #openCall: { id: string; name: string; input: string } | undefined;
  /**
   * Decides between `tool_calls` and `stop`, so it must be set before the reason is given out.
   */
  #hasCalled = false;
  #usage: JsonObject = {};
  #reason = '';

  constructor(toolName: (name: string) => string, headers: Headers, endpoint: Endpoint) {
    this.#toolName = toolName;
    this.#headers = headers;
    this.#endpoint = endpoint;
  }

  *read(event: JsonObject): Generator<ModelEvent> {
    switch (event['type']) {
      case 'message_start': {
        const message = isObject(event['message']) ? event['message'] : {};
        this.#count(message['usage']);
        yield responseEvent(this.#headers, message['model']);
        return;
      }
      case 'content_block_start':
        if (isObject(event['content_block'])) yield* this.#open(event['content_block']);
        return;
      case 'content_block_delta':
        if (isObject(event['delta'])) yield* this.#add(event['delta']);
        return;
      case 'message_delta': {
        this.#count(event['usage']);
        const reason = isObject(event['delta']) ? event['delta']['stop_reason'] : undefined;
        // Without a stop reason the event brings usage at most, and the answer stays incomplete.
        if (typeof reason !== 'string') return;
        this.#reason = reason;
        this.complete = true;
        return;
      }
      case 'message_stop':
        this.ended = true;
        return;
      case 'error':
        throw toModelError(describeFailure(event, WITHIN_ANSWER, this.#endpoint));
    }
  }

  *#open(block: JsonObject): Generator<ModelEvent> {
    // Another block has begun, so the input of the call before it is whole.
    yield* this.#closeCall(false);
    const { type, text, id, name } = block;
    if (type === 'text' && typeof text === 'string' && text) yield { type: 'text', text };
    if (type === 'redacted_thinking')
      yield { type: 'thinking', text: '', extras: { redacted: block['data'] } };
    // The input starts empty even if the block carries one; its text comes through the deltas that
    // follow.
    if (type === 'tool_use') this.#openCall = { id: String(id), name: String(name), input: '' };
  }

  *#closeCall(isCut: boolean): Generator<ModelEvent> {
    if (!this.#openCall) return;
    const { id, name, input } = this.#openCall;
    // Cleared before the event goes out, so that a call is given out once, although both the next
    // block and `finish` ask for it.
    this.#openCall = undefined;
    this.#hasCalled = true;
    yield { type: 'tool_call', id, name: this.#toolName(name), ...readArguments(input, isCut) };
  }

  *#add(delta: JsonObject): Generator<ModelEvent> {
    const { type, text, thinking, signature, partial_json: input } = delta;
    if (type === 'text_delta' && typeof text === 'string') yield { type: 'text', text };
    if (type === 'thinking_delta' && typeof thinking === 'string') {
      yield { type: 'thinking', text: thinking };
    }
    if (type === 'signature_delta' && typeof signature === 'string') {
      yield { type: 'thinking', text: '', signature };
    }
    // The pieces may break anywhere within the JSON, so they are joined here and parsed only by
    // `#closeCall`.
    if (type === 'input_json_delta' && this.#openCall) this.#openCall.input += String(input);
  }

  #count(usage: unknown): void {
    // Later counts replace earlier ones instead of adding to them. With 10 input and 1 output
    // tokens at the start and 25 output tokens at the end, the result is 10 and 25, not 26.
    if (isObject(usage)) this.#usage = { ...this.#usage, ...usage };
  }

  *finish(): Generator<ModelEvent> {
    // A stream that closed without a stop reason is an error, even if text has already been passed
    // on.
    if (!this.complete) throw cutOff();
    // The last call of an answer that ran out of room is not whole.
    yield* this.#closeCall(this.#endReason() === 'length');
    const cacheReadTokens = count(this.#usage['cache_read_input_tokens']);
    const cacheWriteTokens = count(this.#usage['cache_creation_input_tokens']);
    const fresh = count(this.#usage['input_tokens']);
    if (fresh + cacheReadTokens + cacheWriteTokens > 0) {
      // The API counts cached tokens apart from `input_tokens`: 5 fresh, 100 read and 20 written
      // make 125. If all three are zero, no usage is reported.
      const inputTokens = fresh + cacheReadTokens + cacheWriteTokens;
      const outputTokens = count(this.#usage['output_tokens']);
      const usage = { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens };
      yield { type: 'usage', usage };
    }
    // Asked again after `#closeCall`, since a call that was still open has set `#hasCalled` only
    // there.
    yield { type: 'end', reason: this.#endReason() };
  }

  #endReason() {
    // Comes before the check for calls, so an answer that ran out of room within a tool call ends
    // with `length`, not `tool_calls`.
    if (/^(max_tokens|model_context_window_exceeded)$/.test(this.#reason)) return 'length';
    if (this.#reason === 'refusal') return 'refusal';
    return this.#hasCalled ? 'tool_calls' : 'stop';
  }
}
