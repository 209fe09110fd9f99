import { createHash } from 'node:crypto';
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
import { parseRecipe, textOfFile } from './recipeText.ts';

const LIMIT_BYTES = 5_000_000;

export type LoadedSubRecipe = SubRecipe & { recipe: Recipe };

/** The digest of what each file of a sub-recipe says, by its path. */
export type SubRecipeTexts = Record<string, string>;

async function loadSubRecipe(part: SubRecipe): Promise<LoadedSubRecipe> {
  try {
    if (!isAbsolute(part.path)) throw new Error(`路径不完整：${part.path}`);
    // The recipe may come from a stranger, and name a file that never ends.
    const text = textOfFile(await readBytes(part.path, LIMIT_BYTES));
    const recipe = withoutHiddenCharacters(parseRecipe(text));
    if (recipe.sub_recipes?.length) throw new Error('它自己不能再有子工作流。');
    return { ...part, recipe };
  } catch (error) {
    throw new Error(`子工作流“${part.name}”无法使用：${messageOf(error)}`, { cause: error });
  }
}

const digestOf = (recipe: Recipe): string =>
  createHash('sha256').update(JSON.stringify(recipe)).digest('hex');

/** The digest of a file that may be a sub-recipe; undefined for one that cannot be read. */
export function readDigest(path: string): Promise<string | undefined> {
  return loadSubRecipe({ name: '', path }).then(
    ({ recipe }) => digestOf(recipe),
    () => undefined,
  );
}

/**
 * The recipe as a session starts with it. Sub-recipes are read now, so that one that is missing is
 * told at once and a later change of its file changes nothing. `folder` is that of the recipe's own
 * file. With `allowed`, no other texts of sub-recipes are taken.
 */
export async function prepareRecipe(
  recipe: Recipe,
  values: RecipeValues,
  folder?: string,
  allowed?: SubRecipeTexts,
): Promise<Recipe> {
  const filled = fillRecipe(recipe, values, folder);
  if (!filled.sub_recipes?.length) return filled;
  const parts = await Promise.all(filled.sub_recipes.map(loadSubRecipe));
  const changed = allowed && parts.find((part) => allowed[part.path] !== digestOf(part.recipe));
  if (changed) throw new ChangedSubRecipeError(changed.name);
  return { ...filled, sub_recipes: parts };
}

/** Nobody has allowed what the file of a sub-recipe says now. */
export class ChangedSubRecipeError extends Error {
  constructor(name: string) {
    super(
      `子工作流“${name}”的内容在你允许定时运行之后有改动，所以这次没有运行。请在“定时计划”里点“立即运行”，查看并确认新的内容。`,
    );
  }
}

/**
 * What the sub-recipes would do, for a question before the start: nobody has given a value yet, so
 * the parameters have their usual ones. `digest` is that of the text in the file.
 */
export async function readSubRecipes(
  recipe: unknown,
  folder?: string,
): Promise<
  ({ name: string; path: string } & ({ recipe: Recipe; digest: string } | { error: string }))[]
> {
  const { data } = recipeRecord.safeParse(recipe);
  if (!data?.sub_recipes?.length) return [];
  const usual = (data.parameters ?? []).flatMap(({ key, requirement, default: value }) =>
    value || requirement === 'optional' ? [[key, value ?? '']] : [],
  );
  // The checks may refuse a usual value, in whose place the user can still give another one.
  const asked = withoutHiddenCharacters({ ...data, retry: null });
  const filled = fillRecipe(asked, Object.fromEntries(usual), folder);
  return Promise.all(
    (filled.sub_recipes ?? []).map(async (part) => {
      const { name, path } = part;
      try {
        const { recipe: loaded } = await loadSubRecipe(part);
        return { name, path, recipe: loaded, digest: digestOf(loaded) };
      } catch (error) {
        return { name, path, error: messageOf(error) };
      }
    }),
  );
}

export function fillSubRecipe({ recipe, path }: LoadedSubRecipe, values: RecipeValues): Recipe {
  return fillRecipe(recipe, values, dirname(path));
}
