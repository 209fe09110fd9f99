import { desktopBridge } from '../bridge.ts';
import type { RecipeDraft, SavedRecipe } from '../records/recipes.ts';
import { areTrusted } from './recipeConsent.ts';
import { listSavedRecipes, saveRecipe } from './savedRecipes.ts';

/**
 * Saves what the user has written here, or what the application brings along: neither is asked about
 * later. A change keeps the trust that the `edited` recipe had, so that an imported one gains none.
 */
export async function saveOwnRecipe(
  recipe: RecipeDraft,
  edited?: Pick<SavedRecipe, 'id' | 'recipe'>,
): Promise<Awaited<ReturnType<typeof saveRecipe>>> {
  const isTrusted = !edited || (await areTrusted([edited.recipe]));
  const saved = await saveRecipe(recipe, edited?.id);
  // It is saved all the same: at worst the user is asked about it.
  if (isTrusted) await trustSaved(saved.id).catch(console.error);
  return saved;
}

async function trustSaved(id: string): Promise<void> {
  const stored = (await listSavedRecipes()).find((one) => one.id === id);
  if (stored) await desktopBridge.recordRecipeHash(stored.recipe);
}
