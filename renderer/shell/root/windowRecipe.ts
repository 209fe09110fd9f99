interface WindowRecipe {
  recipeDeeplink?: string | undefined;
  recipeId?: string | undefined;
  scheduledJobId?: string | undefined;
}

/** The session storage keeps this across reloads, as the window keeps its configuration. */
const USED_KEY = 'orvane:window-recipe-used';

let isStarting = false;

/** It runs once, even when the user declines it: later messages of the window start plain chats. */
export function takeWindowRecipe(): WindowRecipe | undefined {
  if (isStarting || sessionStorage.getItem(USED_KEY)) return undefined;
  const config = window.appConfig;
  const recipeDeeplink = config?.get('recipeDeeplink');
  const recipeId = config?.get('recipeId');
  if (!recipeDeeplink && !recipeId) return undefined;
  isStarting = true;
  return { recipeDeeplink, recipeId, scheduledJobId: config?.get('scheduledJobId') };
}

/** Call this when the recipe has had its turn: until then a reload of the window begins it anew. */
export function finishWindowRecipe(): void {
  sessionStorage.setItem(USED_KEY, 'true');
  isStarting = false;
}
