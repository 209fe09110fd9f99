import { type FilmLibraryDocument, filmLibraryDocuments } from './documents.ts';

const searched = filmLibraryDocuments.map((document) => ({
  document,
  text: `${document.title} ${document.text}`.toLowerCase(),
}));

/** The documents for a role, or for any, that hold each word of the query. */
export function findDocuments(query: string, role?: string): FilmLibraryDocument[] {
  const words = query.trim().toLowerCase().split(/\s+/);
  return searched
    .filter(({ document, text }) => {
      const isForRole = role === undefined || document.roles.includes(role);
      return isForRole && words.every((word) => text.includes(word));
    })
    .map(({ document }) => document);
}
