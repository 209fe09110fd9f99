/*
 * Checks the order and filtering of documents and the wording of citations.
 */
import { expect, test } from 'vitest';
import { citationOf, type FileSort, filterDocuments, sortDocuments } from './projectFiles.ts';

/**
 * The first two times are the same moment in seconds and in milliseconds, so the title decides and
 * 安 precedes 赵. The third has no time and comes last.
 */
const documents = [
  { id: '1', title: '赵', source: 'Plan.docx', chunks: 1, uploadedAt: 1_700_000_000 },
  { id: '2', title: '安', source: '', chunks: 1, uploadedAt: 1_700_000_000_000 },
  { id: '3', title: '李', source: 'b', chunks: 1, uploadedAt: '' },
  { id: '4', title: 'PLAN', source: 'b', chunks: 1, uploadedAt: '2024-01-01' },
];

test.each<[string, FileSort, string]>([
  ['', 'time', '4213'],
  ['', 'name', '2314'],
  [' plan ', 'time', '41'],
])('documents that hold %j, by %s', (filter, sort, ids) => {
  const shown = filterDocuments(sortDocuments(documents, sort), filter);
  expect(shown.map(({ id }) => id).join('')).toBe(ids);
});

test('a citation names its piece only when there is a number', () => {
  const hit = { title: '价格', source: 'a.xlsx', text: '9 元' };
  // Null stands for a hit without a number.
  expect([2, null].map((position) => citationOf({ ...hit, position }))).toEqual([
    '来源：价格 · a.xlsx · 片段 2\n9 元',
    '来源：价格 · a.xlsx\n9 元',
  ]);
});
