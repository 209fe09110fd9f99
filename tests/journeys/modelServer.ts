import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A question that reached the provider. */
interface Question {
  path: string;
  model: string;
  key: string | undefined;
  headers: IncomingMessage['headers'];
  /** The whole request, in the words of the interface. */
  body: string;
}

/** What the model says, in whichever interface it is asked. */
interface Answer {
  thinking?: string;
  text?: string;
  call?: { name: string; input: object };
  /** The text is said at once; the answer ends only when this is fulfilled. */
  endsWith?: Promise<unknown>;
}

/** What goes wrong instead. */
interface Failure {
  status?: number;
  /** Sent as it is, as a web page. */
  page?: string;
  /** The connection ends behind this much of an answer. */
  breaksAfter?: string;
}

export interface ModelServer {
  url: string;
  /** The one it accepts. */
  key: string;
  questions: Question[];
  /** The next questions get these; later ones are answered with the model's name. */
  replies: (Answer | Failure)[];
  /** The names it lists; null keeps a caller waiting. */
  models: string[] | null;
  stop: () => Promise<void>;
}

const sse = (events: object[]) =>
  events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');

/** One answer in the words of each interface. */
const interfaces: Record<string, (answer: Answer) => string> = {
  '/v1/chat/completions': ({ thinking, text, call }) => {
    const choice = (delta: object, finish_reason: string | null = null) => ({
      choices: [{ index: 0, delta, finish_reason }],
    });
    const called = call && { name: call.name, arguments: JSON.stringify(call.input) };
    const events = [
      ...(thinking ? [choice({ reasoning_content: thinking })] : []),
      ...(text ? [choice({ content: text })] : []),
      ...(called ? [choice({ tool_calls: [{ index: 0, id: 'call_1', function: called }] })] : []),
      choice({}, call ? 'tool_calls' : 'stop'),
    ];
    return `${sse(events)}data: [DONE]\n\n`;
  },
  '/v1/messages': ({ thinking, text, call }) => {
    const block = (content_block: object, ...deltas: object[]) => [
      { type: 'content_block_start', index: 0, content_block },
      ...deltas.map((delta) => ({ type: 'content_block_delta', index: 0, delta })),
      { type: 'content_block_stop', index: 0 },
    ];
    const said = { type: 'signature_delta', signature: 'signed' };
    const input = { type: 'input_json_delta', partial_json: JSON.stringify(call?.input) };
    return sse([
      { type: 'message_start', message: { usage: { input_tokens: 5 } } },
      ...(thinking
        ? block({ type: 'thinking', thinking: '' }, { type: 'thinking_delta', thinking }, said)
        : []),
      ...(text ? block({ type: 'text', text: '' }, { type: 'text_delta', text }) : []),
      ...(call ? block({ type: 'tool_use', id: 'call_1', name: call.name, input: {} }, input) : []),
      {
        type: 'message_delta',
        delta: { stop_reason: call ? 'tool_use' : 'end_turn' },
        usage: { output_tokens: 9 },
      },
      { type: 'message_stop' },
    ]);
  },
  '/api/chat': ({ thinking, text, call }) => {
    const called = call && { function: { name: call.name, arguments: call.input } };
    const lines = [
      ...(thinking ? [{ message: { role: 'assistant', thinking }, done: false }] : []),
      ...(text ? [{ message: { role: 'assistant', content: text }, done: false }] : []),
      ...(called ? [{ message: { role: 'assistant', tool_calls: [called] }, done: false }] : []),
      { message: { role: 'assistant', content: '' }, done: true, done_reason: 'stop' },
    ];
    return lines.map((line) => `${JSON.stringify(line)}\n`).join('');
  },
};

function keyOf({ headers }: IncomingMessage): string | undefined {
  const own = headers['x-api-key'];
  return typeof own === 'string' ? own : headers.authorization?.replace('Bearer ', '');
}

function send(response: ServerResponse, status: number, value: object | string): void {
  const isPage = typeof value === 'string';
  response.writeHead(status, { 'Content-Type': isPage ? 'text/html' : 'application/json' });
  response.end(isPage ? value : JSON.stringify(value));
}

/** A provider that speaks all three interfaces and lets in only who knows its key. */
export async function startModelServer(key?: string): Promise<ModelServer> {
  // Callers close a connection that rests: ended from here, it could take their next request with it.
  const server = createServer({ keepAliveTimeout: 0 }, (request, response) => {
    void (async () => {
      let body = '';
      for await (const piece of request.setEncoding('utf8')) body += String(piece);
      const path = request.url?.split('?')[0] ?? '';
      if (key !== undefined && keyOf(request) !== key) {
        return send(response, 401, { error: { message: `Wrong key ${keyOf(request)}` } });
      }
      if (path === '/v1/models' || path === '/api/tags') {
        if (!provider.models) return undefined;
        const list = provider.models.map((name) => ({ id: name, name }));
        return send(response, 200, { data: list, models: list });
      }
      const write = interfaces[path];
      if (!write) return send(response, 404, { error: 'not found' });
      const { model } = JSON.parse(body) as { model: string };
      provider.questions.push({ path, model, key: keyOf(request), headers: request.headers, body });
      const reply = provider.replies.shift() ?? { text: `这里是 ${model}。` };
      if ('status' in reply || 'page' in reply) {
        const { status = 200, page } = reply;
        return send(response, status, page ?? { error: { message: 'Not today' } });
      }
      response.writeHead(200, { 'Content-Type': 'text/event-stream' });
      const { breaksAfter, endsWith, text = breaksAfter ?? '' }: Answer & Failure = reply;
      const whole = write({ ...reply, text });
      if (breaksAfter === undefined && !endsWith) return response.end(whole);
      const begin = whole.slice(0, whole.indexOf('\n', whole.indexOf(text)) + 2);
      if (!endsWith) return response.write(begin, () => setTimeout(() => response.destroy(), 200));
      response.write(begin);
      await endsWith;
      return response.end(whole.slice(begin.length));
    })();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const provider: ModelServer = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    key: key ?? '',
    questions: [],
    replies: [],
    models: ['first-model', 'second-model'],
    stop: async () => {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  return provider;
}
