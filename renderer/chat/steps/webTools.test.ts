import { expect, test } from 'vitest';
import type { JsonObject } from '../../agent/message.ts';
import type { ToolCallStatus } from '../../agent/activity/toolActivity.ts';
import { summarizeWebTool } from './webTools.ts';

const summarize = (name: string, args: JsonObject, status: ToolCallStatus, text = '') =>
  summarizeWebTool(name, args, status, [{ type: 'text', text }]);
const search = (found: object) =>
  summarize('orvane-search__web_search', { query: 'solar' }, 'success', JSON.stringify(found));

const url = 'https://www.a.example/';
const source = { url, host: 'a.example', title: 'a.example' };

test.each([
  [
    search({ results: [{ url }, { link: url }] }),
    { label: '已搜索网页：solar', sources: [source] },
  ],
  [search({ web: { results: [{ url, title: 'A\n B' }] } }), { sources: [{ title: 'A B' }] }],
  [search({ results: [] }), { empty: true }],
  [
    summarize('bing__web_fetch', { url }, 'success'),
    { label: 'bing · web_fetch：a.example', sources: [source] },
  ],
  [summarize('web_search', { queries: ['a', 'b'] }, 'running'), { label: '正在搜索网页：a · b' }],
  [summarize('web_fetch', { url }, 'error'), { label: '读取网页失败：a.example', sources: [] }],
  [summarize('browser_snapshot', { url }, 'success'), { sources: [] }],
  [
    summarize('browser_navigate', {}, 'success', `- Page URL: ${url}\n- Page Title: Home`),
    { label: '已打开网页：a.example', sources: [{ url, title: 'Home' }] },
  ],
])('a web tool is told in one line, with its pages (%#)', (summary, expected) => {
  expect(summary).toMatchObject(expected);
});

test.each([
  'javascript:alert(1)',
  'https://me:word@a.example/',
  'https://a.example/?sig=1',
  'https://a.example/?a=1%26SIG%3D1',
  'https://a.example/#access_token=1',
  'https://a.example/?token=1',
  'https://a.example/%E0%A4%A',
])('%s is no source', (unsafe) => {
  expect(search([{ url: unsafe }])?.sources).toEqual([]);
});

test('forty sources are enough', () => {
  const found = Array.from({ length: 60 }, (_, page) => ({ url: `${url}${page}` }));
  expect(search(found)?.sources).toHaveLength(40);
});
