import type { ServerResponse } from 'node:http';
import { createParser } from 'eventsource-parser';
import {
  type Answer,
  type CloudRequest,
  estimateTokens,
  Refusal,
  streamHeaders,
  type Upstream,
} from './contract.ts';

/** What the caller knows its call by, in place of the provider's own names. */
interface Names {
  id: string;
  model: string;
}

/** A whole answer, or one event of a streamed one. */
interface Said {
  choices?: { delta?: unknown; message?: unknown }[];
  usage?: { total_tokens?: number } | null;
}

async function ask(upstream: Upstream, { body, signal }: CloudRequest, alias: string) {
  const reply = await fetch(`${upstream.url}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${upstream.key}` },
    body: JSON.stringify({ ...body, model: upstream.models[alias] }),
    redirect: 'error',
    signal,
  }).catch(() => {
    throw new Refusal(502, '上游模型服务没有回答。');
  });
  if (reply.ok) return reply;
  // The text of a refusal may quote the key.
  await reply.body?.cancel();
  // Passed on as it is, a refused key would look like a lost account.
  if (reply.status === 401 || reply.status === 403) {
    throw new Refusal(502, '上游模型服务拒绝了请求。');
  }
  throw new Refusal(reply.status, '上游模型服务没有回答。');
}

/** Lets the provider answer. `charge` gets the tokens once, before the caller sees the end. */
export async function forward(
  upstream: Upstream,
  request: CloudRequest,
  names: Names,
  charge: (tokens: number) => void,
): Promise<Answer> {
  const reply = await ask(upstream, request, names.model);
  let estimated = estimateTokens(request.body['messages']);
  let counted: number | undefined;
  const renamed = (text: string) => {
    const said = JSON.parse(text) as Said;
    for (const { delta, message } of said.choices ?? []) {
      estimated += estimateTokens(delta ?? message);
    }
    counted = said.usage?.total_tokens ?? counted;
    return { ...said, ...names };
  };

  if (request.body['stream'] !== true) {
    const json = renamed(await reply.text());
    charge(counted ?? estimated);
    return { json, headers: { 'X-Orvane-Request-Id': names.id } };
  }
  const stream = async (response: ServerResponse) => {
    response.writeHead(200, streamHeaders(names.id));
    let end = '';
    const parser = createParser({
      onEvent({ data }) {
        if (data === '[DONE]') end = 'data: [DONE]\n\n';
        else if (data) response.write(`data: ${JSON.stringify(renamed(data))}\n\n`);
      },
    });
    try {
      for await (const text of reply.body!.pipeThrough(new TextDecoderStream())) parser.feed(text);
      // Some servers leave out the blank line behind the last event.
      parser.feed('\n\n');
    } finally {
      // What was broken off has cost as well.
      charge(counted ?? estimated);
    }
    response.end(end);
  };
  return { stream };
}
