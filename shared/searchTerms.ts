/** Each Latin word, and of Chinese text, which has no blanks, each two neighbours. */
export function searchTerms(query: string): string[] {
  const runs = query.toLowerCase().match(/[\p{sc=Latin}\d]+|\p{sc=Han}+/gu) ?? [];
  const terms = runs.flatMap((run) => {
    if (!/\p{sc=Han}{3}/u.test(run)) return [run];
    return Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2));
  });
  return [...new Set(terms)];
}

/** Those whose text has a word of the query, the best matches first; all when it has no words. */
export function findByTerms<Item>(
  items: readonly Item[],
  query: string,
  textOf: (item: Item) => string,
): Item[] {
  const terms = searchTerms(query);
  if (terms.length === 0) return [...items];
  return items
    .map((item) => {
      const text = textOf(item).toLowerCase();
      return { item, score: terms.filter((term) => text.includes(term)).length };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .map(({ item }) => item);
}
