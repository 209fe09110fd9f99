import { randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { modelsOf } from './catalogs.ts';
import { answerOfDemoModel } from './demoAnswers.ts';
import {
  type Answer,
  type ChatCall,
  type ChatMessage,
  type CloudRequest,
  type Delta,
  Refusal,
  type Route,
  type Service,
  type Upstream,
} from './contract.ts';

export function chatRoutes(service: Service): Route[] {
  const spent = { day: '', tokens: 0 };

  function checkBudget({ dailyTokens }: Upstream): void {
    const day = new Date(service.now()).toISOString().slice(0, 10);
    if (spent.day !== day) Object.assign(spent, { day, tokens: 0 });
    if (spent.tokens >= dailyTokens) throw new Refusal(429, '今天的演示额度已用完。');
  }

  async function forward(request: CloudRequest, upstream: Upstream, requestId: string) {
    checkBudget(upstream);
    const alias = String(request.body['model']);
    const answer = await fetch(`${upstream.url}/chat/completions`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${upstream.key}` },
      body: JSON.stringify({ ...request.body, model: upstream.models[alias] }),
      redirect: 'error',
      signal: request.signal,
    });
    // Passed on as it is, a refused key would look like a lost account.
    if (answer.status === 401 || answer.status === 403) {
      throw new Refusal(502, '上游模型服务拒绝了请求。');
    }
    if (!answer.ok || !answer.body) throw new Refusal(answer.status, '上游模型服务没有回答。');
    const body = answer.body;
    return {
      stream: async (response: ServerResponse) => {
        response.writeHead(200, streamHeaders(requestId, answer.headers.get('content-type')));
        const decoder = new TextDecoder();
        for await (const chunk of body as unknown as AsyncIterable<Uint8Array>) {
          const text = decoder.decode(chunk, { stream: true });
          spent.tokens += Math.ceil(text.length / 200);
          response.write(text);
        }
        response.end();
      },
    };
  }

  async function answerCall(request: CloudRequest): Promise<Answer> {
    const { body, account, token } = request;
    const model = String(body['model']);
    if (!modelsOf(service).some(({ id, kind }) => id === model && kind === 'chat')) {
      throw new Refusal(400, `没有模型 ${model}。`, 'model_not_found');
    }
    if (account.quota <= 0) throw new Refusal(403, '积分不足', 'insufficient_user_quota');
    const requestId = randomUUID().replaceAll('-', '');
    if (service.upstream) return forward(request, service.upstream, requestId);

    const call: ChatCall = {
      model,
      messages: Array.isArray(body['messages']) ? (body['messages'] as ChatMessage[]) : [],
      tools: Array.isArray(body['tools']) ? (body['tools'] as ChatCall['tools']) : [],
      signal: request.signal,
    };
    const answer = answerOfDemoModel(call);
    // A refusal must come before the first byte, as its status could not be told afterwards.
    const first = await answer.next();
    const promptTokens = Math.ceil(JSON.stringify(call.messages).length / 4);
    const charge = (tokens: number) =>
      service.state.charge(account, {
        token_name: token?.name ?? '',
        model_name: model,
        quota: Math.ceil((tokens / 100) * 50),
        request_id: requestId,
      });
    if (body['stream'] === true) {
      return {
        stream: (response) =>
          writeStream(response, { requestId, model, promptTokens, first, answer, charge }),
      };
    }
    return { json: await joinAnswer({ requestId, model, promptTokens, first, answer, charge }) };
  }

  return [
    { method: 'POST', path: /^\/v1\/chat\/completions$/, credential: 'key', answer: answerCall },
  ];
}

interface Reply {
  requestId: string;
  model: string;
  promptTokens: number;
  first: IteratorResult<Delta>;
  answer: AsyncGenerator<Delta>;
  charge: (tokens: number) => void;
}

function streamHeaders(requestId: string, type: string | null) {
  return {
    'Content-Type': type ?? 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-store',
    'X-Orvane-Request-Id': requestId,
  };
}

async function* deltasOf({ first, answer }: Reply): AsyncGenerator<Delta> {
  if (first.done) return;
  yield first.value;
  yield* answer;
}

function usage(promptTokens: number, completionTokens: number) {
  return {
    prompt_tokens: promptTokens,
    completion_tokens: completionTokens,
    total_tokens: promptTokens + completionTokens,
  };
}

async function writeStream(response: ServerResponse, reply: Reply): Promise<void> {
  const { requestId, model, promptTokens } = reply;
  const send = (event: object) => {
    const head = { id: requestId, object: 'chat.completion.chunk', model };
    return response.write(`data: ${JSON.stringify({ ...head, ...event })}\n\n`);
  };
  response.writeHead(200, streamHeaders(requestId, null));
  let finish = 'stop';
  let size = 0;
  for await (const delta of deltasOf(reply)) {
    if (delta['tool_calls']) finish = 'tool_calls';
    size += JSON.stringify(delta).length;
    const room = send({ choices: [{ index: 0, delta, finish_reason: null }] });
    if (!room)
      await Promise.race([new Promise((done) => response.once('drain', done)), sleep(500)]);
    if (response.destroyed) return;
  }
  const tokens = Math.ceil(size / 8);
  reply.charge(promptTokens + tokens);
  send({ choices: [{ index: 0, delta: {}, finish_reason: finish }] });
  send({ choices: [], usage: usage(promptTokens, tokens) });
  response.end('data: [DONE]\n\n');
}

async function joinAnswer(reply: Reply): Promise<unknown> {
  let content = '';
  const calls: unknown[] = [];
  for await (const delta of deltasOf(reply)) {
    content += typeof delta['content'] === 'string' ? delta['content'] : '';
    if (Array.isArray(delta['tool_calls'])) calls.push(...(delta['tool_calls'] as unknown[]));
  }
  const tokens = Math.ceil(content.length / 2);
  reply.charge(reply.promptTokens + tokens);
  const message = {
    role: 'assistant',
    content,
    ...(calls.length > 0 ? { tool_calls: calls } : {}),
  };
  return {
    id: reply.requestId,
    object: 'chat.completion',
    model: reply.model,
    choices: [{ index: 0, message, finish_reason: calls.length > 0 ? 'tool_calls' : 'stop' }],
    usage: usage(reply.promptTokens, tokens),
  };
}
