/*
 * Runs the model engines against a local HTTP server that plays scripted replies, and checks the
 * events they yield, the errors they throw and the requests they send. A test fills `replies`,
 * calls `collect`, which builds a new engine and drains its stream, and then looks at the returned
 * events and error or at `requests`. The server takes one reply from the queue for each request
 * and records the request before it answers. Both lists are shared by the whole module and emptied
 * before each test, so the tests must not run concurrently. Refusal wording and think tags are
 * also checked directly, without the server.
 */
import { createServer, type ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  ModelError,
  type JsonObject,
  type ModelEngine,
  type ModelEvent,
  type ModelPart,
  type ModelRequest,
} from '../contracts.ts';
import { anthropicEngine } from './anthropic.ts';
import { describeFailure, toModelError } from './refusals.ts';
import { ollamaEngine } from './ollama.ts';
import { openAiEngine } from './openai.ts';
import { responsesEngine } from './responses.ts';
import { withThinkTags } from './thinkTags.ts';

/** What the provider does: sends bytes, falls silent, or breaks the connection. */
type Step = string | Buffer | { silent: true } | { broken: true };

/**
 * Without `status` the reply is a 200, and without a content type of its own it is marked as an
 * event stream, even when its body is JSON or a refusal.
 */
interface Reply {
  status?: number;
  headers?: Record<string, string>;
  steps: Step[];
}

/**
 * A queue: the first entry answers the next request. A test that expects retries must queue one
 * reply for each attempt, in order.
 */
let replies: Reply[] = [];
/**
 * In order of arrival, with parsed bodies. Tests compare positions in this list, so an additional
 * request would shift what they look at.
 */
let requests: { path: string; headers: JsonObject; body: JsonObject }[] = [];
/**
 * Stays empty until `beforeAll` knows the port, so it must be read when an engine is built and not
 * while the module loads.
 */
let url = '';

/**
 * The request is recorded before the reply starts, so a test that has seen an answer can count on
 * finding its request in the list. With an empty queue the answer is a bare 404; tests that care
 * only about the request make use of that.
 */
const server = createServer((request, response) => {
  void (async () => {
    let body = '';
    // Decoding through `setEncoding` keeps a character whole when its bytes fall into two chunks;
    // turning each chunk into a string by itself would damage it.
    for await (const piece of request.setEncoding('utf8')) body += String(piece);
    const { url: path = '', headers } = request;
    requests.push({ path, headers, body: JSON.parse(body) as JsonObject });
    await play(replies.shift() ?? { status: 404, steps: [] }, response);
  })();
});

/**
 * Sends the steps one after another. Running out of steps closes the response properly, whereas
 * `broken` and `silent` leave early, so any step behind them is not played.
 */
async function play({ status = 200, headers, steps }: Reply, response: ServerResponse) {
  response.writeHead(status, { 'content-type': 'text/event-stream', ...headers });
  for (const step of steps) {
    // The `typeof` check has to come first, because `in` throws on a string. A Buffer is an object
    // too, but has neither key and so goes on to be written.
    if (typeof step === 'object' && 'broken' in step) return response.destroy();
    // Returning without `end` leaves the connection open with nothing more to come. The engine has
    // to finish, time out or be cancelled by itself.
    if (typeof step === 'object' && 'silent' in step) return undefined;
    await new Promise((resolve) => response.write(step, resolve));
    // Apart, so that each piece arrives by itself.
    await sleep(5);
  }
  return response.end();
}

beforeAll(async () => {
  // Port 0 lets the system pick a free port, which is then read back from `address()`.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = server.address();
  url = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
});

afterAll(() => {
  // Silent replies leave responses that are never ended. `close` alone would wait for those
  // connections, so they are cut first.
  server.closeAllConnections();
  server.close();
});

beforeEach(() => {
  replies = [];
  requests = [];
});

// Fake timers are switched on in the silence test only. Restoring them here also works when that
// test fails, so that later tests don't inherit a clock that stands still.
afterEach(() => void vi.useRealTimers());

/**
 * Functions and not engines, because `url` is not known yet when this object is built, and so that
 * each `collect` starts with a new engine. The order of the keys matters: the last test sends one
 * request for each key and takes `requests` apart in this order.
 */
const engines: Record<string, () => ModelEngine> = {
  openai: () => openAiEngine({ ...endpoint(), chatUrl: `${url}/chat`, preservesThinking: true }),
  responses: () => responsesEngine({ ...endpoint(), responsesUrl: `${url}/responses` }),
  anthropic: () => anthropicEngine({ ...endpoint(), messagesUrl: `${url}/messages` }),
  ollama: () => ollamaEngine({ ...endpoint(), chatUrl: `${url}/api/chat`, contextLimit: 8_000 }),
};

/**
 * Builds new objects on each call. `known` starts empty and `keep` stores nothing, so what an
 * engine learns from refusals in one `collect` does not reach the next.
 */
function endpoint() {
  const headers = { 'X-Extra': 'yes' };
  return {
    url,
    key: 'key-123456',
    headers,
    streams: true,
    lessons: { known: {}, keep: async () => {} },
  };
}

/**
 * The name holds Chinese characters and a space, so it tests how engines carry a tool name that
 * has to be rewritten for some providers.
 */
