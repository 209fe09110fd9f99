import { createStore } from '../../lib/store.ts';
import { desktopBridge } from '../bridge.ts';
import { RecipeDeclinedError } from '../connection/agentErrors.ts';
import type {
  Recipe,
  RecipeExtension,
  ScheduleConsent,
  SubRecipeFile,
} from '../records/recipes.ts';
import { scanRecipe } from './recipe.ts';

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

/** Whether the user has read or written each of these texts before. */
export async function areTrusted(texts: readonly object[]): Promise<boolean> {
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
    isUnattended,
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

/** Asks the user for each new schedule, since nobody confirms the steps of its runs. */
export const askToSchedule = (recipe: Recipe, id?: string): Promise<ScheduleConsent> =>
  ask(recipe, id, true);
