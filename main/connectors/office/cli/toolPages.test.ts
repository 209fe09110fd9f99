/*
 * Checks how pageOfficeTools filters, orders and cuts a list of tools. The first three tests use
 * small made-up lists, so exact order, totals and offsets can be expected. The last one runs on
 * the connectors' own command lists and ties Chinese search words to operations with English
 * names.
 */
import { expect, test } from 'vitest';
import type { OfficeTool } from '../officeTool.ts';
import { kdocsCommandTools } from './kdocsCommands.ts';
import { larkCommandTools } from './larkCommands.ts';
import { pageOfficeTools } from './toolPages.ts';

const tool = (name: string, description = ''): OfficeTool => ({
  name,
  description,
  inputSchema: { type: 'object' },
  write: false,
});

test('a long list is read in pages', () => {
  const tools = Array.from({ length: 30 }, (_, index) => tool(`tool ${index}`));
  // Twelve items from offset 12 end at 24, which is below 30, so another page follows. From 24 the
  // remaining six reach 30 and nextOffset is gone.
  const page = pageOfficeTools(tools, { offset: 12 });
  expect(page).toMatchObject({ total: 30, nextOffset: 24 });
  expect(page.items).toHaveLength(12);
  expect(pageOfficeTools(tools, { offset: 24 })).not.toHaveProperty('nextOffset');
  expect(pageOfficeTools(tools, { offset: -1 }).items[0]).toMatchObject({ name: 'tool 0' });
});

test('several words find what has most of them, unless they stand in it as they are', () => {
  const tools = [tool('drive.read_file', '读取云文档正文'), tool('read_document'), tool('drop')];
  const find = (filter: string) => pageOfficeTools(tools, { filter }).items.map(({ name }) => name);
  // Neither text holds "read document" with its space, so the search by single words takes over.
  // "read_d" does stand in one name, and the tool that merely shares "read" stays out.
  expect(find('read document')).toEqual(['read_document', 'drive.read_file']);
  expect(find('读取文档')).toEqual(['drive.read_file', 'read_document']);
  expect(find('read_d')).toEqual(['read_document']);
});

test('the tool that is named comes first, however long it is', () => {
  const tools = [tool('docs +fetch-all'), tool('other'), tool('docs +fetch', 'a'.repeat(60_000))];
  const page = pageOfficeTools(tools, { filter: ' Docs +Fetch ' });
  // The exact name moves ahead of the longer one although it comes later in the list. Its
  // description alone exceeds the page's length, yet it is kept, and the second match waits at
  // offset 1.
  expect(page).toMatchObject({ total: 2, nextOffset: 1, items: [{ name: 'docs +fetch' }] });
  const compact = pageOfficeTools(tools, { filter: 'docs +fetch', compact: true });
  expect(compact.items[0]).toEqual({
    name: 'docs +fetch',
    description: 'a'.repeat(96),
    write: false,
  });
});

test.each([
  ['删除', 'drive +delete', 'dbsheet.delete_records'],
  ['评论', 'drive +list-comments', 'drive.create_document_comment'],
  ['批注', 'drive +list-comments', 'wps.comments.list'],
  ['分享文档', 'base +form-share-get', 'drive.share_file'],
  ['导出文档', 'drive +export', 'wps.export'],
  ['重命名文件', 'sheets +sheet-rename', 'drive.rename_file'],
  ['合并单元格', 'sheets +cells-merge', 'wps.tables.cell_merge'],
])('who looks for "%s" finds operations with English names', (filter, lark, kdocs) => {
  const find = (tools: OfficeTool[], offset = 0) =>
    pageOfficeTools(tools, { filter, offset }).items.map(({ name }) => name);
  expect(find(larkCommandTools())).toContain(lark);
  // For kdocs the operation may also stand on the second page; for Feishu it has to be on the
  // first.
  expect([...find(kdocsCommandTools()), ...find(kdocsCommandTools(), 12)]).toContain(kdocs);
});
