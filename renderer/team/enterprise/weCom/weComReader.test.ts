/*
 * Covers how document answers become text and how the reader pages through a drive, using a
 * scripted requester in place of WeCom.
 */
import { expect, test } from 'vitest';
import { connectionIn, createWeComReader } from './weComReader.ts';
import { flattenWeComDocument } from './weComText.ts';

// The rows fix the order and the fallbacks: markdown wins over content, children come before
// content, a stray number is skipped, and an answer without text gives an empty string.
test.each([
  ['一段文字', '一段文字'],
  [{ markdown: '# 标题', content: '正文' }, '# 标题'],
  [
    {
      body: [{ paragraph: { elements: [{ text_run: { content: '甲' } }, 7, { text: '' }] } }, '乙'],
    },
    '甲\n乙',
  ],
  [{ content: { blocks: ['丙'] }, children: [{ text: '乙' }] }, '乙\n丙'],
  [{ revision: 4 }, ''],
])('the text of %j', (document, text) => {
  expect(flattenWeComDocument(document)).toBe(text);
});

test('a page leads on only when it moves forward, and another place begins anew', async () => {
  // The first page leads on with the text '50', read as 50. The second names 50 again, which isn't
  // beyond its own start, so paging ends there.
  const pages = [
    { file_list: { item: [{ fileid: 'a', file_name: 'a.md' }] }, has_more: true, next_start: '50' },
    { file_list: {}, has_more: true, next_start: 50 },
  ];
  const asked: unknown[] = [];
  // The scan status is refused here, which leaves the manual connection as the one to be found.
  const reader = createWeComReader(async (operation, parameters) => {
    if (operation === 'wecomStatus') return { configured: true, account: 'ww1', name: '' };
    if (operation !== 'wecomResource') throw new Error('此版本尚未提供。');
    asked.push(parameters);
    return pages.shift();
  });
  await reader.readConnections();
  const connection = connectionIn(reader.state.get(), undefined)!;
  reader.editForm({ user: ' lin ', space: 'company' });
  await reader.browse(connection);
  const { place, next } = reader.state.get().listing!;
  await reader.goTo(connection, place, next);
  expect(asked).toMatchObject([
    { kind: 'driveList', authorization: 'manual', account: 'ww1', user: 'lin', start: 0 },
    { start: 50 },
  ]);
  expect(reader.state.get().listing).toMatchObject({ items: [], next: undefined });
  // Changing the form alone must discard the listing, before anything is asked.
  reader.editForm({ folder: 'b' });
  expect(reader.state.get().listing).toBeUndefined();
});
