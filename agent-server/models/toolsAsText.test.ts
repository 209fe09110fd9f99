import { expect, test } from 'vitest';
import type { ModelEngine, ModelEvent, ModelRequest } from '../contracts.ts';
import { withToolsAsText } from './toolsAsText.ts';

const call = '<tool_call>{"name":"files__read","input":{"path":"a"}}</tool_call>';
const found = {
  type: 'tool_call',
  id: expect.any(String) as string,
  name: 'files__read',
  input: { path: 'a' },
};

test.for<[string, string[], object[], string]>([
  [
    'a call between texts, in pieces',
    ['I <t', `able ${call.slice(0, 5)}`, call.slice(5, 30), `${call.slice(30)} now`],
    [
      { type: 'text', text: 'I ' },
      { type: 'text', text: '<table ' },
      found,
      { type: 'text', text: ' now' },
    ],
    'tool_calls',
  ],
  ['a call without its end', [call.replace('</tool_call>', '')], [found], 'tool_calls'],
  [
    'a call that the output limit cut',
    [call.slice(0, 40)],
    [{ ...found, input: {}, cutAfter: 40 }],
    'length',
  ],
  ['a broken call', ['<tool_call>{"name"'], [{ type: 'text', text: '<tool_call>{"name"' }], 'stop'],
])('%s', async ([, pieces, expected, reason]) => {
  const requests: ModelRequest[] = [];
  const engine: ModelEngine = {
    async *stream(request) {
      requests.push(request);
      for (const text of pieces) yield await Promise.resolve({ type: 'text', text });
      yield { type: 'end', reason: reason === 'length' ? 'length' : 'stop' };
    },
  };
  const request: ModelRequest = {
    model: 'm',
    system: 'Be brief.',
    messages: [
      {
        role: 'assistant',
        parts: [{ type: 'tool_call', id: '1', name: 'files__read', input: { path: 'a' } }],
      },
      {
        role: 'user',
        parts: [
          { type: 'tool_result', callId: '1', parts: [{ type: 'text', text: 'A' }], failed: false },
        ],
      },
    ],
    tools: [
      {
        name: 'files__read',
        description: 'Reads',
        inputSchema: { type: 'object' },
        readOnly: true,
      },
    ],
  };
  const events: ModelEvent[] = [];
  const signal = new AbortController().signal;
  for await (const event of withToolsAsText(engine).stream(request, signal)) events.push(event);
  expect(events).toEqual([...expected, { type: 'end', reason }]);
  expect(requests[0]?.tools).toEqual([]);
  expect(requests[0]?.system).toContain('- files__read: Reads\n  input: {"type":"object"}');
  expect(requests[0]?.messages.map(({ parts }) => parts)).toEqual([
    [{ type: 'text', text: call }],
    [
      { type: 'text', text: 'files__read {"path":"a"} answered:' },
      { type: 'text', text: 'A' },
    ],
  ]);
});
