import { randomUUID } from 'node:crypto';
import { isObject } from '../config/records.ts';
import {
  ModelError,
  type JsonObject,
  type ModelEngine,
  type ModelEvent,
  type ModelMessage,
  type ModelPart,
  type ModelRequest,
  type ModelUsage,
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
  type ModelReply,
} from './modelCall.ts';
import { providerToolName, toolNameReader, toolParameters } from './toolNames.ts';

export interface OpenAiEndpoint extends Endpoint {
  /** The whole address of chat completions. */
  chatUrl: string;
  streams: boolean;
  /** The provider wants its reasoning back with the conversation. */
  preservesThinking: boolean;
}

const efforts: Record<string, string> = {
  low: 'low',
  medium: 'medium',
  high: 'high',
  max: 'xhigh',
};

/** The chat completions form that most providers offer. */
export function openAiEngine(endpoint: OpenAiEndpoint): ModelEngine {
  return {
    async *stream(request, signal) {
      const headers: Record<string, string> = {};
      if (endpoint.key) headers['Authorization'] = `Bearer ${endpoint.key}`;
      const call = { url: endpoint.chatUrl, headers, body: requestBody(request, endpoint), relax };
      const reply = await callModel(call, endpoint, signal);
      const answer = new Answer(toolNameReader(request.tools), reply.headers, endpoint);
      if (reply.whole) yield* answer.read(parseRecord(await readWhole(reply.text)));
      else yield* readStream(reply, answer);
      yield* answer.finish();
    },
  };
}

