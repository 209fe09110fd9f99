/*
 * Asks an Ollama server for a chat answer and turns its lines of JSON into model events. The
 * stream method lets requestBody write the body, sends it through callModel, and passes the
 * message of each record to readMessage as the lines arrive. A record whose done is true goes on
 * to readEnd, which reports usage and the reason for the end. Habits learned from refusals shape
 * the body, and one flag kept across the lines tells readEnd whether a tool was called.
 */
import { randomUUID } from 'node:crypto';
import { isObject } from '../../shared/jsonObject.ts';
import type {
  JsonObject,
  ModelEngine,
  ModelEvent,
  ModelMessage,
  ModelPart,
  ModelRequest,
} from '../contracts.ts';
import { AdaptingRequest, type RefusalRule } from './adaptingRequest.ts';
import {
  callModel,
  cutOff,
  parseRecord,
  readArguments,
  readLines,
  type ModelEndpoint,
} from './modelCall.ts';
import { count, responseEvent } from './openai.ts';
import { joinText, temperatureOf } from './openAiRequest.ts';
import { describeFailure, toModelError, WITHIN_ANSWER } from './refusals.ts';
import { toolParameters } from './toolNames.ts';

export interface OllamaEndpoint extends ModelEndpoint {
  chatUrl: string;
  /** Without it the server cuts a conversation after a few thousand tokens, unseen. */
  contextLimit: number;
}

interface OllamaHabits {
  cannotThink?: boolean;
}

/**
 * Once learned, the habit makes requestBody leave the think field out altogether, rather than send
 * it as false.
 */
const rules: readonly RefusalRule<OllamaHabits>[] = [
  { refusal: /think/, learn: () => ({ cannotThink: true }) },
];

export function ollamaEngine(endpoint: OllamaEndpoint): ModelEngine {
  return {
    async *stream(request, signal) {
      const headers: Record<string, string> = {};
      if (endpoint.key) headers['Authorization'] = `Bearer ${endpoint.key}`;
      const write = (habits: OllamaHabits) => requestBody(request, endpoint, habits);
      const body = new AdaptingRequest(write, rules, endpoint.lessons, {});
      const call = { url: endpoint.chatUrl, headers, body, tries: request.tries };
      const reply = await callModel(call, endpoint, signal);
      let introduced = false;
      // Kept outside the loop, because a tool call may come in an earlier record than the one that
      // ends the answer.
      let called = false;
      for await (const line of readLines(reply.text)) {
        const record = parseRecord(line);
        if (record['error']) throw toModelError(describeFailure(record, WITHIN_ANSWER, endpoint));
        if (!introduced) yield responseEvent(reply.headers, record['model']);
        introduced = true;
        // The message is read before done is looked at, so text or calls in the last record still
        // go out.
        for (const event of readMessage(record['message'])) {
          called ||= event.type === 'tool_call';
          yield event;
        }
        if (record['done'] === true) {
          yield* readEnd(record, called);
          return;
        }
      }
      // The lines ran out without a record marked done, so a broken answer is not taken for a
      // finished one.
      throw cutOff();
    },
  };
}

function* readMessage(message: unknown): Generator<ModelEvent> {
  if (!isObject(message)) return;
  const { thinking, content, tool_calls: calls } = message;
  if (typeof thinking === 'string' && thinking) yield { type: 'thinking', text: thinking };
  if (typeof content === 'string' && content) yield { type: 'text', text: content };
  for (const call of Array.isArray(calls) ? calls : []) {
    const tool: unknown = isObject(call) ? call['function'] : undefined;
    if (!isObject(tool)) continue;
    const { name, arguments: given } = tool;
    // Arguments may come as an object or as a string of JSON. Anything else, also a missing value,
    // counts as an empty input.
    const read = typeof given === 'string' ? readArguments(given) : { input: {} };
    const input = isObject(given) ? { input: given } : read;
    // The id is made here. A later tool result names it as its callId, and requestBody uses it to
    // find the tool's name again.
    yield { type: 'tool_call', id: randomUUID(), name: String(name), ...input };
  }
}

function* readEnd(record: JsonObject, called: boolean): Generator<ModelEvent> {
  const inputTokens = count(record['prompt_eval_count']);
  const outputTokens = count(record['eval_count']);
  // A prompt that was still in memory is not counted again.
  if (inputTokens > 0) yield { type: 'usage', usage: { inputTokens, outputTokens } };
  // Running out of room outranks a tool call: with both, the reason is length.
  if (record['done_reason'] === 'length') yield { type: 'end', reason: 'length' };
  else yield { type: 'end', reason: called ? 'tool_calls' : 'stop' };
}

function requestBody(
  request: ModelRequest,
  { contextLimit, streams }: OllamaEndpoint,
  { cannotThink }: OllamaHabits,
): JsonObject {
  // A result carries only the id of its call, and the call stands in another message, so names are
  // gathered from the whole conversation first.
  const names = new Map(
    request.messages.flatMap(({ parts }) =>
      parts.flatMap((part) => (part.type === 'tool_call' ? [[part.id, part.name] as const] : [])),
    ),
  );
  const { thinkingEffort, maxTokens } = request;
  return {
    model: request.model,
    stream: streams,
    messages: [
      ...(request.system ? [{ role: 'system', content: request.system }] : []),
      ...request.messages.flatMap((message) => toMessages(message, names)),
    ],
    ...(request.tools.length > 0 && {
      tools: request.tools.map((tool) => ({
        type: 'function',
        function: {
          name: tool.name,
          description: tool.description,
          parameters: toolParameters(tool),
        },
      })),
    }),
    ...(thinkingEffort && !cannotThink && { think: thinkingEffort !== 'off' }),
    options: {
      num_ctx: contextLimit,
      ...(maxTokens && { num_predict: maxTokens }),
      ...temperatureOf(request),
    },
  };
}

/**
 * One message can become several. A user message with two tool results and a text gives two tool
 * messages, then one with the user's role.
 */
function toMessages(
  { role, parts }: ModelMessage,
  names: ReadonlyMap<string, string>,
): JsonObject[] {
  const results = parts.flatMap((part) => {
    if (part.type !== 'tool_result') return [];
    const tool_name = names.get(part.callId) ?? '';
    return [
      { role: 'tool', tool_name, content: joinText(part.parts, 'text'), ...images(part.parts) },
    ];
  });
  const calls = parts.flatMap((part) =>
    part.type === 'tool_call' ? [{ function: { name: part.name, arguments: part.input } }] : [],
  );
  const content = joinText(parts, 'text');
  const shown = images(parts);
  // Thinking alone does not make a message; without text, calls or images only the results go out.
  if (content === '' && calls.length === 0 && !shown.images) return results;
  const thinking = joinText(parts, 'thinking');
  return [
    ...results,
    {
      role,
      content,
      ...(thinking && { thinking }),
      ...shown,
      ...(calls.length > 0 && { tool_calls: calls }),
    },
  ];
}

function images(parts: readonly ModelPart[]): { images?: string[] } {
  const found = parts.flatMap((part) => (part.type === 'image' ? [part.data] : []));
  return found.length > 0 ? { images: found } : {};
}
