/*
 * Translates between the Chat Completions format of OpenAI and the demo engine. The body is read
 * under a size limit, checked by the schemas, which already convert content and arguments, and
 * turned into a `ModelRequest`. The engine's events then leave either as server-sent chunks or
 * gathered into one JSON answer. Only a body that cannot be read or parsed is answered with 400; a
 * client that goes away stops the engine.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { z } from 'zod';
import type { ModelEvent, ModelMessage, ModelPart, ModelRequest, ModelUsage } from '../seams.ts';
import { demoEngine } from './engine.ts';

const BODY_LIMIT_BYTES = 64 * 1024 * 1024;
/**
 * The `s` flag lets the data contain line breaks.
 */
const IMAGE = /^data:([^;,]+);base64,(.+)$/s;

const textItem = z.object({ type: z.literal('text'), text: z.string() });
const imageItem = z
  .object({ type: z.literal('image_url'), image_url: z.object({ url: z.string() }) })
  .transform(({ image_url: { url } }): ModelPart => {
    // An address that is no base64 data URL is not fetched: the model gets it as text.
    const [, mimeType = '', data = ''] = IMAGE.exec(url) ?? [];
    return data ? { type: 'image', mimeType, data } : { type: 'text', text: url };
  });
const content = z
  .union([z.string(), z.array(z.union([textItem, imageItem]))])
  .nullish()
  .transform((value): ModelPart[] => {
    // An empty string gives no part at all, like the null that an assistant message with nothing
    // but calls may carry.
    if (typeof value === 'string') return value ? [{ type: 'text', text: value }] : [];
    return value ?? [];
  });
/**
 * Arguments arrive as a JSON string, and an empty one counts as `{}`. Broken JSON makes the whole
 * parse fail, and so does a value such as `[1]` that is no record.
 */
const toolArguments = z.preprocess(
  (value) => (typeof value === 'string' ? JSON.parse(value || '{}') : value),
  z.record(z.string(), z.unknown()),
);
const toolCall = z.object({
  id: z.string(),
  function: z.object({ name: z.string(), arguments: toolArguments }),
});
const message = z.object({
  role: z.enum(['system', 'developer', 'user', 'assistant', 'tool']),
  content,
  tool_calls: z.array(toolCall).nullish(),
  tool_call_id: z.string().optional(),
});
/**
 * Fields not named here, such as a temperature, are dropped by the schema and do not reach the
 * engine.
 */
const body = z.object({
  model: z.string(),
  messages: z.array(message),
  tools: z
    .array(
      z.object({ function: z.object({ name: z.string(), description: z.string().optional() }) }),
    )
    .nullish(),
  stream: z.boolean().nullish(),
  stream_options: z.object({ include_usage: z.boolean().optional() }).nullish(),
});

function toModelMessage(value: z.infer<typeof message>): ModelMessage {
  const parts = value.content;
  if (value.role === 'tool') {
    // This format has no mark for a failed tool, so each result counts as successful.
    const result = { callId: value.tool_call_id ?? '', parts, failed: false };
    return { role: 'user', parts: [{ type: 'tool_result', ...result }] };
  }
  const calls = (value.tool_calls ?? []).map(({ id, function: { name, arguments: input } }) => {
    return { type: 'tool_call' as const, id, name, input };
  });
  return { role: value.role === 'assistant' ? 'assistant' : 'user', parts: [...parts, ...calls] };
}

/** The results of one answer's calls come one by one here; the model gets them together. */
function joinNeighbours(messages: readonly ModelMessage[]): ModelMessage[] {
  // Two `tool` messages after an answer with two calls become one user message with two results; a
  // user text right behind them joins it too. Each new entry gets its own array, because the push
  // would otherwise change the parts of the messages passed in.
  const joined: ModelMessage[] = [];
  for (const { role, parts } of messages) {
    const last = joined.at(-1);
    if (last?.role === role) last.parts.push(...parts);
    else joined.push({ role, parts: [...parts] });
  }
  return joined;
}

function toRequest(input: z.infer<typeof body>): ModelRequest {
  const isSystem = ({ role }: z.infer<typeof message>) => role === 'system' || role === 'developer';
  // System and developer messages are collected from anywhere in the conversation, and `toRequest`
  // then keeps them out of the messages.
  const systemParts = input.messages.filter(isSystem).flatMap((entry) => entry.content);
  return {
    model: input.model,
    system: systemParts.map((part) => (part.type === 'text' ? part.text : '')).join('\n'),
    messages: joinNeighbours(
      input.messages.filter((entry) => !isSystem(entry)).map(toModelMessage),
    ),
    tools: (input.tools ?? []).map(({ function: { name, description = '' } }) => {
      return { name, description, inputSchema: {}, readOnly: false };
    }),
  };
}