const lookTool = {
  name: '文件__look up',
  description: 'Looks',
  inputSchema: { type: 'object', properties: { path: { type: 'string' } } },
  readOnly: true,
};
/**
 * What `lookTool.name` becomes in requests to all engines but ollama, which sends the name as it
 * is. The tests check both directions: requests must carry this form, and tool call events must
 * come back with the tool's own name.
 */
const wireName = 'look_up_5e642dcb';

/**
 * Asks for `m1`, while the scripted answers call themselves `m1-large`. The difference shows which
 * of the two names an event carries.
 */
const question: ModelRequest = {
  model: 'm1',
  system: 'Be brief.',
  messages: [{ role: 'user', parts: [{ type: 'text', text: 'Hi' }] }],
  tools: [lookTool],
};

/** `onText` runs whenever words have come; it is given the way to cancel. */
async function collect(
  engine: string,
  request = question,
  onText = (_stop: AbortController) => {},
) {
  // Lives outside the `try`, so the events that came before a failure are returned along with the
  // error.
  const events: ModelEvent[] = [];
  const stop = new AbortController();
  try {
    for await (const event of engines[engine]!().stream(request, stop.signal)) {
      events.push(event);
      // Runs inside the loop, before the next event is asked for. The silence and cancel tests
      // rely on this to act while the stream is waiting for more.
      if (event.type === 'text') onText(stop);
    }
  } catch (error) {
    // Handed back and not thrown, so a test can look at both. A test that ignores `error` will not
    // notice a failure, which the tests that only inspect requests make use of.
    return { events, error };
  }
  return { events };
}

/**
 * Strings go out unquoted, which is needed for `[DONE]`. Each event becomes an array element of
 * its own and therefore a separate step of the reply.
 */
