import { expect, test } from 'vitest';
import { assistant, call, result, user } from '../../../tests/messages.ts';
import type { JsonObject } from '../message.ts';
import { collectCloudDocLinks } from './cloudDocLinks.ts';
import { openedUrlOfToolCall } from './openedPages.ts';

const doc = 'https://shop.feishu.cn/docx/Week38';
const page = 'https://example.com/a';

test.each([
  [`xdg-open ${page}`, page],
  [` CMD.exe /c start "" msedge "${page}?x=1&y=2" `, `${page}?x=1&y=2`],
  [`firefox '${page}'`, page],
  [`open ${page} && rm -rf build`, ''],
  [`open ${page}?x=1&y=2`, ''],
  [`curl ${page}`, ''],
  ['open file:///etc/passwd', ''],
])('the command %s opens "%s"', (command, url) => {
  expect(openedUrlOfToolCall(call('1', 'developer__shell', { command }))).toBe(url);
});

test('a reply names each document once, by its best title', () => {
  const reply = `[打开文档](${doc}) 和 [查看](https://docs.qq.com/doc/A)。
    另见 https://www.kdocs.cn/l/B?a=1&amp;b=2。还有 https://www.kdocs.cn/l/C.
    [见《**周报**》](<${doc}/> "提示") [别的](${page}) ${doc}`;
  expect(collectCloudDocLinks([], reply).map(({ title, url }) => [title, url])).toEqual([
    ['周报', doc],
    ['腾讯文档 · A', 'https://docs.qq.com/doc/A'],
    ['WPS 云文档 · B', 'https://www.kdocs.cn/l/B?a=1&b=2'],
    ['WPS 云文档 · C', 'https://www.kdocs.cn/l/C'],
  ]);
  const many = Array.from({ length: 13 }, (_, index) => `${doc}${index}`);
  expect(collectCloudDocLinks([], many.join(' ')).map(({ url }) => url)).toEqual(many.slice(0, 12));
});

const written = JSON.stringify({ url: doc });
const confirmed = (url: string) => JSON.stringify({ data: { orvanePreviewUrl: url } });

test.each<[string, JsonObject, string, boolean, string[]]>([
  ['x__office_write', { parameters: { title: '周报' } }, written, false, ['周报']],
  ['x__office_write', {}, written, true, []],
  ['x__office_write', { operation: 'doc.Delete' }, written, false, []],
  ['x__app_write', { app: 'feishu' }, written, false, ['飞书文档 · Week38']],
  ['x__app_write', { app: 'mail' }, written, false, []],
  ['office_open_link', { url: doc }, confirmed(doc), false, ['飞书文档 · Week38']],
  ['office_open_link', { url: doc }, confirmed(`${doc}9`), false, []],
])('%s with %j and the result %s (failed: %s) delivers %j', (name, args, text, isError, titles) => {
  const turn = [assistant(call('1', name, args)), user(result('1', text, { isError }))];
  expect(collectCloudDocLinks(turn, '').map(({ title }) => title)).toEqual(titles);
});
