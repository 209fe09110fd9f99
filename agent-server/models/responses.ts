/*
 * Sends one request to the Responses endpoint and turns the reply into model events.
 * `AdaptingRequest` writes the body from the current habits, and `callModel` gives back either a
 * stream or a whole record. Both take the same path: the stream goes through `Answer.read` event
 * by event, and the whole record is dressed up as one closing event. An `Answer` serves a single
 * reply, because its fields follow the item that is open. `finish` must come last, since usage and
 * the end reason stand only in the closing response.
 */
import { randomUUID } from 'node:crypto';
import { readServerEvents } from '../../shared/serverEvents.ts';
import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject, ModelEngine, ModelEvent, ModelRequest } from '../contracts.ts';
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
} from './modelCall.ts';
import { count, responseEvent } from './openai.ts';
import { ITEMS } from './openAiRequest.ts';
import { describeFailure, toModelError, WITHIN_ANSWER } from './refusals.ts';
import {
  keepItem,
  responsesBody,
  responsesRules,
  type ResponsesHabits,
} from './responsesRequest.ts';
import { toolNameReader } from './toolNames.ts';

export interface ResponsesEndpoint extends ModelEndpoint {
  responsesUrl: string;
}

/** OpenAI's newer form, in which its latest models think between their calls of tools. */
export function responsesEngine(endpoint: ResponsesEndpoint): ModelEngine {
  return {
    async *stream(request, signal) {
      const headers: Record<string, string> = {};
      if (endpoint.key) headers['Authorization'] = `Bearer ${endpoint.key}`;
      const write = (habits: ResponsesHabits) => responsesBody(request, endpoint.streams, habits);
      const body = new AdaptingRequest(write, responsesRules, endpoint.lessons, {});
      const call = { url: endpoint.responsesUrl, headers, body, tries: request.tries };
      const reply = await callModel(call, endpoint, signal);
      // Read only after `callModel`, because a refusal during the call can teach the habit.
      if (body.habits.withoutOldThinking) yield FRESH_START;
      const answer = new Answer(request, reply.headers, endpoint);
      if (reply.whole) {
        const response = parseRecord(await readWhole(reply.text));
        // A whole record has no event type, so its status supplies one: `completed` becomes
        // `response.completed`, which `read` takes as the end. A status that `read` does not know
        // leaves the answer incomplete, and `finish` throws.
        const type = response['error'] ? 'error' : `response.${String(response['status'])}`;
        yield* answer.read({ ...response, type, response });
      } else {
        for await (const data of readServerEvents(reply.text)) {
          // This mark is not JSON, so it has to be caught before parsing.
          if (data === '[DONE]') break;
          yield* answer.read(parseRecord(data));
          if (answer.complete) break;
        }
      }
      yield* answer.finish();
    },
  };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Joins the events of one answer, which consists of reasoning, messages and calls. */
class Answer {
  complete = false;
  readonly #model: string;
  readonly #toolName: (name: string) => string;
  readonly #headers: Headers;
  readonly #endpoint: Endpoint;
  #introduced = false;
  /**
   * Stays set for the whole answer, so every later summary part begins with a blank line, even in
   * another reasoning item.
   */
  #hasThought = false;
  /** The latest reasoning came along, in the form that goes back. */
  #hasReasoning = false;
  /**
   * Tells `#end` that items were closed as they came, so the list in the closing response is only
   * a repetition.
   */
  #hasItems = false;
  #hasCalled = false;
  /**
   * The call whose arguments are still arriving. It is undefined while an item of another type is
   * open.
   */
  #openCall: JsonObject | undefined;
  /** Something of the open item has been said already; its end repeats it. */
  #isSaid = false;
  #response: JsonObject = {};

  constructor({ model, tools }: ModelRequest, headers: Headers, endpoint: Endpoint) {
    this.#model = model;
    this.#toolName = toolNameReader(tools);
    this.#headers = headers;
    this.#endpoint = endpoint;
  }

  *read(event: JsonObject): Generator<ModelEvent> {
    const { type, response, item, delta } = event;
    if (type === 'error' || event['error']) {
      throw toModelError(describeFailure(event, WITHIN_ANSWER, this.#endpoint));
    }
    // The first event that carries a response introduces the answer; later ones carry it again and
    // must not.
    if (isObject(response) && !this.#introduced) {
      this.#introduced = true;
      yield responseEvent(this.#headers, response['model']);
    }
    switch (type) {
      case 'response.output_item.added':
        this.#openCall = isObject(item) && item['type'] === 'function_call' ? item : undefined;
        return;
      case 'response.output_text.delta':
      case 'response.refusal.delta':
        yield* this.#say({ type: 'text', text: textOf(delta) });
        return;
      case 'response.reasoning_summary_part.added':
        // Goes out without `#say`, so a blank line alone does not count as said and `#close` can
        // still give the item's text.
        if (this.#hasThought) yield thought('\n\n');
        return;
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        this.#hasThought = true;
        yield* this.#say(thought(textOf(delta)));
        return;
      case 'response.function_call_arguments.delta':
        // Pieces are gathered, not passed on. The finished item brings its own arguments, so these
        // matter only if the answer ends while the call is open.
        if (this.#openCall)
          this.#openCall['arguments'] = textOf(this.#openCall['arguments']) + textOf(delta);
        return;
      case 'response.output_item.done':
        if (isObject(item)) yield* this.#close(item);
        return;
      case 'response.failed':
        throw toModelError(describeFailure(response, WITHIN_ANSWER, this.#endpoint));
      case 'response.completed':
      case 'response.incomplete':
        if (isObject(response)) yield* this.#end(response);
    }
  }

  *#say(event: ModelEvent): Generator<ModelEvent> {
    this.#isSaid = true;
    yield event;
  }

  /**
   * Gives out what an item still owes and resets the state for the next one. A call that `#end`
   * finds open counts as cut, whatever its status says.
   */
  *#close(item: JsonObject, isCut = item['status'] === 'incomplete'): Generator<ModelEvent> {
    const { type, name, call_id: id } = item;
    if (!this.#isSaid) yield* sayWhole(item);
    if (type === 'function_call') {
      this.#hasCalled = true;
      yield {
        type: 'tool_call',
        id: textOf(id) || randomUUID(),
        name: this.#toolName(textOf(name)),
        ...readArguments(textOf(item['arguments']), isCut),
      };
    }
    // Messages and calls keep the value of the reasoning before them. After reasoning without
    // encrypted content, `keepItem` therefore drops their id and status.
    if (type === 'reasoning') this.#hasReasoning = Boolean(item['encrypted_content']);
    // Must follow the text or the call: `toAnswer` later merges these marks into the item just
    // before them.
    yield* keepItem(this.#model, item, this.#hasReasoning);
    this.#hasItems = true;
    this.#isSaid = false;
    this.#openCall = undefined;
  }

  *#end(response: JsonObject): Generator<ModelEvent> {
    // The end repeats all items; in a whole answer they stand only there.
    const items = Array.isArray(response['output']) ? response['output'].filter(isObject) : [];
    // Closing an item also clears `#openCall`, so a call that was opened but is found in this list
    // is not given out twice by the next line.
    if (!this.#hasItems && !this.#isSaid) for (const item of items) yield* this.#close(item);
    if (this.#openCall) yield* this.#close(this.#openCall, true);
    this.#response = response;
    this.complete = true;
  }

  *finish(): Generator<ModelEvent> {
    // A stream that stops without its closing event fails here, before any usage or end is
    // reported.
    if (!this.complete) throw cutOff();
    const { usage, incomplete_details: cut } = this.#response;
    if (isObject(usage)) {
      const details = usage['input_tokens_details'];
      const cached = isObject(details) ? details['cached_tokens'] : undefined;
      const inputTokens = count(usage['input_tokens']);
      const outputTokens = count(usage['output_tokens']);
      // Tests the type, not the value: a count of 0 is kept, and a missing one adds no field.
      const cacheReadTokens = typeof cached === 'number' && { cacheReadTokens: cached };
      yield { type: 'usage', usage: { inputTokens, outputTokens, ...cacheReadTokens } };
    }
    const reason = isObject(cut) ? cut['reason'] : undefined;
    // The limit goes before the calls: an answer cut inside a call ends with `length`, not
    // `tool_calls`.
    if (reason === 'max_output_tokens') yield { type: 'end', reason: 'length' };
    else if (reason === 'content_filter') yield { type: 'end', reason: 'refusal' };
    else yield { type: 'end', reason: this.#hasCalled ? 'tool_calls' : 'stop' };
  }
}

/**
 * Names no model and holds no item, so `toAnswer` skips it. What goes back is the item from
 * `keepItem`.
 */
const thought = (text: string): ModelEvent => ({ type: 'thinking', text, extras: { form: ITEMS } });

/** What an item says that did not come in pieces. */
function* sayWhole({ type, summary, content }: JsonObject): Generator<ModelEvent> {
  const texts = (list: unknown) =>
    Array.isArray(list)
      ? list.filter(isObject).map((part) => textOf(part['text'] ?? part['refusal']))
      : [];
  // Summary parts are set apart as in a stream: `a` and `b` give `a`, a blank line, `b`. Parts of
  // a message join without a gap.
  const said = type === 'reasoning' ? texts(summary).join('\n\n') : texts(content).join('');
  if (said) yield type === 'reasoning' ? thought(said) : { type: 'text', text: said };
}
