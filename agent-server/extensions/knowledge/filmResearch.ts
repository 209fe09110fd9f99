import type { FilmRole } from '../../../shared/filmRoles.ts';
import { searchTerms } from '../../../shared/searchTerms.ts';

interface FilmDocument {
  title: string;
  source: string;
  roles: readonly FilmRole[];
  text: string;
}

const MOST_HITS = 3;
/** What a title says is what its document is about. */
const TITLE_WEIGHT = 4;
const OWN_ROLE_WEIGHT = 1.5;
/** Documents far behind the best one only share some common word with the question. */
const LEAST_SHARE = 0.25;

/** The documents that answer a question of a role best, whole, the best first. */
export function researchFilm(documents: readonly FilmDocument[], query: string, role?: FilmRole) {
  const lowered = documents.map(({ title, text }) => [title.toLowerCase(), text.toLowerCase()]);
  const scores = documents.map(() => 0);
  for (const term of searchTerms(query)) {
    const weights = lowered.map(([title = '', text = '']) => {
      const count = text.split(term).length - 1;
      return count / (count + 2) + (title.includes(term) ? TITLE_WEIGHT : 0);
    });
    const rarity = Math.log((documents.length + 1) / (weights.filter(Boolean).length + 0.5));
    weights.forEach((weight, index) => (scores[index]! += weight * rarity));
  }
  const ranked = documents.map((document, index) => {
    const isOwn = role !== undefined && document.roles.includes(role);
    return { document, score: scores[index]! * (isOwn ? OWN_ROLE_WEIGHT : 1) };
  });
  ranked.sort((one, other) => other.score - one.score);
  const least = (ranked[0]?.score ?? 0) * LEAST_SHARE;
  return ranked
    .filter(({ score }) => score > 0 && score >= least)
    .slice(0, MOST_HITS)
    .map(({ document: { title, source, text } }) => ({ title, source, text }));
}
