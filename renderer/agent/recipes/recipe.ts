import { askAgent } from '../connection/acpConnection.ts';
import type { Recipe, RecipeDraft, SubRecipeFile } from '../records/recipes.ts';
import { withoutCredentials } from './recipeCredentials.ts';

const LINK_PREFIX = 'orvane://recipe?config=';
const ACCEPTED_PREFIXES = [LINK_PREFIX, 'nimbrel://recipe?config='];

/** The text of a recipe link behind its prefix; only the agent can read it. */
export async function encodeRecipe(recipe: RecipeDraft): Promise<string> {
  const failure = 'Failed to encode recipe';
  return logged(`${failure}:`, async () => {
    return (await askAgent(failure, (nimbrel) => nimbrel.recipesEncode_unstable({ recipe })))
      .deeplink;
  });
}

/** The recipe exactly as the link holds it. */
export async function acpDecodeRecipe(deeplink: string): Promise<Recipe> {
  const failure = 'Failed to decode recipe';
  return (await askAgent(failure, (nimbrel) => nimbrel.recipesDecode_unstable({ deeplink })))
    .recipe;
}

export async function decodeRecipe(deeplink: string): Promise<Recipe> {
  return logged('Failed to decode deeplink:', async () =>
    stripEmptyExtensions(await acpDecodeRecipe(deeplink)),
  );
}

/**
 * `id` is that of a saved recipe, whose sub-recipes may lie beside it. Fails for a recipe that is to
 * run `unattended` and needs a value from somebody.
 */
export async function scanRecipe(
  recipe: Recipe,
  id: string | undefined,
  unattended: boolean,
): Promise<{ has_security_warnings: boolean; sub_recipes: SubRecipeFile[] }> {
  const failure = 'Failed to scan recipe';
  return logged(`${failure}:`, () =>
    askAgent(failure, (nimbrel) =>
      nimbrel.recipesScan_unstable({ recipe, unattended, ...(id !== undefined && { id }) }),
    ),
  );
}

/** Reads a recipe file, YAML or JSON. */
export async function parseRecipeFromFile(content: string): Promise<Recipe> {
  const failure = 'Failed to parse recipe';
  return (await askAgent(failure, (nimbrel) => nimbrel.recipesParse_unstable({ content }))).recipe;
}

/** The link is for others to open, so it holds no credential. */
export async function generateDeepLink(recipe: RecipeDraft): Promise<string> {
  return LINK_PREFIX + (await encodeRecipe(withoutCredentials(recipe)));
}

/** An empty list would start the session without any extension, which nobody chose. */
export function stripEmptyExtensions<Draft extends RecipeDraft>(recipe: Draft): Draft {
  if (recipe.extensions?.length !== 0) return recipe;
  const rest = { ...recipe };
  delete rest.extensions;
  return rest;
}

/**
 * The recipe of a pasted or received link; null, with the reason in the log, when it has none.
 * Whoever runs it unattended passes `acpDecodeRecipe`: a list of no extensions then stays one.
 */
export async function parseDeeplink(link: string, decode = decodeRecipe): Promise<Recipe | null> {
  try {
    return await readLink(link.trim(), decode);
  } catch (error) {
    console.error('Failed to parse deeplink:', error);
    return null;
  }
}

async function readLink(link: string, decode: typeof decodeRecipe): Promise<Recipe> {
  const prefix = ACCEPTED_PREFIXES.find((accepted) => link.startsWith(accepted));
  if (!prefix) {
    throw new Error('Invalid deeplink format. Expected: orvane://recipe?config=...');
  }
  const config = link.slice(prefix.length);
  if (!config) throw new Error('No recipe configuration found in deeplink');
  const recipe = await decode(config);
  if (!recipe.title || !recipe.description) {
    throw new Error('Recipe is missing required fields (title, description)');
  }
  if (!recipe.instructions && !recipe.prompt) {
    throw new Error('Recipe must have either instructions or prompt');
  }
  return recipe;
}

async function logged<Answer>(text: string, work: () => Promise<Answer>): Promise<Answer> {
  try {
    return await work();
  } catch (error) {
    console.error(text, error);
    throw error;
  }
}
