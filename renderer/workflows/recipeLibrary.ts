import { fileNameOf } from '../../shared/fileNames.ts';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { readRecipeFiles, type SavedRecipe } from '../agent/recipes/savedRecipes.ts';
import { latestOnly } from '../lib/latestOnly.ts';
import { createStore } from '../lib/store.ts';
import { cronSentence, splitCron } from '../schedules/cron/cron.ts';
import { announceChange } from '../shell/config/otherWindows.ts';

interface RecipeLibraryState {
  /** Undefined until they have been read once. */
  readonly recipes: readonly SavedRecipe[] | undefined;
  /** Why other files are not among them. */
  readonly warnings: readonly string[];
  readonly isLoading: boolean;
  /** What went wrong last, until the next list is there. */
  readonly error: string | undefined;
}

/** The saved recipes as their screen shows them. */
export class RecipeLibrary {
  readonly state = createStore<RecipeLibraryState>({
    recipes: undefined,
    warnings: [],
    isLoading: true,
    error: undefined,
  });
  readonly #ask = latestOnly();

  #change(changes: Partial<RecipeLibraryState>): void {
    this.state.set({ ...this.state.get(), ...changes });
  }

  readonly load = (): Promise<void> => {
    this.#change({ isLoading: true, error: undefined });
    return this.loadQuietly();
  };

  /** Nobody waits for this list, so nothing is locked meanwhile. */
  readonly loadQuietly = async (): Promise<void> => {
    const isLatest = this.#ask();
    try {
      const files = await readRecipeFiles();
      if (isLatest()) this.#change({ ...files, isLoading: false, error: undefined });
    } catch (error) {
      if (!isLatest()) return;
      this.#change({
        isLoading: false,
        error: getErrorMessage(error, 'Failed to load recipes'),
      });
    }
  };

  /** Reads the list after a change of this window; the others do so too. */
  readonly loadChanged = (): Promise<void> => {
    announceChange('recipes');
    return this.load();
  };

  /** Changes a recipe and reads the list again. The reason when that failed, else nothing. */
  async change(work: () => Promise<void>, failure: string): Promise<string | undefined> {
    try {
      await work();
    } catch (failed) {
      const error = getErrorMessage(failed, failure);
      this.#change({ error });
      return error;
    }
    await this.loadChanged();
    return undefined;
  }
}

export function findRecipes(recipes: readonly SavedRecipe[], search: string): SavedRecipe[] {
  const wanted = search.toLowerCase();
  return recipes.filter(({ recipe, slash_command: command }) =>
    [recipe.title, recipe.description, command ?? ''].some((text) =>
      text.toLowerCase().includes(wanted),
    ),
  );
}

/** The times of a recipe in words, which are English in every language. */
export function describeRecipeSchedule(cron: string): string {
  try {
    return cronSentence(splitCron(cron).slice(1).join(' '), 'en').toLowerCase();
  } catch {
    return cron;
  }
}

export const recipeFileName = (title: string): string => `${fileNameOf(title, 'recipe')}.yaml`;
