/*
 * Checks how the demo model picks its answers, and that they survive the way through HTTP. A local
 * server runs `answerChatCompletion`, and `openAiEngine` talks to it as a client would. `answerOf`
 * reduces both this engine and the direct one to the same comparable form.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openAiEngine } from '../models/openai.ts';
import type { ModelEngine, ModelMessage, ModelRequest } from '../seams.ts';
import { abilities } from './abilities.ts';
import { answerChatCompletion } from './chatCompletions.ts';
import { demoEngine } from './engine.ts';

const server = createServer((request, response) => void answerChatCompletion(request, response));
let address: string;
beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the address is known only after `listening`.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

const tool = { name: 'developer__shell', description: '', inputSchema: {}, readOnly: false };
const user = (text: string): ModelMessage => ({ role: 'user', parts: [{ type: 'text', text }] });

/**
 * Drains one answer. Text is joined because the pieces may be cut differently; call ids and the
 * `response` event are left out because they differ from one way to the other. What remains, in
 * its order, must be equal.
 */
async function answerOf(engine: ModelEngine, messages: ModelMessage[]) {
  const request: ModelRequest = {
    model: 'orvane-demo',
    system: 'Be kind',
    messages,
    tools: [tool],
  };
  let text = '';
  const others: unknown[] = [];
  for await (const event of engine.stream(request, new AbortController().signal)) {
    if (event.type === 'text') text += event.text;
    else if (event.type === 'tool_call') others.push([event.name, event.input]);
    else if (event.type !== 'response') others.push(event);
  }
  return { text, others };
}

test('the demo model answers what was said last, not what was stopped before', async () => {
  const parts = ['1 + 1', '2 + 3'].map((text) => ({ type: 'text' as const, text }));
  // Both parts belong to one user message; the pattern is tied to the end only, so words may
  // precede the sum.
  expect((await answerOf(demoEngine, [{ role: 'user', parts }])).text).toMatch(/2 \+ 3 = 5$/);
});

test.each([
  ['读取「会议 记录.txt」', { path: '会议 记录.txt', limit: 20 }],
  ['read notes/plan.md please', { path: 'notes/plan.md', limit: 20 }],
  ['create "to do.txt" with see a.txt', { path: 'to do.txt', content: 'see a.txt' }],
])('the demo model finds the file in %j', (text, input) => {
  // Asks the abilities in their real order and drops those that pass, so the first step is the one
  // that would be taken.
  const steps = abilities.flatMap((ability) => ability.recognise(text, []) ?? []);
  expect(steps[0]).toMatchObject({ input });
});

test.each([true, false])(
  'the demo model answers the same over HTTP (streamed: %s)',
  async (streams) => {
    const endpoint = { name: 'Demo', url: address, key: '', headers: {} };
    const chat = { chatUrl: `${address}/v1/chat/completions`, streams, preservesThinking: false };
    const engine = openAiEngine({ ...endpoint, ...chat });
    const first = [user('运行 `ls`')];
    const direct = await answerOf(demoEngine, first);
    // Pins the direct answer first; otherwise two equally wrong answers would count as equal.
    expect(direct.others[0]).toEqual(['developer__shell', { command: 'ls' }]);
    expect(await answerOf(engine, first)).toEqual(direct);

    // The call and its result share the id `c`. On the way the result becomes a `tool` message,
    // which the server has to turn back into a part of a user message.
    const done: ModelMessage[] = [
      ...first,
      { role: 'assistant', parts: [{ type: 'tool_call', id: 'c', name: tool.name, input: {} }] },
      {
        role: 'user',
        parts: [
          {
            type: 'tool_result',
            callId: 'c',
            parts: [{ type: 'text', text: 'a.txt' }],
            failed: false,
          },
        ],
      },
    ];
    expect((await answerOf(engine, done)).text).toBe('结果是：「a.txt」。');
  },
);
