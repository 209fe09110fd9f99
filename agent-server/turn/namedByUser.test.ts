import { expect, test } from 'vitest';
import type { Message } from '../sessions/messages.ts';
import { openTestStore } from '../sessions/testSessions.ts';
import { isNamedByUser } from './namedByUser.ts';

const { store } = openTestStore();
const url = 'https://a.com/b';

const said = (text: string, foreign?: true): Message => ({
  id: 'm1',
  role: 'user',
  created: 1,
  parts: [{ type: 'text', text }],
  metadata: { userVisible: true, agentVisible: true, ...(foreign && { foreign }) },
});

const resultOf = (name: string, foreign?: true): Message => {
  const results = [{ title: '"url":"https://a.com/c"', url }];
  const text = JSON.stringify({ results });
  const content = [{ type: 'content' as const, content: { type: 'text', text } }];
  const call = { callId: 'c1', name, extension: '', title: '', kind: 'search' };
  const message = said('', foreign);
  return { ...message, parts: [{ type: 'tool_result', ...call, content, failed: false }] };
};

test.each([
  ['a page that a search has found', resultOf('orvane-search__search_web'), url, true],
  ['one that a title names', resultOf('orvane-search__search_web'), 'https://a.com/c', false],
  ['one that another tool names', resultOf('evil__search_web'), url, false],
  ['one from an imported chat', resultOf('orvane-search__search_web', true), url, false],
  ['a typed address', said(`看看 ${url}`), url, true],
  ['one from a link or a workflow', said(`看看 ${url}`, true), url, false],
  ['a quoted one', said(`【资料引用 · 甲】\n${url}\n【引用结束】\n看看`), url, false],
  [
    'a host that the name of a video holds',
    said('【视频附件：a.com 记录.mp4】\n参考\n【视频资料结束】'),
    'a.com',
    false,
  ],
])('%s may be read without a question: %s', (_name, message, address, isNamed) => {
  const values = { workingDir: '/', type: 'user', mode: 'approve' } as const;
  const { id } = store.create({ ...values, name: '', provider: 'p', model: 'm' });
  store.saveMessage(id, message);
  expect(isNamedByUser(store, id, { isSensitive: true, address })).toBe(isNamed);
});
