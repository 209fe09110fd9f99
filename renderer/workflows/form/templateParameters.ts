import { dequal } from 'dequal/lite';
import type { RecipeParameter } from '../../agent/records/recipes.ts';

/** A placeholder stands in one line. */
const PLACEHOLDER = /\{\{(.*?)\}\}/g;
/** A number may come first as in “2月目标”, but not in a Latin name. */
const NAME = /^(?!\d\w*$)[\p{L}\p{N}_][\p{L}\p{M}\p{N}_]*$/u;
/** The agent fills it in itself: the folder of the recipe's file. */
const RESERVED = 'recipe_dir';

/** The names written as `{{ name }}`, in any script, in the order in which they first appear. */
export function extractTemplateParameters(text: string): string[] {
  const names = [...text.matchAll(PLACEHOLDER)].map(([, name = '']) => name.trim().normalize());
  return [...new Set(names)].filter((name) => NAME.test(name) && name !== RESERVED);
}

export function isParameterUsed(key: string, texts: readonly string[]): boolean {
  const literal = key.normalize().replace(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);
  const placeholder = new RegExp(String.raw`\{\{\s*${literal}\s*\}\}`);
  return texts.some((text) => placeholder.test(text.normalize()));
}

const sortedKeys = (parameters: readonly RecipeParameter[]) =>
  parameters.map(({ key }) => key).sort();

/**
 * The parameters with one for every placeholder of `texts`. What is known of a parameter stays, also
 * when no text names it any more. The list itself stays when it names the same parameters as before.
 */
export function syncTemplateParameters(
  parameters: readonly RecipeParameter[],
  texts: readonly string[],
  create: (key: string) => RecipeParameter,
): readonly RecipeParameter[] {
  const names = new Set(texts.flatMap(extractTemplateParameters));
  const merged = [
    ...[...names].map((name) => parameters.find(({ key }) => key === name) ?? create(name)),
    ...parameters.filter(({ key }) => key.trim() && !names.has(key)),
  ];
  return dequal(sortedKeys(merged), sortedKeys(parameters)) ? parameters : merged;
}
