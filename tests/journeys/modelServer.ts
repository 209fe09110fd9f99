import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A question that reached the provider. */
interface Question {
  path: string;
  model: string;
  key: string | undefined;
}

export interface ModelServer {
  url: string;
  questions: Question[];
  /** The names it lists; null keeps a caller waiting. */
  models: string[] | null;
  stop: () => Promise<void>;
}

const sse = (events: object[]) =>
  events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');

/** One answer in the words of each interface. */
const answers: Record<string, (text: string) => string> = {
  '/v1/chat/completions': (text) =>
    `${sse([
      { choices: [{ index: 0, delta: { content: text }, finish_reason: null }] },
      { choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] },
    ])}data: [DONE]\n\n`,
  '/v1/messages': (text) =>
    sse([
      { type: 'message_start', message: { usage: { input_tokens: 5 } } },
      { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
      { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } },
      { type: 'content_block_stop', index: 0 },
      { type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage: { output_tokens: 9 } },
      { type: 'message_stop' },
    ]),
  '/api/chat': (text) =>
    [
      { message: { role: 'assistant', content: text }, done: false },
      { message: { role: 'assistant', content: '' }, done: true, done_reason: 'stop' },
    ]
      .map((line) => `${JSON.stringify(line)}\n`)
      .join(''),
};

function keyOf({ headers }: IncomingMessage): string | undefined {
  const own = headers['x-api-key'];
  return typeof own === 'string' ? own : headers.authorization?.replace('Bearer ', '');
}

/** A provider that speaks all three interfaces and lets in only who knows its key. */
export async function startModelServer(key?: string): Promise<ModelServer> {
  const questions: Question[] = [];
  const server = createServer((request, response) => {
    void (async () => {
      let body = '';
      for await (const piece of request.setEncoding('utf8')) body += String(piece);
      const path = request.url?.split('?')[0] ?? '';
      const send = (status: number, value: object) => {
        response.writeHead(status, { 'Content-Type': 'application/json' });
        response.end(JSON.stringify(value));
      };
      if (key !== undefined && keyOf(request) !== key) {
        return send(401, { error: { message: `Wrong key ${keyOf(request)}` } });
      }
      if (path === '/v1/models' || path === '/api/tags') {
        if (!provider.models) return undefined;
        const list = provider.models.map((name) => ({ id: name, name }));
        return send(200, { data: list, models: list });
      }
      const answer = answers[path];
      if (!answer) return send(404, { error: 'not found' });
      const { model } = JSON.parse(body) as { model: string };
      questions.push({ path, model, key: keyOf(request) });
      response.writeHead(200, { 'Content-Type': 'text/event-stream' });
      return response.end(answer(`这里是 ${model}。`));
    })();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const provider: ModelServer = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    questions,
    models: ['first-model', 'second-model'],
    stop: async () => {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  return provider;
}
