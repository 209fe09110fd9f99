/*
 * Checks the document search against the real library: how queries are split into words, what is
 * searched, and how roles and letter case count.
 */
import { expect, test } from 'vitest';
import { filmLibraryDocuments } from './documents.ts';
import { findDocuments } from './librarySearch.ts';

/**
 * A plain reference search: each word may be in the title or the text, and list order is kept.
 */
const withAll = (...words: string[]) =>
  filmLibraryDocuments.filter(({ title, text }) =>
    words.every((word) => title.includes(word) || text.includes(word)),
  );

test('a search finds the documents that hold each word, whatever blanks are between', () => {
  const expected = withAll('分镜', '轴线');
  // Without this, two empty results would pass as equal.
  expect(expected.length).toBeGreaterThan(0);
  for (const query of ['分镜 轴线', '  轴线   分镜 ', '分镜\u3000轴线']) {
    expect(findDocuments(query)).toEqual(expected);
  }
});

test.each([
  ['a blank query finds all of them', ' ', undefined, filmLibraryDocuments.length],
  ['a path is not searched', 'scene-to-rough-cut', undefined, 0],
  ['a document for several roles is found for each', '四镜粗剪', 'illustrator', 1],
])('%s', (_name, query, role, count) => {
  expect(findDocuments(query, role)).toHaveLength(count);
});

test('letters match in either case', () => {
  expect(findDocuments('HOW A DIRECTOR').map(({ title }) => title)).toContain(
    'How a Director Reasons',
  );
});
