import { expect, test } from 'vitest';
import type { JsonObject, ModelMessage, ModelPart } from '../contracts.ts';
import { type Message, type MessagePart, VISIBLE } from '../sessions/messages.ts';
import { latestWithin, toModelMessages } from './modelMessages.ts';

const step = { name: 'a__b', extension: 'a', title: 'b', kind: 'read' };
const call = (id: string): MessagePart => ({ ...step, type: 'tool_call', id, input: {} });
const result = (callId: string, text: string, audience?: string[]): MessagePart => ({
  ...step,
  type: 'tool_result',
  callId,
  failed: false,
  content: [
    {
      type: 'content',
      content: { type: 'text', text, ...(audience && { annotations: { audience } }) },
    },
  ],
});
const message = (role: Message['role'], ...parts: MessagePart[]): Message => {
  return { id: 'm', role, created: 0, parts, metadata: VISIBLE };
};
const text = (value: string) => ({ type: 'text' as const, text: value });

test('each call has its result, in the order of the calls, before anything else is said', () => {
  const messages = [
    message('user', text('Go'), { type: 'image', data: 'AA==', mimeType: 'image/png' }),
    message('assistant', call('c1'), call('c2'), call('c3')),
    message('user', result('c3', 'three'), result('c1', 'one')),
    {
      ...message('assistant', { type: 'notice', text: 'Broken' }),
      metadata: { userVisible: true, agentVisible: false },
    },
    message('user', text('Again')),
    message('assistant', call('c4')),
  ];
  const lost = [text('没有收到结果：任务在这一步中断了。')];
  expect(toModelMessages(messages, false)).toEqual<ModelMessage[]>([
    { role: 'user', parts: [text('Go'), text('[这里有一张图片，当前模型不支持图片，未发送。]')] },
    {
      role: 'assistant',
      parts: ['c1', 'c2', 'c3'].map((id): ModelPart => ({
        type: 'tool_call',
        id,
        name: 'a__b',
        input: {},
      })),
    },
    {
      role: 'user',
      parts: [
        { type: 'tool_result', callId: 'c1', parts: [text('one')], failed: false },
        { type: 'tool_result', callId: 'c2', parts: lost, failed: true },
        { type: 'tool_result', callId: 'c3', parts: [text('three')], failed: false },
        text('Again'),
      ],
    },
    { role: 'assistant', parts: [{ type: 'tool_call', id: 'c4', name: 'a__b', input: {} }] },
    { role: 'user', parts: [{ type: 'tool_result', callId: 'c4', parts: lost, failed: true }] },
  ]);
});

test('an answer that broke off before its first word is not sent', () => {
  const thinking = { type: 'thinking' as const, text: 'Hm', signature: 'SIGNED' };
  const inference = { provider: 'mine', requestedModel: 'm' };
  const broken = message('assistant', thinking, text('\n\n'));
  const messages = [
    message('user', text('One')),
    { ...broken, metadata: { ...VISIBLE, inference } },
    message('user', text('Two')),
  ];
  expect(toModelMessages(messages, true, 'mine')).toEqual([
    { role: 'user', parts: [text('One'), text('Two')] },
  ]);
});

test('words behind a call stand there only for the provider that wrote them', () => {
  const inference = { provider: 'mine', requestedModel: 'm' };
  const answer = message('assistant', call('c1'), text('Words'));
  const messages = [{ ...answer, metadata: { ...VISIBLE, inference } }];
  const order = ['mine', 'another'].map((provider) =>
    toModelMessages(messages, true, provider)[0]?.parts.map(({ type }) => type),
  );
  expect(order).toEqual([
    ['tool_call', 'text'],
    ['text', 'tool_call'],
  ]);
});

const data = Buffer.alloc(3_000, 'x').toString('base64');
const note = (facts: string) => text(`[Binary content, not shown: ${facts}3000 bytes]`);

test.for<[string, JsonObject | undefined, object]>([
  [
    'a PNG',
    { type: 'image', data, mimeType: 'image/png' },
    { type: 'image', data, mimeType: 'image/png' },
  ],
  ['an SVG', { type: 'image', data, mimeType: 'image/svg+xml' }, note('image/svg+xml, ')],
  ['a sound', { type: 'audio', data, mimeType: 'audio/wav' }, note('audio/wav, ')],
  [
    'a binary file',
    {
      type: 'resource',
      resource: { uri: 'file:///a.zip', mimeType: 'application/zip', blob: data },
    },
    note('file:///a.zip, application/zip, '),
  ],
  ['bytes in a record', undefined, text(`{"name":"a","data":"${note('').text}"}`)],
])('what a model gets of %s from a tool', ([, content, part]) => {
  const outcome: MessagePart = {
    ...step,
    type: 'tool_result',
    callId: 'c1',
    failed: false,
    content: content ? [{ type: 'content', content }] : [],
    structured: { name: 'a', data },
  };
  const [, sent] = toModelMessages(
    [message('assistant', call('c1')), message('user', outcome)],
    true,
  );
  expect(sent?.parts).toMatchObject([{ parts: [part] }]);
});

test('in the place of texts that are too long a model reads the short one, beside the pictures', () => {
  const picture = { type: 'image', data, mimeType: 'image/png' };
  const outcome = {
    ...result('c1', 'whole'),
    forModel: 'short',
  } as Extract<MessagePart, { type: 'tool_result' }>;
  outcome.content.push({ type: 'content', content: picture });
  const [, sent] = toModelMessages(
    [message('assistant', call('c1')), message('user', outcome)],
    true,
  );
  expect(sent?.parts).toMatchObject([{ parts: [text('short'), picture] }]);
  outcome.summary = 'summed up';
  const [, later] = toModelMessages(
    [message('assistant', call('c1')), message('user', outcome)],
    true,
  );
  expect(later?.parts).toMatchObject([{ parts: [text('[Summary of an old result] summed up')] }]);
});

test('a text that was cut within a character can still be sent', () => {
  const half = '好😀'.slice(0, 2);
  const messages = [message('user', text(half)), message('assistant', call('c1'))];
  const sent = JSON.stringify(
    toModelMessages([...messages, message('user', result('c1', half))], true),
  );
  expect(sent.split('好\ufffd')).toHaveLength(3);
});

test('a conversation that is too long loses old turns first, then old results of this one', () => {
  const long = 'word'.repeat(100);
  const messages = toModelMessages(
    [
      message('user', text('Old')),
      message('assistant', text(long)),
      message('user', text('New')),
      message('assistant', call('c1')),
      message('user', result('c1', long)),
      message('assistant', call('c2')),
      message('user', result('c2', long)),
    ],
    true,
  );
  expect(latestWithin(messages, 1_000)).toEqual(messages);
  expect(latestWithin(messages, 250)).toEqual(messages.slice(2));
  const short = latestWithin(messages, 150);
  expect(JSON.stringify(short).split(long)).toHaveLength(2);
  expect(short.at(-1)).toEqual(messages.at(-1));
});

test('in a small context a question stays with its picture, whatever else gives way', () => {
  const picture: ModelPart = { type: 'image', data, mimeType: 'image/png' };
  const said = [text('word'.repeat(100)), text('What is this?'), picture];
  const [sent] = latestWithin([{ role: 'user', parts: said }], 800);
  expect(sent?.parts).toEqual([text('[An earlier message, left out.]'), ...said.slice(1)]);
});
