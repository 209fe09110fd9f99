import { createStore } from '../../lib/store.ts';
import { desktopBridge } from '../bridge.ts';
import { askAgent } from '../connection/acpConnection.ts';
import { RecipeDeclinedError } from '../connection/agentErrors.ts';
import type {
  Recipe,
  RecipeDraft,
  RecipeExtension,
  SavedRecipe,
  ScheduleConsent,
  SubRecipeFile,
} from '../records/recipes.ts';
import { scanRecipe } from './recipe.ts';
import { listSavedRecipes, saveRecipe } from './savedRecipes.ts';

interface RecipeConsentRequest {
  readonly id: string;
  readonly recipe: Recipe;
  readonly subRecipes: readonly SubRecipeFile[];
  readonly hasSecurityWarnings: boolean;
  /** It will run by itself, with the extensions that the user allows now and no others. */
  readonly isUnattended: boolean;
}

const requests = createStore<readonly RecipeConsentRequest[]>([]);
const answers = new Map<string, (allowed: RecipeExtension[] | undefined) => void>();

/** The open questions, oldest first; a new list with every change. */
export const getRecipeConsentRequests = requests.get;
export const subscribeRecipeConsentRequests = requests.subscribe;

/** Asks the user to trust a recipe; the answer may take as long as it likes. */
function requestRecipeConsent(
  question: Omit<RecipeConsentRequest, 'id'>,
): Promise<RecipeExtension[] | undefined> {
  const id = `recipe_consent_${crypto.randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<RecipeExtension[] | undefined>();
  answers.set(id, resolve);
  requests.set([...requests.get(), { id, ...question }]);
  return promise;
}

export function answerRecipeConsent(
  id: string,
  accepted: boolean,
  extensions: RecipeExtension[] = [],
): void {
  const answer = answers.get(id);
  if (!answer) return;
  answers.delete(id);
  requests.set(requests.get().filter((request) => request.id !== id));
  answer(accepted ? extensions : undefined);
}

/** Each text is trusted by itself: another one in the file of a sub-recipe is asked about. */
const textsOf = (recipe: Recipe, subRecipes: readonly SubRecipeFile[]): object[] => [
  recipe,
  ...subRecipes.map((part) => part.recipe ?? part),
];

async function areTrusted(texts: readonly object[]): Promise<boolean> {
  const answers = await Promise.all(
    texts.map((text) => desktopBridge.hasAcceptedRecipeBefore(text)),
  );
  return answers.every(Boolean);
}

async function ask(
  recipe: Recipe,
  id: string | undefined,
  isUnattended: boolean,
): Promise<ScheduleConsent> {
  const { has_security_warnings: hasSecurityWarnings, sub_recipes: subRecipes } = await scanRecipe(
    recipe,
    id,
  );
  const texts = textsOf(recipe, subRecipes);
  const allowedTexts = Object.fromEntries(
    subRecipes.flatMap(({ path, digest }) => (digest ? [[path, digest]] : [])),
  );
  if (!isUnattended && (await areTrusted(texts))) return { extensions: [], allowedTexts };
  const question = { recipe, subRecipes, hasSecurityWarnings, isUnattended };
  const extensions = await requestRecipeConsent(question);
  if (!extensions) throw new RecipeDeclinedError();
  await Promise.all(texts.map((text) => desktopBridge.recordRecipeHash(text)));
  return { extensions, allowedTexts };
}

/** Fails unless the user trusts the recipe or has done so before. `id` is that of a saved one. */
export async function ensureRecipeConsent(recipe: Recipe, id?: string): Promise<void> {
  const isWhole = !recipe.sub_recipes?.length;
  if (isWhole && (await areTrusted([recipe]))) return;
  await ask(recipe, id, false);
}

/**
 * What the user allows the recipe when it runs by itself. Asked for each new schedule, since nobody
 * confirms its steps later.
 */
export const askToSchedule = (recipe: Recipe, id?: string): Promise<ScheduleConsent> =>
  ask(recipe, id, true);

/**
 * Asks about a scheduled recipe whose sub-recipes say what the user has not read. False when they
 * are not allowed.
 */
export async function allowChangedSchedule(scheduleId: string): Promise<boolean> {
  const failure = 'Failed to read the scheduled recipe';
  // Whatever is wrong with the task itself is told by its run.
  const { recipe, recipeId } = await askAgent(failure, (nimbrel) =>
    nimbrel.schedulesChangedRecipe_unstable({ scheduleId }),
  ).catch(() => ({ recipe: undefined, recipeId: undefined }));
  if (!recipe) return true;
  try {
    const consent = await askToSchedule(recipe, recipeId);
    await askAgent(failure, (nimbrel) =>
      nimbrel.schedulesAllow_unstable({ scheduleId, ...consent }),
    );
    return true;
  } catch (error) {
    if (error instanceof RecipeDeclinedError) return false;
    throw error;
  }
}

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
