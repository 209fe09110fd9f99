import { askAgent } from '../connection/acpConnection.ts';
import type { NimbrelAcpClient } from '../connection/agentMethods.ts';
import type { RecipeDraft, SavedRecipe } from '../records/recipes.ts';
import { stripEmptyExtensions } from './recipe.ts';
import { withoutCredentials } from './recipeCredentials.ts';

export type { SavedRecipe } from '../records/recipes.ts';

let listing: Promise<SavedRecipe[]> | undefined;

/** The recipe library; callers at the same time share one answer. */
export function listSavedRecipes(): Promise<SavedRecipe[]> {
  listing ??= askAgent('Failed to list recipes', async (nimbrel) => {
    return (await nimbrel.recipesList_unstable({})).recipes;
  }).finally(() => {
    listing = undefined;
  });
  return listing;
}

/** With `id` it replaces the recipe of that id. */
export async function saveRecipe(
  recipe: RecipeDraft,
  id?: string,
): Promise<{ id: string; fileName: string; filePath: string }> {
  const params = { recipe: stripEmptyExtensions(recipe), ...(id !== undefined && { id }) };
  const saved = await askAgent('Failed to save recipe', (nimbrel) =>
    nimbrel.recipesSave_unstable(params),
  );
  return { id: saved.id, fileName: saved.file_name, filePath: saved.file_path };
}

export function deleteSavedRecipe(id: string): Promise<void> {
  return askAgent('Failed to delete recipe', (nimbrel) => nimbrel.recipesDelete_unstable({ id }));
}

/** Null ends the schedule. */
export function scheduleSavedRecipe(id: string, cron: string | null): Promise<void> {
  return askAgent('Failed to schedule recipe', (nimbrel) =>
    nimbrel.recipesSchedule_unstable({ id, cron_schedule: cron }),
  );
}

/** Null takes the command away. */
export function setSavedRecipeSlashCommand(id: string, command: string | null): Promise<void> {
  return askAgent('Failed to set recipe slash command', (nimbrel) =>
    nimbrel.recipesSlashCommand_unstable({ id, slash_command: command }),
  );
}

/** The text of a recipe file for others, so it holds no credential. */
export async function convertRecipeToYaml(recipe: RecipeDraft): Promise<string> {
  const shared = withoutCredentials(recipe);
  const ask = (nimbrel: NimbrelAcpClient) => nimbrel.recipesToYaml_unstable({ recipe: shared });
  return (await askAgent('Failed to convert recipe to YAML', ask)).yaml;
}

export function formatLocalDate(date: Date | string): string {
  return date ? new Date(date).toLocaleDateString() : '';
}
