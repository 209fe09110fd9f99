/*
 * Checks the project list for paging, keyword search, the limit of twelve queries a minute,
 * refused arguments and entries with unusable ids. Each test connects first, because a query
 * without a connection for its owner is rejected.
 */
import { expect, test, vi } from 'vitest';
import { sorvelTools } from '../../../standins/services/sorvel/tools.ts';
import { connectAs } from './testing/connectedSorvel.ts';

const { listSorvelProjects } = await import('./projects.ts');

test('projects come page by page, twelve times a minute for each connection', async () => {
  const owner = await connectAs('demo');
  const list = (query: object = {}) => listSorvelProjects(owner, query);
  const first = await list();
  expect([first.projects.length, first.hasNext]).toEqual([25, true]);
  expect(await list({ page: 2 })).toMatchObject({
    projects: [{ id: '326' }, {}, {}],
    hasNext: false,
  });
  expect((await list({ keyword: ' 夏日 ' })).projects).toHaveLength(1);
  // Both calls start together; the second finds the first still running and is refused.
  const both = await Promise.allSettled([list(), list()]);
  expect(both.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  // Four queries have counted so far, as the refused one was not noted. Eight more make twelve.
  for (let query = 4; query < 12; query += 1) await list();
  await expect(list()).rejects.toThrow('Sorvel项目查询过于频繁，请稍后重试。');
  await connectAs('demo');
  expect(await list()).toMatchObject({ page: 1 });
});

test.each([
  [{ page: 0 }],
  [{ page: 101 }],
  [{ keyword: 'a\u202eb' }],
  [{ keyword: 'a'.repeat(81) }],
  [[]],
])('the query %j is refused', async (query) => {
  const owner = await connectAs('demo');
  await expect(listSorvelProjects(owner, query)).rejects.toThrow('Sorvel项目查询参数无效。');
});

test('entries without a sound id are left out, but count for the next page', async () => {
  const owner = await connectAs('demo');
  // The ids are '007' and 1 to 24. The leading zero drops one project, yet all 25 entries count as
  // a full page.
  const entries = Array.from({ length: 25 }, (_, at) => ({ id: at === 0 ? '007' : at }));
  vi.spyOn(sorvelTools['projects']!, 'run').mockReturnValueOnce(entries);
  const { projects, hasNext } = await listSorvelProjects(owner, {});
  expect([projects.length, hasNext]).toEqual([24, true]);
});
