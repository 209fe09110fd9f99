import { askAgent } from '../connection/acpConnection.ts';
import type { NimbrelAcpClient } from '../connection/agentMethods.ts';
import type { RecipeDraft, SavedRecipe, ScheduleConsent } from '../records/recipes.ts';
import { stripEmptyExtensions } from './recipe.ts';
import { withoutCredentials } from './recipeCredentials.ts';

export type { SavedRecipe } from '../records/recipes.ts';

interface RecipeFiles {
  readonly recipes: SavedRecipe[];
  /** Why other files of the library cannot be read; each begins with the file's name. */
  readonly warnings: readonly string[];
}

let listing: Promise<RecipeFiles> | undefined;

/** A list that was asked for before the change does not show it, so the next caller gets a new one. */
async function changeLibrary<Answer>(
  failure: string,
  change: (nimbrel: NimbrelAcpClient) => Promise<Answer>,
): Promise<Answer> {
  const answer = await askAgent(failure, change);
  listing = undefined;
  return answer;
}

/** The recipe library; callers at the same time share one answer. */
export function readRecipeFiles(): Promise<RecipeFiles> {
  if (listing) return listing;
  const asked = askAgent('Failed to list recipes', (nimbrel) =>
    nimbrel.recipesList_unstable({}),
  ).finally(() => {
    if (listing === asked) listing = undefined;
  });
  listing = asked;
  return asked;
}

export const listSavedRecipes = async (): Promise<SavedRecipe[]> =>
  (await readRecipeFiles()).recipes;

/** With `id` it replaces the recipe of that id. */
export async function saveRecipe(
  recipe: RecipeDraft,
  id?: string,
): Promise<{ id: string; fileName: string; filePath: string }> {
  const params = { recipe: stripEmptyExtensions(recipe), ...(id !== undefined && { id }) };
  const saved = await changeLibrary('Failed to save recipe', (nimbrel) =>
    nimbrel.recipesSave_unstable(params),
  );
  return { id: saved.id, fileName: saved.file_name, filePath: saved.file_path };
}

export function deleteSavedRecipe(id: string): Promise<void> {
  return changeLibrary('Failed to delete recipe', (nimbrel) =>
    nimbrel.recipesDelete_unstable({ id }),
  );
}

/** Null ends the schedule. A new one has what the user allows it and no more. */
export function scheduleSavedRecipe(
  id: string,
  cron: string | null,
  consent?: ScheduleConsent,
): Promise<void> {
  return changeLibrary('Failed to schedule recipe', (nimbrel) =>
    nimbrel.recipesSchedule_unstable({ id, cron_schedule: cron, ...consent }),
  );
}

/** Null takes the command away. */
export function setSavedRecipeSlashCommand(id: string, command: string | null): Promise<void> {
  return changeLibrary('Failed to set recipe slash command', (nimbrel) =>
    nimbrel.recipesSlashCommand_unstable({ id, slash_command: command }),
  );
}

/** The text of a recipe file for others, so it holds no credential. */
export async function convertRecipeToYaml(recipe: RecipeDraft): Promise<string> {
  const shared = withoutCredentials(recipe);
  const ask = (nimbrel: NimbrelAcpClient) => nimbrel.recipesToYaml_unstable({ recipe: shared });
  return (await askAgent('Failed to convert recipe to YAML', ask)).yaml;
}

export function formatLocalDate(date: Date | string, locale?: string): string {
  return date ? new Date(date).toLocaleDateString(locale) : '';
}
