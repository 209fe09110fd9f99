import { dirname, isAbsolute } from 'node:path';
import { messageOf } from '../contracts.ts';
import { readBytes } from '../extensions/developer/readBytes.ts';
import {
  fillRecipe,
  type Recipe,
  recipeRecord,
  type RecipeValues,
  type SubRecipe,
  withoutHiddenCharacters,
} from './recipe.ts';
import { parseRecipe } from './recipeText.ts';

const LIMIT_BYTES = 5_000_000;

/** A sub-recipe with what its file says. */
export type LoadedSubRecipe = SubRecipe & { recipe: Recipe };

async function loadSubRecipe(part: SubRecipe): Promise<LoadedSubRecipe> {
  try {
    if (!isAbsolute(part.path)) throw new Error(`路径不完整：${part.path}`);
    // The recipe may come from a stranger, and name a file that never ends.
    const text = (await readBytes(part.path, LIMIT_BYTES)).toString();
    const recipe = withoutHiddenCharacters(parseRecipe(text));
    if (recipe.sub_recipes?.length) throw new Error('它自己不能再有子工作流。');
    return { ...part, recipe };
  } catch (error) {
    throw new Error(`子工作流“${part.name}”无法使用：${messageOf(error)}`, { cause: error });
  }
}

/**
 * The recipe as a session starts with it. Sub-recipes are read now, so that one that is missing is
 * told at once and a later change of its file changes nothing. `folder` is that of the recipe's own
 * file.
 */
export async function prepareRecipe(
  recipe: Recipe,
  values: RecipeValues,
  folder?: string,
): Promise<Recipe> {
  const filled = fillRecipe(recipe, values, folder);
  const parts = filled.sub_recipes;
  if (!parts?.length) return filled;
  return { ...filled, sub_recipes: await Promise.all(parts.map(loadSubRecipe)) };
}

/**
 * What the sub-recipes would do, for a question before the start: nobody has given a value yet, so
 * the parameters have their usual ones.
 */
export async function readSubRecipes(
  recipe: unknown,
  folder?: string,
): Promise<({ name: string; path: string } & ({ recipe: Recipe } | { error: string }))[]> {
  const { data } = recipeRecord.safeParse(recipe);
  if (!data?.sub_recipes?.length) return [];
  const usual = (data.parameters ?? []).flatMap((one) =>
    one.default ? [[one.key, one.default]] : [],
  );
  const filled = fillRecipe(data, Object.fromEntries(usual), folder);
  return Promise.all(
    (filled.sub_recipes ?? []).map(async (part) => {
      const { name, path } = part;
      try {
        return { name, path, recipe: (await loadSubRecipe(part)).recipe };
      } catch (error) {
        return { name, path, error: messageOf(error) };
      }
    }),
  );
}

/** The texts of a sub-recipe with the values of one call. */
export function fillSubRecipe({ recipe, path }: LoadedSubRecipe, values: RecipeValues): Recipe {
  return fillRecipe(recipe, values, dirname(path));
}
