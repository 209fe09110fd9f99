/*
 * Guards the agreement between the list of film sources and the bundled texts: number and keys,
 * revisions, titles and links.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { filmSources } from '../../shared/filmLibrary.ts';
import { filmLibraryDocuments } from './documents.ts';

const keys = filmSources.flatMap(({ repo, documents }) =>
  documents.map(([path]) => `${repo}/${path}`),
);

// The counts add up to 113, so a set of that size proves that no key occurs twice.
test('each collection has its documents, and no two share a key', () => {
  const counts = filmSources.map(({ documents }) => documents.length);
  expect([counts, new Set(keys).size]).toEqual([[3, 72, 19, 10, 9], 113]);
});

test('a collection names the state of its texts', () => {
  const marks = filmSources.map(({ repo, revision }) => [repo, revision]);
  // The expected revision is a SHA-1 over the texts of a collection in list order, so editing or
  // reordering them calls for a new one. Orvane's own revision is taken as it is.
  const states = filmSources.map(({ repo, revision }) => {
    if (repo === 'Orvane') return [repo, revision];
    const hash = createHash('sha1');
    for (const document of filmLibraryDocuments) {
      if (document.repo === repo) hash.update(document.text);
    }
    return [repo, hash.digest('hex')];
  });
  expect(marks).toEqual(states);
});

test('a text names itself as the list does, and its links lead to texts that there are', () => {
  const faults = filmLibraryDocuments.flatMap(({ repo, path, title, text }) => {
    // Relative targets are resolved against the text's own path: from `a/b.md`, `../c.md` becomes
    // `/c.md`. Taking the pathname drops any fragment.
    const links = [...text.matchAll(/\]\((?!https?:)([^)]+)\)/g)].map(([, target]) => {
      return `${repo}${new URL(target!, `file:///${path}`).pathname}`;
    });
    // Texts that begin with front matter are exempt from the title check.
    const isNamed = text.startsWith(`# ${title}\n`) || text.startsWith('---\n');
    return [
      ...(isNamed ? [] : [`${path} is not called ${title}`]),
      ...links.filter((key) => !keys.includes(key)).map((key) => `${path} leads to ${key}`),
    ];
  });
  expect(faults).toEqual([]);
});
