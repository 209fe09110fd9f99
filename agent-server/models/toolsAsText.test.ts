import { expect, test } from 'vitest';
import type { ModelEngine, ModelEvent, ModelMessage, ModelRequest } from '../contracts.ts';
import { withToolsAsText } from './toolsAsText.ts';

const call = '<tool_call>{"name":"files__read","input":{"path":"a"}}</tool_call>';
const found = {
  type: 'tool_call',
  id: expect.any(String) as string,
  name: 'files__read',
  input: { path: 'a' },
};

type Row = [title: string, pieces: string[], events: object[], reason: string];

test.for<Row>([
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
  ...[
    '"arguments":{"path":"a"}',
    '"parameters":{"path":"a"}',
    String.raw`"arguments":"{\"path\":\"a\"}"`,
  ].map((input): Row => {
    const written = `<tool_call>\n{${input},"name":"files__read"}\n</tool_call>`;
    return [`two calls with ${input}`, [written + written], [found, found], 'tool_calls'];
  }),
  [
    'a call without input',
    ['<tool_call>{"name":"files__read"}</tool_call>'],
    [{ ...found, input: {} }],
    'tool_calls',
  ],
  ...[
    '<tool_call>{"name":"files__read","arguments":{"path":"say "hi""}}</tool_call>',
    '<tool_call>{“name”：“files__read”，“arguments”：{“path”：“a”}}</tool_call>',
    '<tool_call>{"arguments":"path a","name":"files__read"}',
  ].map((written): Row => {
    const broken = { ...found, input: {}, brokenInput: written };
    return [`a broken call of a tool: ${written}`, [written], [broken], 'tool_calls'];
  }),
  ...[
    '<tool_call>{"name": <function-name>, "arguments": <args-json-object>}</tool_call>',
    '<tool_call>{"name":"tool","arguments":"{…}"}</tool_call>',
    '<tool_call>` begins a call, such as {"name":"files__read", …}.',
  ].map((text): Row => [`an explanation: ${text}`, [text], [{ type: 'text', text }], 'stop']),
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

test.for([
  ['a broken call', '{"name":"files__read","input":{"a}}', 'files__read', {}],
  ['a call of no tool', '{"name":"tool name","input":{"a":1}}', 'tool name', { a: 1 }],
] as const)('%s goes back to the model, but not for ever', async ([, written, name, input]) => {
  const parts = [{ type: 'text' as const, text: 'No' }];
  const attempt: ModelMessage[] = [
    { role: 'assistant', parts: [{ type: 'tool_call', id: '1', name, input }] },
    { role: 'user', parts: [{ type: 'tool_result', callId: '1', parts, failed: true }] },
  ];
  const engine = withToolsAsText({
    async *stream() {
      yield { type: 'text', text: `<tool_call>${written}</tool_call>` };
      yield { type: 'end', reason: 'stop' };
    },
  });
  const tools = [{ name: 'files__read', description: '', inputSchema: {}, readOnly: true }];
  const ends = [];
  for (const count of [0, 1, 2, 3]) {
    const messages = Array.from({ length: count }, () => attempt).flat();
    const request = { model: 'm', system: '', messages, tools };
    for await (const event of engine.stream(request, new AbortController().signal)) {
      if (event.type === 'end') ends.push(event.reason);
    }
  }
  expect(ends).toEqual(['tool_calls', 'tool_calls', 'tool_calls', 'stop']);
});
