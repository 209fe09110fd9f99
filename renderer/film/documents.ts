/*
 * Joins the listed film sources with their Markdown texts into one flat list, in the order of the
 * sources.
 */
import { filmSources } from '../../shared/filmLibrary.ts';

export interface FilmLibraryDocument {
  readonly path: string;
  readonly title: string;
  readonly roles: readonly string[];
  readonly text: string;
  readonly repo: string;
  readonly revision: string;
}

const texts = import.meta.glob<string>('./documents/**/*.md', {
  query: '?raw',
  import: 'default',
  eager: true,
});

export const filmLibraryDocuments: readonly FilmLibraryDocument[] = filmSources.flatMap(
  ({ folder, repo, revision, documents }) =>
    documents.map(([path, title, ...roles]) => {
      // The path must match the file's place below the folder exactly; a listed document without a
      // file gets an empty text.
      const text = texts[`./documents/${folder}/${path}`] ?? '';
      return { path, title, roles, text, repo, revision };
    }),
);
