/*
 * Answers chat completions, as one JSON reply or as a stream of events, from a real provider or
 * from the demonstration model. Both routes are given answerCall, which checks the model and the
 * billing, prepares the body and then picks the source. The demonstration model's deltas pass
 * through begun into writeStream or joinAnswer, and a finished answer ends in settle, which
 * charges for it. The day's token total is shared by the calls of one chatRoutes and lives in
 * memory.
 */
import { randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { modelsOf } from './catalogs.ts';
import {
  type Answer,
  type ChatCall,
  type ChatMessage,
  type CloudRequest,
  type Data,
  type Delta,
  estimateTokens,
  Refusal,
  type Route,
  type Service,
  streamHeaders,
  textOf,
  textOfMessage,
  type Upstream,
} from './contract.ts';
import { answerOfDemoModel } from './demoAnswers.ts';
import { billingOf, chargeCall, checkBilling } from './enterprise/billing.ts';
import { resolveReferences } from './market/market.ts';
import { answerInResponsesForm } from './responses.ts';
import { forward } from './upstream.ts';

/** A hundredth of a point for a hundred tokens. */
const QUOTA_PER_TOKEN = 0.5;
/**
 * With the u flag the text is cut between code points, so a surrogate pair stays whole. An empty
 * text gives no piece.
 */
const ARGUMENT_PIECE = /[\s\S]{1,64}/gu;

export function chatRoutes(service: Service): Route[] {
  const spent = { day: '', tokens: 0 };

  function checkBudget({ dailyTokens }: Upstream): void {
    // The day is that of UTC, so the total starts again with the first check after midnight UTC.
    const day = new Date(service.now()).toISOString().slice(0, 10);
    if (spent.day !== day) Object.assign(spent, { day, tokens: 0 });
    // The test looks at what is already spent, not at the coming call: at 990 of 1,000 a call for
    // 100 still runs, and the next one is refused.
    if (spent.tokens >= dailyTokens) throw new Refusal(429, '今天的演示额度已用完。');
  }

  /** The call as a model gets it: with the catalogue's texts and the account's saved options. */
  async function prepareBody({ body, account }: CloudRequest, model: string) {
    const given = Array.isArray(body['messages']) ? (body['messages'] as ChatMessage[]) : [];
    const messages = await resolveReferences(given, service.origin());
    const { effort = '', context = 0 } = account.modelOptions[model] ?? {};
    // A context of 0 sets no limit. References are resolved before this, so the text they bring in
    // is counted too.
    if (context && estimateTokens(messages.map(textOfMessage)) > context) {
      throw new Refusal(400, '对话超出了所选的上下文。', 'context_length_exceeded');
    }
    // A saved effort replaces the caller's because it is spread later; an empty one spreads
    // nothing and leaves the caller's in place.
    const prepared: Data = { ...body, ...(effort && { reasoning_effort: effort }) };
    return Object.assign(prepared, { messages });
  }

  async function answerCall(request: CloudRequest): Promise<Answer> {
    const { account, token } = request;
    const model = String(request.body['model']);
    if (!modelsOf(service).some(({ id, kind }) => id === model && kind === 'chat')) {
      throw new Refusal(400, `没有模型 ${model}。`, 'model_not_found');
    }
    const billing = billingOf(service, account);
    checkBilling(billing);
    const body = await prepareBody(request, model);
    const id = randomUUID().replaceAll('-', '');
    // Adds to the day's total as well as to the account's bill. The quota is rounded up, so 5
    // tokens cost 3.
    const charge = (tokens: number) => {
      spent.tokens += tokens;
      chargeCall(service, account, billing, {
        token_name: token?.name ?? '',
        model_name: model,
        quota: Math.ceil(tokens * QUOTA_PER_TOKEN),
        request_id: id,
      });
    };
    if (service.upstream) {
      checkBudget(service.upstream);
      return forward(service.upstream, { ...request, body }, { id, model }, charge);
    }

    const call: ChatCall = {
      model,
      effort: textOf(body['reasoning_effort']),
      messages: body.messages,
      tools: Array.isArray(body['tools']) ? (body['tools'] as ChatCall['tools']) : [],
      signal: request.signal,
    };
    const deltas = await begun(answerOfDemoModel(call));
    // Tools fill a model's context like any text.
    const promptTokens = estimateTokens([call.messages, call.tools]);
    const reply = { id, model, promptTokens, deltas, charge };
    if (body['stream'] === true) return { stream: (response) => writeStream(response, reply) };
    return { json: await joinAnswer(reply), headers: { 'X-Orvane-Request-Id': id } };
  }

  return [
    { method: 'POST', path: /^\/v1\/chat\/completions$/, credential: 'key', answer: answerCall },
    {
      method: 'POST',
      path: /^\/v1\/responses$/,
      credential: 'key',
      answer: (request) => answerInResponsesForm(request, answerCall),
    },
  ];
}

interface Reply {
  id: string;
  model: string;
  promptTokens: number;
  deltas: AsyncIterable<Delta>;
  charge: (tokens: number) => void;
}

/** A refusal must come before the first byte, as its status could not be told afterwards. */
async function begun(deltas: AsyncGenerator<Delta>): Promise<AsyncIterable<Delta>> {
  // A generator runs nothing until it is asked for a value, so asking here brings an early throw
  // out inside answerCall.
  const first = await deltas.next();
  return (async function* () {
    // The first delta is already taken and has to be put back in front; an answer without deltas
    // yields nothing.
    if (!first.done) yield first.value;
    yield* deltas;
  })();
}

/** Charges for what was said; answers how the answer ended and what it used. */
function settle({ promptTokens, charge }: Reply, said: readonly Delta[]) {
  const content = said.map((delta) => delta.content ?? '').join('');
  const reasoning = said.map((delta) => delta.reasoning_content ?? '').join('');
  const calls = said.flatMap((delta) => delta.tool_calls ?? []);
  const message = {
    role: 'assistant',
    content,
    ...(reasoning && { reasoning_content: reasoning }),
    ...(calls.length > 0 && { tool_calls: calls }),
  };
  // The estimate covers the JSON of the whole message, keys included: the content "hello" makes 38
  // characters, so 10 tokens.
  const tokens = estimateTokens(message);
  charge(promptTokens + tokens);
  const usage = {
    prompt_tokens: promptTokens,
    completion_tokens: tokens,
    total_tokens: promptTokens + tokens,
  };
  return { message, finish_reason: calls.length > 0 ? 'tool_calls' : 'stop', usage };
}

/** The arguments of a call come bit by bit, as those of a real model do. */
function inPieces(delta: Delta): object[] {
  if (!delta.tool_calls) return [delta];
  // A call with 150 characters of arguments becomes four pieces: id, type and name with empty
  // arguments, then 64, 64 and 22 characters. The later ones carry just the index, by which a
  // reader joins them to their call.
  const pieces = delta.tool_calls.flatMap(({ function: { name, arguments: text }, ...call }) => [
    { ...call, function: { name, arguments: '' } },
    ...Array.from(text.matchAll(ARGUMENT_PIECE), ([piece]) => {
      return { index: call.index, function: { arguments: piece } };
    }),
  ]);
  return pieces.map((piece) => ({ tool_calls: [piece] }));
}

async function writeStream(response: ServerResponse, reply: Reply): Promise<void> {
  const { id, model } = reply;
  const send = (event: object) => {
    const whole = { id, object: 'chat.completion.chunk', model, ...event };
    response.write(`data: ${JSON.stringify(whole)}\n\n`);
  };
  const say = (delta: object, finish_reason: string | null = null) =>
    send({ choices: [{ index: 0, delta, finish_reason }] });
  response.writeHead(200, streamHeaders(id));
  say({ role: 'assistant' });
  const said: Delta[] = [];
  for await (const delta of reply.deltas) {
    // The caller has gone. Leaving the loop also closes the generator, and settle is not reached.
    if (response.destroyed) return;
    // Whole deltas are kept, not the pieces sent, since settle lists the calls as it finds them.
    said.push(delta);
    for (const piece of inPieces(delta)) say(piece);
  }
  const { finish_reason, usage } = settle(reply, said);
  say({}, finish_reason);
  send({ choices: [], usage });
  response.end('data: [DONE]\n\n');
}

async function joinAnswer(reply: Reply): Promise<unknown> {
  const said: Delta[] = [];
  for await (const delta of reply.deltas) said.push(delta);
  const { usage, ...choice } = settle(reply, said);
  const { id, model } = reply;
  return { id, object: 'chat.completion', model, choices: [{ index: 0, ...choice }], usage };
}
