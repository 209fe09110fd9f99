/*
 * Keeps what was chosen for a new schedule in one store and turns it into a submission. Links and
 * files are read asynchronously and end in #takeRecipe, while a saved recipe is taken from the
 * list fetched before. A change of source, a link and a file share one latestOnly guard, so a
 * newer choice outdates the answer to an older one. Failures become a `problem` in the state and
 * are not thrown to the caller.
 */
import { fileNameOf } from '../../../shared/fileNames.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { acpDecodeRecipe, parseDeeplink, parseRecipeFromFile } from '../../agent/recipes/recipe.ts';
import { listSavedRecipes, type SavedRecipe } from '../../agent/recipes/savedRecipes.ts';
import type { Recipe } from '../../agent/records/recipes.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';

export type RecipeSource = 'file' | 'deeplink' | 'saved';

interface ScheduleOfSaved {
  readonly sourceType: 'saved';
  readonly recipeId: string;
  readonly recipe: Recipe;
  readonly cron: string;
}
interface ScheduleOfRecipe {
  readonly sourceType: 'file' | 'deeplink';
  readonly id: string;
  readonly recipe: Recipe;
  readonly cron: string;
}
/** A new schedule, or the new cron of one that exists. */
export type ScheduleSubmission = string | ScheduleOfSaved | ScheduleOfRecipe;

type Problem =
  | 'invalidDeepLink'
  | 'failedReadFile'
  | 'failedParseRecipe'
  | 'invalidFileType'
  | 'scheduleIdRequired'
  | 'provideValidRecipe'
  | 'recipeAlreadyScheduled';

interface ScheduleFormState {
  readonly source: RecipeSource;
  readonly name: string;
  readonly filePath: string;
  readonly deepLink: string;
  readonly recipe?: Recipe | undefined;
  /**
   * The list, or how its fetch stands. Test for the two words before using it as a list.
   */
  readonly saved: readonly SavedRecipe[] | 'loading' | 'failed';
  readonly savedId?: string | undefined;
  /** The agent's own words stand as text. */
  readonly problem?: Problem | { readonly text: string } | undefined;
}

/**
 * What a change of source resets. The name is absent on purpose of effect: it outlives the change.
 */
const nothingChosen = {
  filePath: '',
  deepLink: '',
  recipe: undefined,
  savedId: undefined,
  problem: undefined,
};

/** Finds the recipe of a new schedule: in a file, in a link or among the saved ones. */
export class ScheduleForm {
  readonly state = createStore<ScheduleFormState>({
    source: 'file',
    name: '',
    saved: 'loading',
    ...nothingChosen,
  });
  /**
   * Each call outdates the check that the call before returned. Take one before waiting, and ask
   * it before writing to the state.
   */
  readonly #choose = latestOnly();

  constructor(deepLink?: string) {
    if (!deepLink) return;
    this.#change({ source: 'deeplink' });
    void this.setDeepLink(deepLink);
  }

  #change(changes: Partial<ScheduleFormState>): void {
    this.state.set({ ...this.state.get(), ...changes });
  }

  /**
   * A title replaces the name, even one that was typed. Without a title the name stays.
   */
  #takeRecipe(recipe: Recipe): void {
    this.#change({ recipe, ...(recipe.title && { name: fileNameOf(recipe.title, 'recipe') }) });
  }

  setName(name: string): void {
    this.#change({ name });
  }

  setSource(source: RecipeSource): void {
    // Picking the current source again must not wipe what was chosen in it.
    if (source === this.state.get().source) return;
    // Taken for every source, not just 'saved', so that a link or file still being read cannot
    // fill the form after the switch.
    const isLatest = this.#choose();
    this.#change({ ...nothingChosen, source });
    if (source !== 'saved') return;
    this.#change({ saved: 'loading' });
    listSavedRecipes().then(
      (saved) => isLatest() && this.#change({ saved }),
      () => isLatest() && this.#change({ saved: 'failed' }),
    );
  }

  async setDeepLink(deepLink: string): Promise<void> {
    // Comes before the test for an empty link: clearing the field also has to outdate a link that
    // is still being decoded.
    const isLatest = this.#choose();
    this.#change({ deepLink, recipe: undefined, problem: undefined });
    if (!deepLink.trim()) return;
    const recipe = await parseDeeplink(deepLink, acpDecodeRecipe);
    if (!isLatest()) return;
    if (recipe) this.#takeRecipe(recipe);
    else this.#change({ problem: 'invalidDeepLink' });
  }

  async chooseFile(): Promise<void> {
    const { source } = this.state.get();
    const chosen = await desktopBridge.selectRecipeFile();
    // The picker may stay open for long. Its file counts only if the source is still the one it
    // was opened from.
    if (!chosen || this.state.get().source !== source) return;
    const { filePath, file, found, error } = chosen;
    if (!/\.ya?ml$/.test(filePath)) return this.#change({ problem: 'invalidFileType' });
    // Taken only now, so that a cancelled picker or a file of the wrong type leaves an earlier
    // file and its reading alone.
    const isLatest = this.#choose();
    this.#change({ filePath, recipe: undefined, problem: undefined });
    if (!found || error) return this.#change({ problem: 'failedReadFile' });
    try {
      const recipe = await parseRecipeFromFile(file);
      if (isLatest()) this.#takeRecipe(recipe);
    } catch (failure) {
      const text = getErrorMessage(failure);
      if (isLatest()) this.#change({ problem: text ? { text } : 'failedParseRecipe' });
    }
  }

  chooseSaved(id: string | undefined): void {
    // Until the list is there, any id counts as no choice.
    const { saved } = this.state.get();
    const chosen = typeof saved === 'string' ? undefined : saved.find((recipe) => recipe.id === id);
    if (chosen?.schedule_cron) {
      const problem = 'recipeAlreadyScheduled';
      return this.#change({ savedId: undefined, recipe: undefined, problem });
    }
    this.#change({ savedId: chosen?.id, recipe: chosen?.recipe, problem: undefined });
  }

  /** What is to be scheduled; nothing when something is missing, which the form then says. */
  submit(cron: string): ScheduleOfSaved | ScheduleOfRecipe | undefined {
    const { source, savedId: recipeId, name, recipe } = this.state.get();
    const id = name.trim();
    // Clears the last complaint first, so that it does not remain after a submit that succeeds.
    this.#change({ problem: undefined });
    if (source !== 'saved' && !id) this.#change({ problem: 'scheduleIdRequired' });
    else if (!recipe) this.#change({ problem: 'provideValidRecipe' });
    else if (source !== 'saved') return { sourceType: source, id, recipe, cron };
    else if (recipeId) return { sourceType: source, recipeId, recipe, cron };
    return undefined;
  }
}
