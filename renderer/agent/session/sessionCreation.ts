import { keepAsWords } from '../../../shared/skillSections.ts';
import { probeAgentCapabilities } from '../connection/agentFeatures.ts';
import { RecipeParameterScopesUnsupportedError } from '../connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../appEvents.ts';
import { acpChatController } from '../conversation/chatController.ts';
import type { ExtensionConfig } from '../extensions/extensions.ts';
import { getConfiguredNimbrelExtensions, nimbrelExtensionName } from '../extensions/extensions.ts';
import { acpDecodeRecipe } from '../recipes/recipe.ts';
import { ensureRecipeConsent } from '../recipes/recipeConsent.ts';
import { createConfiguredRecipeParamScope } from '../recipes/recipeParams.ts';
import type { NimbrelExtension } from '../records/extensions.ts';
import type { Recipe } from '../records/recipes.ts';
import { listSavedRecipes } from '../recipes/savedRecipes.ts';
import type { Session } from './sessions.ts';
import type { SetView } from '../views.ts';

export interface CreateSessionOptions {
  /** The session gets exactly these extensions, even when there are none. */
  readonly extensionConfigs?: readonly ExtensionConfig[] | undefined;
  /** The session gets the enabled ones. When none is, and for a recipe, the agent chooses. */
  readonly allExtensions?: readonly (ExtensionConfig & { enabled: boolean })[] | undefined;
  readonly recipeId?: string | undefined;
  /** The text of a recipe link behind its prefix. */
  readonly recipeDeeplink?: string | undefined;
  /** The application has made the link itself, of what it brings along: nobody is asked about it. */
  readonly isOwnRecipe?: boolean | undefined;
  readonly recipeParameters?: Readonly<Record<string, string>> | undefined;
  readonly scheduledJobId?: string | undefined;
}

/** The way every screen starts a session; a recipe runs only once the user has trusted it. */
export async function createSession(
  workingDir: string,
  options: CreateSessionOptions = {},
): Promise<Session> {
  const { recipeId, recipeDeeplink, recipeParameters, scheduledJobId } = options;
  const recipe = options.isOwnRecipe ? undefined : await findRecipe(options);
  if (recipe) await ensureRecipeConsent(recipe, recipeId);
  const scope = recipeDeeplink ? createConfiguredRecipeParamScope(recipeParameters) : undefined;
  try {
    if (scope && !(await probeAgentCapabilities()).recipeParameterScopes) {
      throw new RecipeParameterScopesUnsupportedError();
    }
    return await acpChatController.createSession(workingDir, await chooseExtensions(options), {
      recipeId,
      recipeDeeplink,
      recipeParameterScopeId: scope?.id,
      scheduledJobId,
    });
  } finally {
    scope?.finish();
  }
}

/** Creates a session and opens it with a first message, which may repeat what an extension has told. */
export async function startNewSession(
  initialText: string,
  setView: SetView,
  workingDir: string,
  options?: CreateSessionOptions,
): Promise<Session> {
  const session = await createSession(workingDir, options);
  const initialMessage = initialText
    ? ({ msg: keepAsWords(initialText), images: [], foreign: true } as const)
    : undefined;
  sendAppEvent(appEvents.SESSION_CREATED, { session });
  sendAppEvent(appEvents.ADD_ACTIVE_SESSION, { sessionId: session.id, initialMessage });
  setView('pair', { disableAnimation: true, initialMessage, resumeSessionId: session.id });
  return session;
}

async function findRecipe(options: CreateSessionOptions): Promise<Recipe | undefined> {
  const { recipeId, recipeDeeplink } = options;
  if (recipeId) {
    const saved = (await listSavedRecipes()).find(({ id }) => id === recipeId);
    if (!saved) throw new Error(`Recipe ${recipeId} was not found in the recipe library`);
    return saved.recipe;
  }
  return recipeDeeplink ? acpDecodeRecipe(recipeDeeplink) : undefined;
}

/** The agent's own records of the chosen extensions; undefined leaves the choice to the agent. */
async function chooseExtensions({
  extensionConfigs,
  allExtensions,
  recipeId,
  recipeDeeplink,
}: CreateSessionOptions): Promise<NimbrelExtension[] | undefined> {
  // The agent adds what the recipe names, also when it is switched off.
  if (!extensionConfigs && (recipeId || recipeDeeplink)) return undefined;
  const enabled = allExtensions?.filter((extension) => extension.enabled);
  const chosen = extensionConfigs ?? (enabled?.length ? enabled : undefined);
  if (!chosen?.length) return chosen && [];
  const names = new Set(chosen.map(({ name }) => name));
  const configured = await getConfiguredNimbrelExtensions();
  return configured
    .map(({ extension }) => extension)
    .filter((extension) => names.has(nimbrelExtensionName(extension)));
}