function usageRecord({ inputTokens, outputTokens }: ModelUsage) {
  return {
    prompt_tokens: inputTokens,
    completion_tokens: outputTokens,
    total_tokens: inputTokens + outputTokens,
  };
}

interface Call {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

function callRecord({ name, input }: Extract<ModelEvent, { type: 'tool_call' }>): Call {
  // The engine's own id is not passed on: the client sees this one and sends it back with the
  // result.
  const id = `call_${randomBytes(12).toString('hex')}`;
  return { id, type: 'function', function: { name, arguments: JSON.stringify(input) } };
}

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    const bytes = Buffer.from(chunk);
    size += bytes.length;
    // Counted while reading, so an oversized body fails before the rest of it is held in memory.
    if (size > BODY_LIMIT_BYTES) throw new Error('The request is too large.');
    chunks.push(bytes);
  }
  // Joined before decoding, since a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString();
}

/**
 * Answers `POST /v1/chat/completions` with the demo model, so that another program can offer it as
 * a model of its own. Who may ask is for that program to check before.
 */
export async function answerChatCompletion(
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  let input;
  try {
    input = body.parse(JSON.parse(await readBody(request)));
  } catch (error) {
    const text = error instanceof Error ? error.message : 'Invalid request';
    response.writeHead(400, { 'Content-Type': 'application/json' });
    response.end(JSON.stringify({ error: { message: text, type: 'invalid_request_error' } }));
    return;
  }
  const stopped = new AbortController();
  // `close` also comes after a finished answer, when nothing is left to stop.
  response.once('close', () => stopped.abort());
  const id = randomBytes(16).toString('hex');
  // All chunks of a streamed answer repeat these same values.
  const common = {
    id: `chatcmpl-${id}`,
    created: Math.floor(Date.now() / 1000),
    model: input.model,
  };
  const events = demoEngine.stream(toRequest(input), stopped.signal);
  // Set apart from `writeHead`, which keeps it, so both kinds of answer carry the id.
  response.setHeader('X-Request-Id', id);
  try {
    if (input.stream) {
      const withUsage = input.stream_options?.include_usage === true;
      await streamAnswer(events, response, common, withUsage);
    } else {
      await sendAnswer(events, response, common);
    }
  } catch (error) {
    // After the client has left, a failure is the expected end of the stream; any other goes to
    // the caller.
    if (!stopped.signal.aborted) throw error;
  }
}

async function streamAnswer(
  events: AsyncIterable<ModelEvent>,
  response: ServerResponse,
  common: object,
  withUsage: boolean,
): Promise<void> {
  // The status is sent before the first event, so a later failure of the engine can no longer
  // change it.
  response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' });
  const send = (record: object) => {
    const chunk = { ...common, object: 'chat.completion.chunk', ...record };
    // The blank line ends one server-sent event.
    response.write(`data: ${JSON.stringify(chunk)}\n\n`);
  };
  const piece = (delta: object, reason: string | null = null) =>
    send({ choices: [{ index: 0, delta, finish_reason: reason }] });
  piece({ role: 'assistant', content: '' });
  let calls = 0;
  let usage: ModelUsage | undefined;
  for await (const event of events) {
    if (event.type === 'text') piece({ content: event.text });
    if (event.type === 'tool_call')
      piece({ tool_calls: [{ index: calls++, ...callRecord(event) }] });
    if (event.type === 'usage') usage = event.usage;
  }
  // The reason follows from the calls counted; the engine's `end` event is not consulted.
  piece({}, calls > 0 ? 'tool_calls' : 'stop');
  // Usage comes after the finishing chunk, with empty `choices`, and only when the client asked
  // for it.
  if (withUsage && usage) send({ choices: [], usage: usageRecord(usage) });
  response.end('data: [DONE]\n\n');
}

/**
 * Nothing is written until the events have ended, so a failure on the way leaves the response
 * untouched for the caller.
 */
async function sendAnswer(
  events: AsyncIterable<ModelEvent>,
  response: ServerResponse,
  common: object,
): Promise<void> {
  let text = '';
  const calls: Call[] = [];
  // These zeros stand when the engine reports no usage, because the answer always has the field.
  let usage: ModelUsage = { inputTokens: 0, outputTokens: 0 };
  for await (const event of events) {
    if (event.type === 'text') text += event.text;
    if (event.type === 'tool_call') calls.push(callRecord(event));
    if (event.type === 'usage') usage = event.usage;
  }
  const said = {
    role: 'assistant',
    content: text || null,
    ...(calls.length && { tool_calls: calls }),
  };
  const reason = calls.length > 0 ? 'tool_calls' : 'stop';
  response.writeHead(200, { 'Content-Type': 'application/json' });
  response.end(
    JSON.stringify({
      ...common,
      object: 'chat.completion',
      choices: [{ index: 0, message: said, finish_reason: reason }],
      usage: usageRecord(usage),
    }),
  );
}
