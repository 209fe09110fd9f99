import { expect, test } from 'vitest';
import type { SharePage } from '../../../shared/phoneSharing.ts';
import type { Message } from '../../agent/message.ts';
import { buildAutoSyncBatch } from './autoSync.ts';
import { buildTranscriptRows, checkPage, mergeShareRows } from './shareRows.ts';

function said(text: string, more: Partial<Message> = {}): Message {
  const metadata = { userVisible: true, agentVisible: true };
  return { role: 'assistant', created: 5, content: [{ type: 'text', text }], metadata, ...more };
}

test('rows keep their ids, and leave out what the user does not see', () => {
  const hidden = { userVisible: false, agentVisible: true };
  const rows = buildTranscriptRows([
    said('一'),
    said('二'),
    said('三', { id: 'm1' }),
    said('四', { id: 'sk-12345678' }),
    said('<think>想</think>'),
    said('藏', { metadata: hidden }),
    said('', {
      content: [{ type: 'text', text: '内部', annotations: { audience: ['assistant'] } }],
    }),
  ]);
  expect(rows.map(({ id, content }) => [id, content])).toEqual([
    ['assistant:5:0', '一'],
    ['assistant:5:1', '二'],
    ['assistant:m1:0', '三'],
    ['assistant:5:2', '四'],
  ]);
});

test('long texts go out in whole characters, a few at a time', () => {
  const long = said(`${'a'.repeat(5_999)}😀${'b'.repeat(6_001)}`, { id: 'm' });
  const batch = buildAutoSyncBatch([long], new Set(), 0);
  expect(batch.map(({ id, content }) => [id, content.length])).toEqual([
    ['assistant:m:0:part1', 5_999],
    ['assistant:m:0:part2', 6_000],
    ['assistant:m:0:part3', 3],
  ]);
  const inWord = said(`${'a'.repeat(6_000)}basic hello`, { id: 'm' });
  expect(buildAutoSyncBatch([inWord], new Set(), 0)[1]?.content).toBe('[凭据已隐藏]');
  const many = Array.from({ length: 9 }, (_, index) => said(`${index}`, { id: `${index}` }));
  expect(buildAutoSyncBatch(many, new Set(['assistant:0:0']), 0)).toHaveLength(6);
  expect(buildAutoSyncBatch(many, new Set(), 6)).toEqual([]);
});

test.each<[string, Partial<SharePage>, string]>([
  ['a known row that has changed', { messages: [{ ...row(1), content: '别的' }] }, '消息已变化'],
  ['a row out of order', { messages: [row(3), row(2)] }, '消息顺序已变化'],
  ['a row behind the end of its page', { messages: [row(9)] }, '消息顺序已变化'],
])('%s is refused', (_case, page, message) => {
  const merge = () =>
    mergeShareRows([row(1)], { nextSeq: 4, hasMore: false, version: 4, messages: [], ...page });
  expect(merge).toThrow(message);
});

test('a page that leads nowhere ends the reading', () => {
  const page = { messages: [], version: 1, nextSeq: 2 };
  expect(() => checkPage({ ...page, hasMore: true }, 2)).toThrow('同步进度异常');
  expect(() => checkPage({ ...page, hasMore: false }, 3)).toThrow('同步进度异常');
  checkPage({ ...page, hasMore: false }, 2);
});

function row(seq: number) {
  return { id: `r${seq}`, seq, role: 'user', content: '好', origin: 'desktop' } as const;
}