async function* readStream(reply: ModelReply, answer: Answer): AsyncGenerator<ModelEvent> {
  try {
    for await (const data of readEvents(reply.text)) {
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

interface OpenCall {
  id: string;
  name: string;
  input: string;
}

/** Joins the pieces of one answer. */
class Answer {
  complete = false;
  readonly #toolName: (name: string) => string;
  readonly #headers: Headers;
  readonly #endpoint: Endpoint;
  readonly #calls = new Map<unknown, OpenCall>();
  #introduced = false;
  #usage: ModelUsage | undefined;
  #reason = 'stop';

  constructor(toolName: (name: string) => string, headers: Headers, endpoint: Endpoint) {
    this.#toolName = toolName;
    this.#headers = headers;
    this.#endpoint = endpoint;
  }

  *read(record: JsonObject): Generator<ModelEvent> {
    if (record['error']) throw toModelError(describeFailure(record, 500, this.#endpoint));
    if (!this.#introduced) {
      this.#introduced = true;
      yield responseEvent(this.#headers, record['model']);
    }
    if (isObject(record['usage'])) this.#usage = readUsage(record['usage']);
    const choice: unknown = Array.isArray(record['choices']) ? record['choices'][0] : undefined;
    if (!isObject(choice)) return;
    const delta = choice['delta'] ?? choice['message'];
    if (isObject(delta)) {
      const thinking = delta['reasoning_content'] ?? delta['reasoning'];
      if (typeof thinking === 'string' && thinking) yield { type: 'thinking', text: thinking };
      const text = delta['content'] || delta['refusal'];
      if (typeof text === 'string' && text) yield { type: 'text', text };
      if (Array.isArray(delta['tool_calls'])) this.#join(delta['tool_calls']);
    }
    if (typeof choice['finish_reason'] === 'string' && choice['finish_reason']) {
      this.#reason = choice['finish_reason'];
      this.complete = true;
    }
  }

  #join(pieces: readonly unknown[]): void {
    for (const piece of pieces) {
      if (!isObject(piece) || !isObject(piece['function'])) continue;
      const { name, arguments: input } = piece['function'];
      // Without an index each piece is a call of its own.
      const key = piece['index'] ?? piece['id'] ?? this.#calls.size;
      const call = this.#calls.get(key) ?? { id: '', name: '', input: '' };
      this.#calls.set(key, call);
      if (typeof piece['id'] === 'string' && piece['id']) call.id = piece['id'];
      if (typeof name === 'string') call.name ||= name;
      if (typeof input === 'string') call.input += input;
      else if (isObject(input)) call.input = JSON.stringify(input);
    }
  }

  *finish(): Generator<ModelEvent> {
    if (!this.complete) throw cutOff();
    const calls = [...this.#calls.values()];
    // The last call of an answer that ran out of room is not whole.
    if (this.#reason === 'length') calls.pop();
    for (const { id, name, input } of calls) {
      const tool = this.#toolName(name);
      yield { type: 'tool_call', id: id || randomUUID(), name: tool, input: parseArguments(input) };
    }
    if (this.#usage) yield { type: 'usage', usage: this.#usage };
    yield { type: 'end', reason: endReason(this.#reason, calls.length > 0) };
  }
}

function endReason(reason: string, calls: boolean) {
  if (reason === 'length') return 'length';
  if (reason === 'content_filter') return 'refusal';
  return calls ? 'tool_calls' : 'stop';
}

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
  const cached = isObject(details) ? details['cached_tokens'] : usage['prompt_cache_hit_tokens'];
  return {
    inputTokens: count(usage['prompt_tokens']),
    outputTokens: count(usage['completion_tokens']),
    ...(typeof cached === 'number' && { cacheReadTokens: cached }),
  };
}

export function count(value: unknown): number {
  return typeof value === 'number' && value > 0 ? Math.round(value) : 0;
}

function requestBody(request: ModelRequest, endpoint: OpenAiEndpoint): JsonObject {
  const effort = efforts[request.thinkingEffort ?? ''];
  const official = new URL(endpoint.chatUrl).hostname === 'api.openai.com';
  const limit = official ? 'max_completion_tokens' : 'max_tokens';
  return {
    model: request.model,
    messages: [
      ...(request.system ? [{ role: 'system', content: request.system }] : []),
      ...request.messages.flatMap((message) => toMessages(message, endpoint.preservesThinking)),
    ],
    ...(request.tools.length > 0 && {
      tools: request.tools.map((tool) => ({
        type: 'function',
        function: {
          name: providerToolName(tool.name),
          description: tool.description,
          parameters: toolParameters(tool),
        },
      })),
    }),
    ...(effort && { reasoning_effort: effort }),
    ...(request.maxTokens && { [limit]: request.maxTokens }),
    ...(endpoint.streams && { stream: true, stream_options: { include_usage: true } }),
  };
}

/** Not every provider knows every field, and it says so only when it is asked. */
function relax(body: JsonObject, message: string): JsonObject | undefined {
  if (body['reasoning_effort'] === 'xhigh' && /reasoning_effort|xhigh/.test(message)) {
    return { ...body, reasoning_effort: 'high' };
  }
  const refused = ['reasoning_effort', 'stream_options'].find(
    (field) => field in body && message.includes(field),
  );
  if (refused === undefined) return undefined;
  return Object.fromEntries(Object.entries(body).filter(([field]) => field !== refused));
}

function toMessages({ role, parts }: ModelMessage, preservesThinking: boolean): JsonObject[] {
  if (role === 'assistant') {
    const calls = parts.filter((part) => part.type === 'tool_call');
    const thinking = preservesThinking ? joinText(parts, 'thinking') : '';
    const content = joinText(parts, 'text');
    if (content === '' && calls.length === 0) return [];
    return [
      {
        role,
        content: content || null,
        ...(thinking && { reasoning_content: thinking }),
        ...(calls.length > 0 && {
          tool_calls: calls.map(({ id, name, input }) => ({
            id,
            type: 'function',
            function: { name: providerToolName(name), arguments: JSON.stringify(input) },
          })),
        }),
      },
    ];
  }
  const results = parts.filter((part) => part.type === 'tool_result');
  // A tool's answer can only be text here, so its images follow as if the user showed them.
  const shown = results.flatMap((result) => result.parts.filter((part) => part.type === 'image'));
  const said = [...shown, ...parts].flatMap(toContent);
  return [
    ...results.map((result) => ({
      role: 'tool',
      tool_call_id: result.callId,
      content: joinText(result.parts, 'text') || '(no text)',
    })),
    ...(said.length > 0 ? [{ role, content: plainWhenText(said) }] : []),
  ];
}

export function joinText(parts: readonly ModelPart[], type: 'text' | 'thinking'): string {
  return parts.flatMap((part) => (part.type === type ? [part.text] : [])).join('\n');
}

function toContent(part: ModelPart): JsonObject[] {
  if (part.type === 'text' && part.text) return [{ type: 'text', text: part.text }];
  if (part.type !== 'image') return [];
  const url = `data:${part.mimeType};base64,${part.data}`;
  return [{ type: 'image_url', image_url: { url } }];
}

/** Providers without images often know only plain text. */
function plainWhenText(content: readonly JsonObject[]): unknown {
  if (content.some((item) => item['type'] !== 'text')) return content;
  return content.map((item) => item['text']).join('\n\n');
}
