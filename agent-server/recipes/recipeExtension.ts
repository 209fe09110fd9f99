import { extensionKey } from '../config/records.ts';
import { splitToolName } from '../sessions/sessionExtensions.ts';
import type { StoredExtension } from '../sessions/sessionStore.ts';
import type { Recipe } from './recipe.ts';

/** Stands before the names of the tools that sub-recipes become. */
export const SUB_RECIPES = 'subrecipe';
const OWN = 'recipe';

/**
 * What a recipe brings to its session besides the extensions that it chooses: its sub-recipes, and
 * the form for its result. They come as an extension that no list shows and nobody switches off.
 */
export function recipeExtensions(recipe: Recipe | undefined): StoredExtension[] {
  if (!recipe?.sub_recipes?.length && !recipe?.response) return [];
  const { sub_recipes, response } = recipe;
  return [{ key: OWN, record: { type: 'platform', name: OWN, sub_recipes, response } }];
}

/** What the recipe says of an extension; undefined when it does not want it. */
function findChoice({ extensions }: Recipe, key: string) {
  return extensions?.find((record) => extensionKey(record) === key);
}

/** Whether a session that runs `recipe` with borrowed extensions may use this one. */
export function choosesExtension(recipe: Recipe | undefined, key: string): boolean {
  return key !== OWN && (!recipe?.extensions || findChoice(recipe, key) !== undefined);
}

export function choosesTool(recipe: Recipe | undefined, name: string): boolean {
  if (isRecipeTool(name)) return false;
  if (!recipe?.extensions) return true;
  const { extension, tool } = splitToolName(name);
  const choice = findChoice(recipe, extensionKey({ type: 'builtin', name: extension }));
  const tools = choice?.available_tools;
  return choice !== undefined && (!tools?.length || tools.includes(name) || tools.includes(tool));
}

export function isRecipeTool(name: string): boolean {
  const { extension } = splitToolName(name);
  return extension === OWN || extension === SUB_RECIPES;
}
