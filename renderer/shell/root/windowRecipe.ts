interface WindowRecipe {
  recipeDeeplink?: string | undefined;
  recipeId?: string | undefined;
  scheduledJobId?: string | undefined;
}

let isTaken = false;

/**
 * The recipe this window was opened for. It runs once, also when the user declines it: a later
 * message of the window starts a plain chat.
 */
export function takeWindowRecipe(): WindowRecipe | undefined {
  if (isTaken) return undefined;
  isTaken = true;
  const config = window.appConfig;
  const recipeDeeplink = config?.get('recipeDeeplink');
  const recipeId = config?.get('recipeId');
  if (!recipeDeeplink && !recipeId) return undefined;
  return { recipeDeeplink, recipeId, scheduledJobId: config?.get('scheduledJobId') };
}
