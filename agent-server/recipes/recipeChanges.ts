import { isDeepStrictEqual } from 'node:util';
import type { Document } from 'yaml';
import type { Recipe } from './recipe.ts';

/** Adds what windows fill in where a file says nothing. */
function withUsualValues({ sub_recipes: parts, retry, ...recipe }: Recipe): Recipe {
  return {
    version: '1.0.0',
    ...recipe,
    ...(parts && {
      sub_recipes: parts.map((part) => ({ sequential_when_repeated: false, ...part })),
    }),
    ...(retry && { retry: { checks: [], ...retry } }),
  };
}

/** Writes what `next` changes of the `stored` recipe. All else stays as written, comments too. */
export function changeRecipe(document: Document, stored: Recipe, next: Recipe): void {
  const [before, after] = [withUsualValues(stored), withUsualValues(next)];
  // An empty list forbids all tools. Windows leave it out, which would allow them all.
  if (stored.extensions?.length === 0) after.extensions ??= [];
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (isDeepStrictEqual(before[key], after[key])) continue;
    if (next[key] === undefined) document.delete(key);
    else document.set(key, document.createNode(next[key]));
  }
}
