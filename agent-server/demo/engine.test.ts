import { expect, test } from 'vitest';
import type { ModelEvent, ModelMessage } from '../seams.ts';
import { abilities } from './abilities.ts';
import { demoEngine } from './engine.ts';

const tool = { name: 'developer__shell', description: '', inputSchema: {}, readOnly: false };
const user = (text: string): ModelMessage => ({ role: 'user', parts: [{ type: 'text', text }] });

async function answerOf(messages: ModelMessage[]) {
  const request = { model: 'orvane-demo', system: 'Be kind', messages, tools: [tool] };
  const events: ModelEvent[] = [];
  const { signal } = new AbortController();
  for await (const event of demoEngine.stream(request, signal)) events.push(event);
  return {
    text: events.map((event) => (event.type === 'text' ? event.text : '')).join(''),
    calls: events.filter((event) => event.type === 'tool_call'),
  };
}

test('the demo model answers what was said last, not what was stopped before', async () => {
  const parts = ['1 + 1', '2 + 3'].map((text) => ({ type: 'text' as const, text }));
  expect((await answerOf([{ role: 'user', parts }])).text).toMatch(/2 \+ 3 = 5$/);
});

test.each([
  ['读取「会议 记录.txt」', { path: '会议 记录.txt', limit: 20 }],
  ['read notes/plan.md please', { path: 'notes/plan.md', limit: 20 }],
  ['create "to do.txt" with see a.txt', { path: 'to do.txt', content: 'see a.txt' }],
])('the demo model finds the file in %j', (text, input) => {
  const steps = abilities.flatMap((ability) => ability.recognise(text, []) ?? []);
  expect(steps[0]).toMatchObject({ input });
});

test('the demo model runs a command and tells its result', async () => {
  const request = user('运行 `ls`');
  const { calls } = await answerOf([request]);
  expect(calls).toMatchObject([{ name: tool.name, input: { command: 'ls' } }]);
  const parts = [{ type: 'text' as const, text: 'a.txt' }];
  const result = { type: 'tool_result' as const, callId: 'demo', parts, failed: false };
  const { text } = await answerOf([
    request,
    { role: 'assistant', parts: calls },
    { role: 'user', parts: [result] },
  ]);
  expect(text).toBe('结果是：「a.txt」。');
});