const sse = (...events: (object | string)[]) =>
  events.map((event) => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`);
/**
 * One JSON record to a line, the form in which ollama streams.
 */
const lines = (...records: object[]) => records.map((record) => `${JSON.stringify(record)}\n`);

/** Cuts the bytes of a text in the middle of its first Chinese character. */
function cutInCharacter(text: string): Buffer[] {
  // In UTF-8 the first byte above 0x7f opens a multi-byte character, and the `+ 1` keeps just that
  // byte in the first piece. For `a你好` the first piece ends with E4 and the second begins with BD
  // A0, so an engine that decodes each piece alone would yield broken characters. The text must
  // contain such a character: without one, `findIndex` gives -1 and the first piece is empty.
  const bytes = Buffer.from(text);
  const at = bytes.findIndex((byte) => byte > 0x7f) + 1;
  return [bytes.subarray(0, at), bytes.subarray(at)];
}

/**
 * `finish` stays null while the answer is still running; a reason marks its last choice.
 */
const delta = (content: JsonObject, finish: string | null = null) => ({
  model: 'm1-large',
  choices: [{ index: 0, delta: content, finish_reason: finish }],
});
/**
 * `index` tells which call a piece belongs to. The id and name come with the first piece only, and
 * later pieces add to the arguments.
 */
const piece = (index: number, call: JsonObject) => delta({ tool_calls: [{ index, ...call }] });
const block = (index: number, content_block: JsonObject) => ({
  type: 'content_block_start',
  index,
  content_block,
});
const blockDelta = (index: number, content: JsonObject) => ({
  type: 'content_block_delta',
  index,
  delta: content,
});
/**
 * Anthropic counts cached tokens apart from `input_tokens`, while the usage event holds the whole
 * input: 5 + 100 + 20 gives the 125 expected below.
 */
const messageStart = {
  type: 'message_start',
  message: {
    model: 'm1-large',
    usage: { input_tokens: 5, cache_read_input_tokens: 100, cache_creation_input_tokens: 20 },
  },
};
const messageEnd = (stop_reason: string) => [
  { type: 'message_delta', delta: { stop_reason }, usage: { output_tokens: 9 } },
  { type: 'message_stop' },
];

/** An answer in OpenAI's newer form: its items, and the pieces in which they come. */
const items = {
  reasoning: {
    type: 'reasoning',
    id: 'rs_1',
    status: null,
    summary: [
      { type: 'summary_text', text: 'Hm' },
      { type: 'summary_text', text: 'So' },
    ],
    encrypted_content: 'SECRET',
  },
  message: {
    type: 'message',
    id: 'msg_1',
    status: 'completed',
    role: 'assistant',
    content: [{ type: 'output_text', text: 'a你好', annotations: [] }],
  },
  call: {
    type: 'function_call',
    id: 'fc_1',
    status: 'completed',
    call_id: 'c1',
    name: wireName,
    arguments: '{"path":"a"}',
  },
};
const responseUsage = {
  input_tokens: 12,
  output_tokens: 3,
  input_tokens_details: { cached_tokens: 8 },
};
/**
 * `Object.values` keeps the order in which `items` is written: reasoning, message, call. The test
 * of the whole answer expects its events in that order.
 */
const completed = {
  model: 'm1-large',
  status: 'completed',
  error: null,
  output: Object.values(items),
  usage: responseUsage,
};
/**
 * The event that preserves a provider's own item, so that it can be sent back later. Its text is
 * empty because the words come in events of their own, and `model` is the requested name, not the
 * one the provider reported. For a message or a call the expected item leaves out the content or
 * arguments too.
 */
const kept = (item: object) => ({
  type: 'thinking',
  text: '',
  extras: { form: 'items', model: 'm1', item },
});
const added = (item: object) => ({ type: 'response.output_item.added', item });
const done = (item: object) => ({ type: 'response.output_item.done', item });
const said = (kind: string, words: string) => ({ type: `response.${kind}.delta`, delta: words });

/**
 * `r1` is not in the scripted bodies; it has to be taken from a response header.
 */
const response = { type: 'response', requestId: 'r1', resolvedModel: 'm1-large' };
/**
 * The complete call. Rows for cut-off calls override it with an empty input and `cutAfter`, the
 * length of the arguments received so far: 4 for `{"pa`, and 0 when none came.
 */
const call = { type: 'tool_call', id: 'c1', name: lookTool.name, input: { path: 'a' } };
const text = (value: string) => ({ type: 'text', text: value });
const end = (reason: string) => ({ type: 'end', reason });

/**
 * Each row holds the engine, a title, the steps played and the exact events expected. Further
 * points the rows settle: `end` comes last even when usage arrives behind the finish reason, two
 * summary parts are separated by a thinking event of two line breaks, and an answer with a
 * complete tool call ends with `tool_calls` even where ollama reports `stop`.
 */
const answers: [string, string, Step[], object[]][] = [
  [
    'openai',
    'thinking, text cut inside a character, a call in pieces, usage behind the end',
    [
      ...sse(delta({ role: 'assistant', content: '' }), delta({ reasoning_content: 'Hm' })),
      ...cutInCharacter(sse(delta({ content: 'a你好' }))[0]!),
      ...sse(
        piece(0, { id: 'c1', function: { name: wireName, arguments: '' } }),
        piece(0, { function: { arguments: '{"pa' } }),
        piece(0, { function: { arguments: 'th":"a"}' } }),
        delta({}, 'tool_calls'),
        {
          choices: [],
          usage: {
            prompt_tokens: 12,
            completion_tokens: 3,
            prompt_tokens_details: { cached_tokens: 8 },
          },
        },
        '[DONE]',
      ),
    ],
    [
      response,
      { type: 'thinking', text: 'Hm' },
      text('a你好'),
      call,
      { type: 'usage', usage: { inputTokens: 12, outputTokens: 3, cacheReadTokens: 8 } },
      end('tool_calls'),
    ],
  ],
  [
    'openai',
    'a connection left open behind the answer, without usage or end mark',
    [...sse(delta({ content: 'Hi' }), delta({}, 'stop')), { silent: true }],
    [response, text('Hi'), end('stop')],
  ],
  ...['length', 'MAX_TOKENS', 'model_context_window_exceeded'].map(
    (reason): [string, string, Step[], object[]] => [
      'openai',
      `a call cut off by the output limit (${reason})`,
      sse(
        piece(0, { id: 'c1', function: { name: wireName, arguments: '{"pa' } }),
        delta({}, reason),
      ),
      [response, { ...call, input: {}, cutAfter: 4 }, end('length')],
    ],
  ),
  [
    'responses',
    'thoughts in two parts, text cut inside a character, a call in pieces, usage with memory',
    [
      ...sse(
        { type: 'response.created', response: { model: 'm1-large', status: 'in_progress' } },
        added({ type: 'reasoning', id: 'rs_1', summary: [] }),
        { type: 'response.reasoning_summary_part.added', summary_index: 0 },
        said('reasoning_summary_text', 'Hm'),
        { type: 'response.reasoning_summary_part.added', summary_index: 1 },
        said('reasoning_summary_text', 'So'),
        done(items.reasoning),
        added({ type: 'message', id: 'msg_1', content: [] }),
      ),
      ...cutInCharacter(sse(said('output_text', 'a你好'))[0]!),
      ...sse(
        { type: 'response.output_text.done', text: 'a你好' },
        done(items.message),
        added({ ...items.call, arguments: '' }),
        said('function_call_arguments', '{"path"'),
        said('function_call_arguments', ':"a"}'),
        done(items.call),
        { type: 'response.completed', response: completed },
      ),
      { silent: true },
    ],
    [
      response,
      { type: 'thinking', text: 'Hm', extras: { form: 'items' } },
      { type: 'thinking', text: '\n\n', extras: { form: 'items' } },
      { type: 'thinking', text: 'So', extras: { form: 'items' } },
      kept({
        type: 'reasoning',
        id: 'rs_1',
        summary: items.reasoning.summary,
        encrypted_content: 'SECRET',
      }),
      text('a你好'),
      kept({ type: 'message', id: 'msg_1', status: 'completed' }),
      call,
      kept({ type: 'function_call', id: 'fc_1', status: 'completed' }),
      { type: 'usage', usage: { inputTokens: 12, outputTokens: 3, cacheReadTokens: 8 } },
      end('tool_calls'),
    ],
  ],
  ...[
    { reason: 'max_output_tokens', ends: 'length' },
    { reason: 'content_filter', ends: 'refusal' },
  ].map(({ reason, ends }): [string, string, Step[], object[]] => [
    'responses',
    `a call cut off by ${reason}`,
    sse(
      { type: 'response.created', response: { model: 'm1-large' } },
      added({ type: 'function_call', call_id: 'c1', name: wireName, arguments: '' }),
      said('function_call_arguments', '{"pa'),
      { type: 'response.incomplete', response: { incomplete_details: { reason } } },
    ),
    [response, { ...call, input: {}, cutAfter: 4 }, kept({ type: 'function_call' }), end(ends)],
  ]),
  [
    'anthropic',
    'signed thinking, text cut inside a character, a call in pieces, usage with memory',
    [
      ...sse(messageStart, block(0, { type: 'thinking', thinking: '' })),
      ...sse(
        blockDelta(0, { type: 'thinking_delta', thinking: 'Hm' }),
        blockDelta(0, { type: 'signature_delta', signature: 'sig' }),
        block(1, { type: 'text', text: '' }),
      ),
      ': ping\n\n',
      ...cutInCharacter(sse(blockDelta(1, { type: 'text_delta', text: 'a你好' }))[0]!),
      ...sse(
        block(2, { type: 'tool_use', id: 'c1', name: wireName, input: {} }),
        blockDelta(2, { type: 'input_json_delta', partial_json: '{"path"' }),
        blockDelta(2, { type: 'input_json_delta', partial_json: ':"a"}' }),
        ...messageEnd('tool_use'),
      ),
    ],
    [
      response,
      { type: 'thinking', text: 'Hm' },
      { type: 'thinking', text: '', signature: 'sig' },
      text('a你好'),
      call,
      {
        type: 'usage',
        usage: { inputTokens: 125, outputTokens: 9, cacheReadTokens: 100, cacheWriteTokens: 20 },
      },
      end('tool_calls'),
    ],
  ],
  [
    'anthropic',
    'a call cut off before its arguments',
    sse(
      { type: 'message_start', message: { model: 'm1-large' } },
      block(0, { type: 'tool_use', id: 'c1', name: wireName, input: {} }),
      { type: 'message_delta', delta: { stop_reason: 'max_tokens' } },
    ),
    [response, { ...call, input: {}, cutAfter: 0 }, end('length')],
  ],
  [
    'ollama',
    'thinking, text cut inside a character, a whole call, usage',
    [
      ...lines({ model: 'm1-large', message: { thinking: 'Hm' } }),
      ...cutInCharacter(lines({ message: { content: 'a你好' } })[0]!),
      ...lines(
        {
          message: {
            tool_calls: [{ function: { name: lookTool.name, arguments: { path: 'a' } } }],
          },
        },
        {
          message: { content: '' },
          done: true,
          done_reason: 'stop',
          prompt_eval_count: 7,
          eval_count: 2,
        },
      ),
    ],
    [
      response,
      { type: 'thinking', text: 'Hm' },
      text('a你好'),
      { ...call, id: expect.any(String) as string },
      { type: 'usage', usage: { inputTokens: 7, outputTokens: 2 } },
      end('tool_calls'),
    ],
  ],
];

// An error would add a key to the result, so comparing with `{ events }` also proves that nothing
// was thrown. Rows that end in silence show that the engine finishes without waiting for the
// connection to close.
test.for(answers)('%s: %s', async ([engine, , steps, events]) => {
  replies = [{ headers: { 'x-request-id': 'r1' }, steps }];
  expect(await collect(engine, question)).toEqual({ events });
});

// The same answer in three providers' forms, sent as a single JSON body although a stream was
// requested. All three must lead to the same list of events.
test.for([
  [
    'openai',
    {
      model: 'm1-large',
      choices: [
        {
          message: {
            reasoning_content: 'Hm',
            content: 'Hi',
            tool_calls: [{ id: 'c1', function: { name: wireName, arguments: '{"path":"a"}' } }],
          },
          finish_reason: 'tool_calls',
        },
      ],
    },
  ],
  [
    'anthropic',
    {
      type: 'message',
      model: 'm1-large',
      content: [
        { type: 'thinking', thinking: 'Hm' },
        { type: 'text', text: 'Hi' },
        { type: 'tool_use', id: 'c1', name: wireName, input: { path: 'a' } },
      ],
      stop_reason: 'tool_use',
    },
  ],
  [
    'ollama',
    {
      model: 'm1-large',
      message: {
        thinking: 'Hm',
        content: 'Hi',
        tool_calls: [{ function: { name: lookTool.name, arguments: { path: 'a' } } }],
      },
      done: true,
    },
  ],
] as const)('%s: a whole answer instead of a stream', async ([engine, body]) => {
  // This content type replaces the event stream default of `play`. The request id comes under
  // another header name than in the streamed answers and must be found there as well.
  const headers = { 'content-type': 'application/json', 'x-orvane-request-id': 'r1' };
  replies = [{ headers, steps: [JSON.stringify(body)] }];
  // Ollama's body has no call id, so the engine must supply one. The shared expectation therefore
  // accepts any string, for the other two engines as well.
  const wholeCall = { ...call, id: expect.any(String) as string };
  const thinking = { type: 'thinking', text: 'Hm' };
  expect(await collect(engine)).toEqual({
    events: [response, thinking, text('Hi'), wholeCall, end('tool_calls')],
  });
});

test('responses: a whole answer instead of a stream', async () => {
  const headers = { 'content-type': 'application/json' };
  replies = [{ headers, steps: [JSON.stringify(completed)] }];
  const { events } = await collect('responses');
  // Shows an event's text, or its type when the text is empty. The bare `thinking` entries are
  // thus the preserved items, one behind each part of the answer. Both summary parts arrive here
  // as one text, not as the three events of the streamed form.
  expect(events.map((event) => ('text' in event && event.text) || event.type)).toEqual([
    'response',
    'Hm\n\nSo',
    'thinking',
    'a你好',
    'thinking',
    'tool_call',
    'thinking',
    'usage',
    'end',
  ]);
});

// The first reasoning item has text behind it and is sent back; the last has nothing behind it and
// must be dropped. `toMatchObject` compares array lengths, so a fourth input entry would fail the
// test.
test('responses: reasoning stays away when what followed it has not come', async () => {
  const own = (item: object) => kept(item) as ModelPart;
  const parts = [own(items.reasoning), text('Half') as ModelPart, own({ type: 'reasoning' })];
  const messages = [...question.messages, { role: 'assistant' as const, parts }];
  // No reply is queued, so the server answers 404 and `collect` swallows the error. Only the
  // recorded request counts here.
  await collect('responses', { ...question, messages });
  expect(requests[0]?.body['input']).toMatchObject([
    { role: 'user' },
    { type: 'reasoning', encrypted_content: 'SECRET' },
    { type: 'message', content: [{ text: 'Half' }] },
  ]);
});

/**
 * The shortest stream that makes each engine yield `Hi`, without any finish mark, so the tests can
 * choose what happens next. An engine added to `engines` needs an entry here too, or spreading the
 * missing steps throws.
 */
const firstWords: Record<string, Step[]> = {
  responses: sse(said('output_text', 'Hi')),
  openai: sse(delta({ content: 'Hi' })),
  anthropic: sse(messageStart, blockDelta(0, { type: 'text_delta', text: 'Hi' })),
  ollama: lines({ model: 'm1-large', message: { content: 'Hi' } }),
};

describe.for(Object.keys(engines))('%s', (engine) => {
  const refused = (status: number, body: object | string) => ({
    status,
    steps: [typeof body === 'string' ? body : JSON.stringify(body)],
  });

  // Each row gives the reply, the expected kind of error and a part of the message shown to the
  // user. The kind depends on more than the status: a 403 whose code speaks of quota is `credits`,
  // and a 400 about a long prompt is `context`. The row that quotes the key expects it masked. The
  // endless line is 40 pieces of a million characters without a line break, which must end in an
  // error.
  test.for<[string, Reply, ModelError['kind'], string]>([
    ['wrong key', refused(401, { error: { message: 'Bad key key-123456' } }), 'sign-in', 'API Key'],
    ['no credits', refused(402, { error: { message: 'Pay' } }), 'credits', 'Pay'],
    [
      'used up points',
      refused(403, { error: { code: 'insufficient_user_quota', message: '积分不足' } }),
      'credits',
      '积分不足',
    ],
    ['too many requests', refused(429, { error: { message: 'Slow' } }), 'temporary', 'Slow'],
    ['a fault', refused(500, '<html>proxy</html>'), 'temporary', '（500）。'],
    [
      'a long conversation',
      refused(400, { error: { message: 'prompt is too long: 9 > 8' } }),
      'context',
      '太长',
    ],
    [
      'another refusal, which quotes the key',
      refused(400, { error: { message: 'No model for key-123456' } }),
      'other',
      'No model for •••',
    ],
    ['a redirect', { status: 307, headers: { location: '/x' }, steps: [] }, 'other', '跳转'],
    ['a wrong path', refused(404, { error: { message: 'No such model' } }), 'other', '地址或模型'],
    [
      'the page of a web site',
      { headers: { 'content-type': 'text/html; charset=utf-8' }, steps: ['<!doctype html>'] },
      'other',
      '请检查 API 地址',
    ],
    ['a line without an end', { steps: Array(40).fill('x'.repeat(1e6)) }, 'other', '过长'],
  ])('%s', async ([, reply, kind, message]) => {
    replies = [reply];
    const { events, error } = await collect(engine);
    // Not even the `response` event may come before a refusal.
    expect(events).toEqual([]);
    expect(error).toBeInstanceOf(ModelError);
    expect(error).toMatchObject({ kind, message: expect.stringContaining(message) as string });
    // Engines must not repeat these requests themselves, not even the temporary ones. The redirect
    // points back to this server, so following it would show up as a second request.
    expect(requests).toHaveLength(1);
  });

  // `broken` destroys the connection, while the empty list lets the response end properly but
  // without a finish mark. Both must give a temporary error.
  test.for<[string, Step[], ModelError['kind'], string]>([
    ['a broken connection', [{ broken: true }], 'temporary', '连接中断'],
    ['an end too early', [], 'temporary', '中断'],
  ])('%s after the first words', async ([, steps, kind, message]) => {
    replies = [{ steps: [...firstWords[engine]!, ...steps] }];
    const { events, error } = await collect(engine);
    // The words already received are kept, and no `end` event may follow them, since that would
    // make the answer look complete.
    expect(events.at(-1)).toEqual(text('Hi'));
    expect(error).toMatchObject({ kind, message: expect.stringContaining(message) as string });
  });

  test('five minutes of silence after the first words', async () => {
    // Only these two timers are faked; the rest stay real, so that the network traffic between
    // server and engine keeps moving.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    replies = [{ steps: [...firstWords[engine]!, { silent: true }] }];
    // 300,000 ms are the five minutes. The clock jumps when the first words have come, so the
    // engine's timer must already be running by then.
    const { error } = await collect(engine, question, () => vi.advanceTimersByTime(300_000));
    expect(error).toMatchObject({ kind: 'other', message: '模型服务长时间没有响应。' });
  });

  test('a cancel ends the request at once, as the caller’s own', async () => {
    replies = [{ steps: [...firstWords[engine]!, { silent: true }] }];
    const { error } = await collect(engine, question, (stop) => stop.abort('stopped'));
    // The caller's abort reason must come out unchanged, not wrapped in a `ModelError`, so that a
    // cancel can be told from a failure of the provider.
    expect(error).toBe('stopped');
  });
});

// These replies have status 200, so the kind can only come from the error in the body. It is found
// at different places: in an `error` object, directly on the event, inside `response`, or as a
// bare string from ollama.
test('a fault reported inside the stream is told apart like any other', async () => {
  const error = { type: 'overloaded_error', message: 'Busy' };
  replies = [{ steps: sse(messageStart, { type: 'error', error }) }];
  expect((await collect('anthropic')).error).toMatchObject({ kind: 'temporary' });
  replies = [{ steps: sse({ error: { code: 'insufficient_quota', message: 'Empty' } }) }];
  expect((await collect('openai')).error).toMatchObject({
    kind: 'credits',
    message: expect.stringContaining('Empty。') as string,
  });
  const failed = { status: 'failed', error: { code: 'server_error', message: 'Sorry' } };
  const reported = { type: 'error', code: 'rate_limit_exceeded', message: 'Slow' };
  // The responses form has two ways to report a fault: a failed response, and an `error` event
  // with the code at its top level.
  for (const event of [{ type: 'response.failed', response: failed }, reported]) {
    replies = [{ steps: sse(event) }];
    expect((await collect('responses')).error).toMatchObject({ kind: 'temporary' });
  }
  replies = [{ steps: lines({ error: 'model "m1" not found' }) }];
  expect((await collect('ollama')).error).toMatchObject({
    message: expect.stringContaining('model "m1" not found') as string,
  });
});

// The second entry is the limit to be read from the refusal, or undefined when none is to be
// taken. The right number may stand first or last: `210000 tokens > 200000 maximum` gives 200,000,
// but `Limit 30000, Requested 342389` gives 30,000. From a range such as `[1, 30720]` the upper
// end counts. Numbers alone are not enough: `at least 1, got -186` still means too long, but
// yields no limit.
test.for<[string | object, number | undefined]>([
  ["This model's maximum context length is 65536 tokens. However, you requested 70000", 65_536],
  ['prompt is too long: 210000 tokens > 200000 maximum', 200_000],
  ['Prompt contains 40000 tokens, too large for model with 32768 maximum context length', 32_768],
  ['Range of input length should be [1, 30720]', 30_720],
  ['Invalid request: Your request exceeded model token limit: 8192 (requested: 9000)', 8_192],
  ['Prompt exceeds max length', undefined],
  [
    'The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).',
    1_048_576,
  ],
  ["This model's maximum prompt length is 131072 but the request contains 140000 tokens.", 131_072],
  [{ message: 'the request exceeds the available context size', n_ctx: 4_096 }, 4_096],
  ['Input tokens exceed the configured limit of 272000 tokens.', 272_000],
  ['length of prompt_tokens (40000) must be less than max_seq_len (32768).', 32_768],
  ['Total tokens of image and text exceed max message tokens', undefined],
  ['Request body too large for gpt-4o model. Max size: 8000 tokens.', 8_000],
  ['Request too large for m on tokens per min (TPM): Limit 30000, Requested 342389.', 30_000],
  ['Please reduce the length of the messages or completion.', undefined],
  ['max_tokens must be at least 1, got -186.', undefined],
  ['However, the model is loaded with context length of only 4096 tokens', 4_096],
  ['The number of tokens to keep (n_keep: 9000) is not less than n_ctx: 4096', undefined],
  [{ code: '1261', message: 'Prompt 超长' }, undefined],
  [{ message: 'Provider returned error', metadata: { raw: 'prompt is too long' } }, undefined],
])('%j means too long', ([error, contextLimit]) => {
  const failure = describeFailure({ error }, 400, endpoint());
  expect(toModelError(failure)).toMatchObject({ kind: 'context', details: { contextLimit } });
});

test('a refusal that lists fields names them to the user, without what was sent', () => {
  // The path in `loc` is joined with dots to `body.seed`. The `input` sent by the user holds words
  // that also occur in refusals for length, and the exact comparison below proves that they stay
  // out of the message.
  const detail = [{ loc: ['body', 'seed'], msg: 'Not permitted', input: 'context length' }];
  const failure = describeFailure({ object: 'error', message: { detail } }, 422, endpoint());
  expect(toModelError(failure).message).toBe('模型服务返回错误（422）：body.seed: Not permitted');
});

// Each row gives the model's output, then the thinking and the text expected from it. Only a tag
// at the start opens thinking, with white space before it allowed; a later `<think>` remains text.
// White space around the tags is dropped. A tag still unfinished when the stream ends, such as
// `<thin` or `</thi`, must be given out as it stands and not lost.
test.for([
  ['\n<think>Hm, a < b</think>\n\nSo <think>', 'Hm, a < b', 'So <think>'],
  ['<think>\n\n</think>\n\nHi', '', 'Hi'],
  ['<think>Cut off </thi', 'Cut off </thi', ''],
  ['The tag <think>x</think>', '', 'The tag <think>x</think>'],
  [' <thin', '', ' <thin'],
] as const)(
  '%j is thinking %j and text %j, whole or by letters',
  async ([said, thinking, text]) => {
    // Letter by letter, each tag is spread over many events, so the wrapper has to hold back what
    // might still become a tag.
    for (const pieces of [[said], said.split('')]) {
      const engine = withThinkTags({
        async *stream() {
          for (const piece of pieces) yield { type: 'text', text: piece };
          yield { type: 'end', reason: 'stop' };
        },
      });
      // Pieces are added up by type, since how many events the words come in is not part of what
      // is tested.
      const read = { thinking: '', text: '' };
      for await (const event of engine.stream(question, new AbortController().signal)) {
        if (event.type === 'text' || event.type === 'thinking') read[event.type] += event.text;
      }
      expect(read).toEqual({ thinking, text });
    }
  },
);

test('what a model does not know is left out of a second request', async () => {
  const refusal = (message: string) => ({
    status: 400,
    steps: [JSON.stringify({ error: { message } })],
  });
  const thinking = { ...question, thinkingEffort: 'max' };
  // Effort `max` goes out as `xhigh`. The first refusal lowers it to `high`, although it says the
  // parameter is unsupported, and only the second removes it. That makes three requests, and the
  // last reply must be a proper answer to end the series.
  replies = [refusal('Unsupported parameter: reasoning_effort'), refusal('No reasoning_effort')];
  replies.push({ steps: sse(delta({}, 'stop')) });
  await collect('openai', thinking);
  expect(requests.map(({ body }) => body['reasoning_effort'])).toEqual([
    'xhigh',
    'high',
    undefined,
  ]);

  // `beforeEach` runs between tests only, so each round within this test has to empty the list
  // itself.
  requests = [];
  // The refused name begins with `stream`. Only `stream_options` may be given up for it; the
  // second request must still ask for a stream.
  replies = [refusal("Unsupported parameter: 'stream_options'")];
  replies.push({ steps: sse(delta({}, 'stop')) });
  await collect('openai');
  expect(requests[1]?.body).toMatchObject({ stream: true });

  requests = [];
  replies = [
    refusal('Your organization must be verified to generate reasoning summaries.'),
    refusal("Unsupported value: 'xhigh' is not supported with the 'm1' model."),
    { steps: sse({ type: 'response.completed', response: {} }) },
  ];
  await collect('responses', thinking);
  // Each refusal takes away just what it names: first the summary goes while the effort stays,
  // then the effort drops one step.
  expect(requests.map(({ body }) => body['reasoning'])).toEqual([
    { effort: 'xhigh', summary: 'auto' },
    { effort: 'xhigh' },
    { effort: 'high' },
  ]);

  requests = [];
  replies = [
    refusal('max_tokens: 32000 > 8192, which is the maximum'),
    refusal('thinking.type.enabled is not supported. Use thinking.type.adaptive'),
    refusal('thinking.adaptive.display: Extra inputs are not permitted'),
    refusal('adaptive thinking is not supported'),
  ];
  replies.push({ steps: sse(...messageEnd('end_turn')) });
  await collect('anthropic', { ...thinking, thinkingEffort: 'low' });
  // Four refusals give five requests, and every change lasts through the later ones. The output
  // limit falls to the 8,192 named in the refusal, then thinking goes from a fixed budget to
  // adaptive, loses its `display`, and finally disappears.
  expect(requests.map(({ body }) => [body['max_tokens'], body['thinking']])).toEqual([
    [32_000, { type: 'enabled', budget_tokens: 4_000 }],
    [8_192, { type: 'enabled', budget_tokens: 4_000 }],
    [8_192, { type: 'adaptive', display: 'summarized' }],
    [8_192, { type: 'adaptive' }],
    [8_192, undefined],
  ]);

  requests = [];
  replies = [
    refusal('thinking.type.enabled is not supported. Use thinking.type.adaptive'),
    refusal('output_config: Extra inputs are not permitted'),
    { steps: sse(...messageEnd('end_turn')) },
  ];
  await collect('anthropic', thinking);
  // When `output_config` is refused after the switch to adaptive, thinking is given up altogether,
  // not just that one field.
  expect(requests.map(({ body }) => body['thinking'])).toMatchObject([
    { type: 'enabled' },
    { type: 'adaptive' },
    undefined,
  ]);

  requests = [];
  // Here the limit covers input and output together, so the new `max_tokens` is what the input
  // leaves over: 200,000 - 190,000 = 10,000. In the earlier refusal the number named was the
  // output limit itself.
  const counted = 'input length and `max_tokens` exceed context limit: 190000 + 32000 > 200000';
  replies = [refusal(counted), { steps: sse(...messageEnd('end_turn')) }];
  await collect('anthropic');
  expect(requests.map(({ body }) => body['max_tokens'])).toEqual([32_000, 10_000]);
});

test('a conversation with tools, images and thinking takes each provider’s form', async () => {
  const image = { type: 'image' as const, data: 'AAAA', mimeType: 'image/png' };
  // Brings together what providers represent differently: an image from the user, signed thinking,
  // a tool call, and a failed result that itself contains an image and is followed by more text in
  // the same message.
  const conversation: ModelRequest = {
    ...question,
    messages: [
      { role: 'user', parts: [{ type: 'text', text: 'Look' }, image] },
      {
        role: 'assistant',
        parts: [
          { type: 'thinking', text: 'Hm', signature: 'sig' },
          { type: 'tool_call', id: 'c1', name: lookTool.name, input: { path: 'a' } },
        ],
      },
      {
        role: 'user',
        parts: [
          {
            type: 'tool_result',
            callId: 'c1',
            parts: [{ type: 'text', text: 'no' }, image],
            failed: true,
          },
          { type: 'text', text: 'And?' },
        ],
      },
    ],
  };
  // One after another, so the requests are recorded in the order of the keys. The queue is empty
  // and each engine gets a 404, which it doesn't repeat, leaving exactly one request for each.
  for (const engine of Object.keys(engines)) await collect(engine, conversation);
  const [openai, responses, anthropic, ollama] = requests;
  const imageUrl = { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } };
  expect(openai?.headers).toMatchObject({ authorization: 'Bearer key-123456', 'x-extra': 'yes' });
  // The tool message carries text only, so the image of the result moves to the user message
  // behind it, with a label naming the tool and its input, ahead of the user's own words. The call
  // id is rewritten, and it must be the same in the call and in its result or the two no longer
  // belong together.
  expect(openai?.body['messages']).toEqual([
    { role: 'system', content: 'Be brief.' },
    { role: 'user', content: [text('Look'), imageUrl] },
    {
      role: 'assistant',
      content: null,
      reasoning_content: 'Hm',
      tool_calls: [
        {
          id: '0PYxyh3bq',
          type: 'function',
          function: { name: wireName, arguments: '{"path":"a"}' },
        },
      ],
    },
    { role: 'tool', tool_call_id: '0PYxyh3bq', content: 'no' },
    {
      role: 'user',
      content: [text(`[From ${lookTool.name} {"path":"a"}:]`), imageUrl, text('And?')],
    },
  ]);
  const inputText = (value: string) => ({ type: 'input_text', text: value });
  const inputImage = { type: 'input_image', image_url: 'data:image/png;base64,AAAA' };
  expect(responses?.headers).toMatchObject({ authorization: 'Bearer key-123456' });
  expect(responses?.body).toMatchObject({ instructions: 'Be brief.', store: false });
  // The image moves and the id changes as in the form above. The thinking is missing here: it has
  // a signature but no preserved item in this provider's form.
  expect(responses?.body['input']).toEqual([
    { role: 'user', content: [inputText('Look'), inputImage] },
    {
      type: 'function_call',
      call_id: '0PYxyh3bq',
      name: wireName,
      arguments: '{"path":"a"}',
    },
    { type: 'function_call_output', call_id: '0PYxyh3bq', output: 'no' },
    {
      role: 'user',
      content: [inputText(`[From ${lookTool.name} {"path":"a"}:]`), inputImage, inputText('And?')],
    },
  ]);
  const source = { type: 'base64', media_type: 'image/png', data: 'AAAA' };
  expect(anthropic?.headers).toMatchObject({ 'x-api-key': 'key-123456' });
  // This form keeps the call id, the signature and the image inside the tool result, and it alone
  // has a field for the failure. The cache mark sits on the last part of the last message.
  expect(anthropic?.body['messages']).toEqual([
    { role: 'user', content: [text('Look'), { type: 'image', source }] },
    {
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: 'Hm', signature: 'sig' },
        { type: 'tool_use', id: 'c1', name: wireName, input: { path: 'a' } },
      ],
    },
    {
      role: 'user',
      content: [
        {
          type: 'tool_result',
          tool_use_id: 'c1',
          content: [text('no'), { type: 'image', source }],
          is_error: true,
        },
        { ...text('And?'), cache_control: { type: 'ephemeral' } },
      ],
    },
  ]);
  // The `contextLimit` given to the engine must reach the provider as `num_ctx`.
  expect(ollama?.body).toMatchObject({ options: { num_ctx: 8_000 } });
  // Images are bare base64 in a list of their own, with no media type. Results refer to the tool
  // by name because calls have no id here, and the user's words behind a result become a separate
  // message.
  expect(ollama?.body['messages']).toEqual([
    { role: 'system', content: 'Be brief.' },
    { role: 'user', content: 'Look', images: ['AAAA'] },
    {
      role: 'assistant',
      content: '',
      thinking: 'Hm',
      tool_calls: [{ function: { name: lookTool.name, arguments: { path: 'a' } } }],
    },
    { role: 'tool', tool_name: lookTool.name, content: 'no', images: ['AAAA'] },
    { role: 'user', content: 'And?' },
  ]);
});
