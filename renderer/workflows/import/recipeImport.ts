/*
 * Turns a pasted link or a chosen file into a saved recipe. findSourceFaults is a synchronous
 * check that yields texts for the form, while importRecipe reads the source and saves it without
 * calling that check itself. Both treat a link that is more than blanks as the source, even beside
 * a file.
 */
import { parseDeeplink, parseRecipeFromFile } from '../../agent/recipes/recipe.ts';
import { saveRecipe } from '../../agent/recipes/savedRecipes.ts';
import type { Recipe } from '../../agent/records/recipes.ts';
import { defineMessages, formatText } from '../../shell/i18n.ts';

export const maxRecipeImportBytes = 1_048_576;

/**
 * Only the start is tested, so the config behind it can still turn out unreadable in readSource.
 */
const LINK = /^(?:orvane|nimbrel):\/\/recipe\?config=/;

const messages = defineMessages({
  tooLarge: { id: 'recipeImport.tooLarge', defaultMessage: 'File is too large, max size is 1MB' },
  linkFormat: {
    id: 'recipeImport.linkFormat',
    defaultMessage: 'Invalid deeplink format. Expected: orvane://recipe?config=...',
  },
  nothingGiven: {
    id: 'recipeImport.nothingGiven',
    defaultMessage: 'Either of deeplink or recipe file are required',
  },
  invalidSource: {
    id: 'recipeImport.invalidSource',
    defaultMessage: 'Invalid deeplink or recipe format',
  },
});

export interface RecipeSource {
  readonly deeplink: string;
  readonly file: File | undefined;
}

export interface RecipeSourceFaults {
  readonly deeplink?: string;
  readonly file?: string;
}

/** Undefined when the source can be read. */
export function findSourceFaults({ deeplink, file }: RecipeSource): RecipeSourceFaults | undefined {
  const link = deeplink.trim();
  // Spreading false or undefined adds no key, so a field appears only when it is at fault. An
  // oversized file is reported even beside a good link.
  const faults = {
    ...(link
      ? !LINK.test(link) && {
          deeplink: formatText(messages.linkFormat),
        }
      : !file && { deeplink: formatText(messages.nothingGiven) }),
    ...(file && file.size > maxRecipeImportBytes && { file: formatText(messages.tooLarge) }),
  };
  return Object.keys(faults).length > 0 ? faults : undefined;
}

async function readSource({ deeplink, file }: RecipeSource): Promise<Recipe> {
  // The file is read only when the link is blank.
  if (!deeplink.trim() && file) return parseRecipeFromFile(await file.text());
  const recipe = await parseDeeplink(deeplink);
  if (!recipe) throw new Error(formatText(messages.invalidSource));
  return recipe;
}

/** Adds the recipe to the library; fails with what is wrong with it, and then adds nothing. */
export async function importRecipe(source: RecipeSource): Promise<Recipe> {
  const recipe = await readSource(source);
  await saveRecipe(recipe);
  return recipe;
}
