import { expect, test } from 'vitest';
import { filmLibraryDocuments } from './documents.ts';
import { filmSources } from './sources.ts';

test('each collection has its documents, and no two share a key', () => {
  const counts = filmSources.map(({ documents }) => documents.length);
  expect(counts).toEqual([3, 72, 19, 10, 9]);
  const keys = filmSources.flatMap(({ repo, documents }) =>
    documents.map(([path]) => `${repo}/${path}`),
  );
  expect(new Set(keys).size).toBe(113);
});

test.skip('no text is missing', () => {
  expect(filmLibraryDocuments).toHaveLength(113);
});
