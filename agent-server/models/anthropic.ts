import { isObject } from '../config/records.ts';
import {
  ModelError,
  type JsonObject,
  type ModelEngine,
  type ModelEvent,
  type ModelMessage,
  type ModelPart,
  type ModelRequest,
} from '../contracts.ts';
import {
  callModel,
  cutOff,
  describeFailure,
  parseArguments,
  parseRecord,
  readEvents,
  readWhole,
  toModelError,
  type Endpoint,
} from './modelCall.ts';
import { count, responseEvent } from './openai.ts';
import { providerToolName, toolNameReader, toolParameters } from './toolNames.ts';

export interface AnthropicEndpoint extends Endpoint {
  /** The whole address of messages. */
  messagesUrl: string;
  streams: boolean;
}

/** This provider insists on a limit. Models with a lower one name it in their refusal. */
const MAX_TOKENS = 32_000;

/** How much of the limit the model may spend on thinking. */
const budgets: Record<string, number> = { low: 4_000, medium: 10_000, high: 20_000, max: 28_000 };

export const ANTHROPIC_VERSION = '2023-06-01';

export function anthropicEngine(endpoint: AnthropicEndpoint): ModelEngine {
  return {
    async *stream(request, signal) {
      const headers: Record<string, string> = { 'anthropic-version': ANTHROPIC_VERSION };
      if (endpoint.key) headers['x-api-key'] = endpoint.key;
      const relax = (body: JsonObject, message: string) => askForLess(body, message, request);
      const body = requestBody(request, endpoint.streams);
      const call = { url: endpoint.messagesUrl, headers, body, relax };
      const reply = await callModel(call, endpoint, signal);
      const answer = new Answer(toolNameReader(request.tools), reply.headers, endpoint);
      if (reply.whole) {
        const message = parseRecord(await readWhole(reply.text));
        for (const event of toEvents(message)) yield* answer.read(event);
        return yield* answer.finish();
      }
      try {
        for await (const data of readEvents(reply.text)) {
          yield* answer.read(parseRecord(data));
          if (answer.ended) break;
          if (answer.complete) reply.expectEnd();
        }
      } catch (error) {
        if (!(error instanceof ModelError) || !answer.complete) throw error;
      }
      yield* answer.finish();
    },
  };
}

