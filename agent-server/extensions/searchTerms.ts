/** Each Latin word, and of Chinese text, which has no blanks, each two neighbours. */
export function searchTerms(query: string): string[] {
  const runs = query.toLowerCase().match(/[\p{sc=Latin}\d]+|\p{sc=Han}+/gu) ?? [];
  const terms = runs.flatMap((run) => {
    if (!/\p{sc=Han}{3}/u.test(run)) return [run];
    return Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2));
  });
  return [...new Set(terms)];
}
