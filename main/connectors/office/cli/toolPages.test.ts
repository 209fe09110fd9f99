import { expect, test } from 'vitest';
import type { OfficeTool } from '../officeTool.ts';
import { pageOfficeTools } from './toolPages.ts';

const tool = (name: string, description = ''): OfficeTool => ({
  name,
  description,
  inputSchema: { type: 'object' },
  write: false,
});

test('a long list is read in pages', () => {
  const tools = Array.from({ length: 30 }, (_, index) => tool(`tool ${index}`));
  const page = pageOfficeTools(tools, { offset: 12 });
  expect(page).toMatchObject({ total: 30, nextOffset: 24 });
  expect(page.items).toHaveLength(12);
  expect(pageOfficeTools(tools, { offset: 24 })).not.toHaveProperty('nextOffset');
  expect(pageOfficeTools(tools, { offset: -1 }).items[0]).toMatchObject({ name: 'tool 0' });
});

test('the tool that is named comes first, however long it is', () => {
  const tools = [tool('docs +fetch-all'), tool('other'), tool('docs +fetch', 'a'.repeat(60_000))];
  const page = pageOfficeTools(tools, { filter: ' Docs +Fetch ' });
  expect(page).toMatchObject({ total: 2, nextOffset: 1, items: [{ name: 'docs +fetch' }] });
  const compact = pageOfficeTools(tools, { filter: 'docs +fetch', compact: true });
  expect(compact.items[0]).toEqual({
    name: 'docs +fetch',
    description: 'a'.repeat(96),
    write: false,
  });
});