/** A whole message as the events in which it would have been streamed. */
function toEvents(message: JsonObject): JsonObject[] {
  if (message['type'] === 'error') return [message];
  const blocks = Array.isArray(message['content']) ? message['content'].filter(isObject) : [];
  const { stop_reason, usage } = message;
  return [
    { type: 'message_start', message },
    ...blocks.flatMap((block) => {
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
  ended = false;
  readonly #toolName: (name: string) => string;
  readonly #headers: Headers;
  readonly #endpoint: Endpoint;
  readonly #calls: { id: string; name: string; input: string }[] = [];
  /** The open block is a call and has not been closed by another one. */
  #endsInCall = false;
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
        if (typeof reason !== 'string') return;
        this.#reason = reason;
        this.complete = true;
        return;
      }
      case 'message_stop':
        this.ended = true;
        return;
      case 'error':
        throw toModelError(describeFailure(event, 500, this.#endpoint));
    }
  }

  *#open(block: JsonObject): Generator<ModelEvent> {
    const { type, text, id, name } = block;
    if (type === 'text' && typeof text === 'string' && text) yield { type: 'text', text };
    this.#endsInCall = type === 'tool_use';
    if (this.#endsInCall) this.#calls.push({ id: String(id), name: String(name), input: '' });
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
    const call = this.#calls.at(-1);
    if (type === 'input_json_delta' && call) call.input += String(input);
  }

  #count(usage: unknown): void {
    if (isObject(usage)) this.#usage = { ...this.#usage, ...usage };
  }

  *finish(): Generator<ModelEvent> {
    if (!this.complete) throw cutOff();
    // The last call of an answer that ran out of room is not whole.
    if (this.#reason === 'max_tokens' && this.#endsInCall) this.#calls.pop();
    for (const { id, name, input } of this.#calls) {
      const tool = this.#toolName(name);
      yield { type: 'tool_call', id, name: tool, input: parseArguments(input) };
    }
    const cacheReadTokens = count(this.#usage['cache_read_input_tokens']);
    const cacheWriteTokens = count(this.#usage['cache_creation_input_tokens']);
    const fresh = count(this.#usage['input_tokens']);
    if (fresh + cacheReadTokens + cacheWriteTokens > 0) {
      const inputTokens = fresh + cacheReadTokens + cacheWriteTokens;
      const outputTokens = count(this.#usage['output_tokens']);
      const usage = { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens };
      yield { type: 'usage', usage };
    }
    yield { type: 'end', reason: this.#endReason() };
  }

  #endReason() {
    if (this.#reason === 'max_tokens') return 'length';
    if (this.#reason === 'refusal') return 'refusal';
    return this.#calls.length > 0 ? 'tool_calls' : 'stop';
  }
}

/** What stays the same from request to request is read from the provider's memory up to here. */
const remembered = { cache_control: { type: 'ephemeral' } };

function requestBody(request: ModelRequest, stream: boolean): JsonObject {
  const budget = budgets[request.thinkingEffort ?? ''];
  const messages = request.messages.flatMap(toMessage);
  const last = messages.at(-1)?.content;
  const end = last?.at(-1);
  if (last && end) last[last.length - 1] = { ...end, ...remembered };
  return {
    model: request.model,
    max_tokens: request.maxTokens ?? MAX_TOKENS,
    stream,
    messages,
    ...(request.system && { system: [{ type: 'text', text: request.system, ...remembered }] }),
    ...(request.tools.length > 0 && {
      tools: request.tools.map((tool) => ({
        name: providerToolName(tool.name),
        description: tool.description,
        input_schema: toolParameters(tool),
      })),
    }),
    ...(budget &&
      budget < (request.maxTokens ?? MAX_TOKENS) && {
        thinking: { type: 'enabled', budget_tokens: budget },
      }),
  };
}

/** Models differ in their limit and in how they are asked to think. */
function askForLess(
  body: JsonObject,
  message: string,
  request: ModelRequest,
): JsonObject | undefined {
  const limit = Number(message.match(/max_tokens: \d+ > (\d+)/)?.[1]);
  const { thinking, output_config: _, ...rest } = body;
  if (limit > 0 && limit < Number(body['max_tokens'])) {
    const fits = isObject(thinking) && Number(thinking['budget_tokens'] ?? 0) < limit;
    return { ...rest, max_tokens: limit, ...(fits && { thinking }) };
  }
  if (!isObject(thinking) || !/thinking|effort|output_config/.test(message)) return undefined;
  if (thinking['type'] !== 'enabled') return rest;
  const output_config = { effort: request.thinkingEffort };
  return { ...rest, thinking: { type: 'adaptive' }, output_config };
}

function toMessage({ role, parts }: ModelMessage): { role: string; content: JsonObject[] }[] {
  // Results stand first: they must follow the calls directly.
  const results = parts.filter((part) => part.type === 'tool_result');
  const others = parts.filter((part) => part.type !== 'tool_result');
  const content = [...results, ...others].flatMap(toBlock);
  return content.length > 0 ? [{ role, content }] : [];
}

function toBlock(part: ModelPart): JsonObject[] {
  switch (part.type) {
    case 'text':
      return part.text.trim() ? [{ type: 'text', text: part.text }] : [];
    case 'image': {
      const source = { type: 'base64', media_type: part.mimeType, data: part.data };
      return [{ type: 'image', source }];
    }
    case 'thinking':
      // Only what this provider has signed comes back to it.
      if (!part.signature) return [];
      return [{ type: 'thinking', thinking: part.text, signature: part.signature }];
    case 'tool_call': {
      const { id, name, input } = part;
      return [{ type: 'tool_use', id, name: providerToolName(name), input }];
    }
    case 'tool_result': {
      const content = part.parts.flatMap(toBlock);
      return [
        {
          type: 'tool_result',
          tool_use_id: part.callId,
          ...(content.length > 0 && { content }),
          ...(part.failed && { is_error: true }),
        },
      ];
    }
  }
}
