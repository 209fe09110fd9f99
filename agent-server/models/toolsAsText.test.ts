/*
 * Runs scripted answers through `withToolsAsText` and checks both directions. Each row gives the
 * pieces of text an engine sends, the events that must come out and the reason of the last one.
 * The request is the same for all rows, so the checks at the end also show how tools, calls and
 * results reach an engine that gets them only as text.
 */
import { expect, test } from 'vitest';
import type { ModelEngine, ModelEvent, ModelRequest } from '../contracts.ts';
import { withToolsAsText } from './toolsAsText.ts';

/**
 * Has the exact spelling that `writeCall` produces, because the history at the end is compared
 * with it too.
 */
const call = '<tool_call>{"name":"files__read","input":{"path":"a"}}</tool_call>';
/**
 * Not valid JSON, but it names a real tool. What follows decides: with prose behind it the rows
 * expect plain text, with another call behind it a broken call.
 */
const sample = '<tool_call>{"name":"files__read","input":{"path":…}}</tool_call>';
/**
 * The text holds no id, so the reader makes a random one and only its type can be checked.
 */
const found = {
  type: 'tool_call',
  id: expect.any(String) as string,
  name: 'files__read',
  input: { path: 'a' },
};

type Row = [title: string, pieces: string[], events: object[], reason: string];

// In the first row `I <t` lets `I ` out and holds `<t`, which might begin a call. The next piece
// makes it `<table `, which goes out as text, while the `<tool` behind it waits in turn.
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
    // The name stands behind the input and line breaks surround the JSON, so neither order nor
    // blanks may matter. Written twice without a gap, it also shows that the reader goes on
    // directly behind a closing tag.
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
    '<tool_call>{"name":"files__read","input":{"path":"say "input":{...}"}}</tool_call>',
    '<tool_call>{"name":"files__read","input":{"path":"a","parameters":{...}}}</tool_call>',
  ].map((written): Row => {
    // The broken input is the whole block with its tags, not just the part behind the input's key.
    const broken = { ...found, input: {}, brokenInput: written };
    return [`a broken call of a tool: ${written}`, [written], [broken], 'tool_calls'];
  }),
  ...[
    '<tool_call>{"name": <function-name>, "arguments": <args-json-object>}</tool_call>',
    '<tool_call>{"name":"tool","arguments":"{…}"}</tool_call>',
    '<tool_call>{"name":"tool name","input":{"argument":"value"}}</tool_call>',
    '<tool_call>{"name":"tool_name","arguments":{"argument":"value"}}</tool_call>',
    '<tool_call>{"name":"工具名称","input":{"参数":"值"}}</tool_call>',
    '<tool_call>{"name":"files__read","input":{...}}</tool_call>',
    '<tool_call>{"arguments": {…}, "name": "files__read"}</tool_call>',
    '<tool_call>{"function":{"name":"files__read","arguments":{ ... }}}</tool_call>',
    '<tool_call>` begins a call, such as {"name":"files__read", …}.',
  ].map((text): Row => [`an explanation: ${text}`, [text], [{ type: 'text', text }], 'stop']),
  ...['read', 'files__reads', 'Read File', '读取文件', '文件.读取'].map((name): Row => {
    // These names belong to no tool, yet they do not look like placeholders. The call therefore
    // comes out under the name as written, not as text.
    const written = call.replace('files__read', name);
    return [`a call by the wrong name ${name}`, [written], [{ ...found, name }], 'tool_calls'];
  }),
  [
    'an explanation that names a tool',
    ['`', sample.slice(0, 60), sample.slice(60), '\n', '` reads.'],
    ['`', sample, '\n` reads.'].map((text) => ({ type: 'text', text })),
    'stop',
  ],
  [
    'a broken call before another one',
    [sample, '\n', call],
    [{ ...found, input: {}, brokenInput: sample }, { type: 'text', text: '\n' }, found],
    'tool_calls',
  ],
])('%s', async ([, pieces, expected, reason]) => {
  const requests: ModelRequest[] = [];
  const engine: ModelEngine = {
    async *stream(request) {
      requests.push(request);
      for (const text of pieces) yield await Promise.resolve({ type: 'text', text });
      // The engine says `stop` even in rows that expect `tool_calls`, so that reason has to come
      // from the wrapper. Only `length` is passed through, and it also makes `finish` treat the
      // remaining text as cut.
      yield { type: 'end', reason: reason === 'length' ? 'length' : 'stop' };
    },
  };
  // The history needs a call together with its result, since the result's heading is built from
  // the call with the same id.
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
    tools: ['files__read', '文件__读取'].map((name) => ({
      name,
      description: 'Reads',
      inputSchema: { type: 'object' },
      readOnly: true,
    })),
  };
  const events: ModelEvent[] = [];
  const signal = new AbortController().signal;
  for await (const event of withToolsAsText(engine).stream(request, signal)) events.push(event);
  // The end event must come last and once, after all text that was held back.
  expect(events).toEqual([...expected, { type: 'end', reason }]);
  expect(requests[0]?.tools).toEqual([]);
  // Checks only a part, as the text also holds the original system text and the explanation of the
  // form.
  expect(requests[0]?.system).toContain('- files__read: Reads\n  input: {"type":"object"}');
  // A result keeps no id in this form. Its first line names the call by tool and input instead,
  // and the content follows as a part of its own.
  expect(requests[0]?.messages.map(({ parts }) => parts)).toEqual([
    [{ type: 'text', text: call }],
    [
      { type: 'text', text: 'files__read {"path":"a"} answered:' },
      { type: 'text', text: 'A' },
    ],
  ]);
});
