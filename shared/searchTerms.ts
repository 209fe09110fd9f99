/** The Latin words, and each two neighbours of Chinese text, which has no blanks. */
export function searchTerms(query: string): string[] {
  const runs = query.toLowerCase().match(/[\p{sc=Latin}\d]+|\p{sc=Han}+/gu) ?? [];
  const terms = runs.flatMap((run) => {
    if (!/\p{sc=Han}{3}/u.test(run)) return [run];
    return Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2));
  });
  return [...new Set(terms)];
}

/**
 * Finds the items whose text has a word of the query, the best matches first, and of equally good
 * ones those with the rarer word. Without any words it answers all.
 */
export function findByTerms<Item>(
  items: readonly Item[],
  query: string,
  textOf: (item: Item) => string,
): Item[] {
  const terms = searchTerms(query);
  if (terms.length === 0) return [...items];
  const texts = items.map((item) => textOf(item).toLowerCase());
  const weights = terms.map((term) => {
    const holders = texts.filter((text) => text.includes(term)).length;
    return { term, weight: 1 + 1 / (holders * terms.length + 1) };
  });
  return items
    .map((item, index) => {
      const found = weights.filter(({ term }) => texts[index]?.includes(term));
      return { item, score: found.reduce((sum, { weight }) => sum + weight, 0) };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .map(({ item }) => item);
}
