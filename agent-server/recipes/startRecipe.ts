import { z } from 'zod';
import type { Client } from '../sessions/client.ts';
import { prepareRecipe } from './prepareRecipe.ts';
import {
  parameterValues,
  type Recipe,
  type RecipeParameter,
  type RecipeValues,
  withoutHiddenCharacters,
} from './recipe.ts';

/** The user gave up the form for the parameters. */
export class RecipeCancelledError extends Error {
  constructor() {
    super('工作流没有启动。');
  }
}

export interface StartedRecipe {
  /** With its values filled in. */
  recipe: Recipe;
  recipeValues: RecipeValues;
}

const answerRecord = z.discriminatedUnion('action', [
  z.object({ action: z.literal('submit'), values: z.record(z.string(), z.string()) }),
  z.object({ action: z.literal('cancel') }),
]);

async function askParameters(
  client: Client,
  sessionId: string,
  parameters: readonly RecipeParameter[],
  parameterScopeId: string | undefined,
): Promise<RecipeValues> {
  const answer = answerRecord.parse(
    await client.request(
      '_nimbrel/unstable/session/recipe/request-params',
      { sessionId, parameters, ...(parameterScopeId && { parameterScopeId }) },
      client.closed,
    ),
  );
  if (answer.action === 'cancel') throw new RecipeCancelledError();
  return answer.values;
}

/**
 * Has the user fill in the parameters of a recipe. `folder` is that of its file; a link has none.
 */
export async function startRecipe(
  client: Client,
  sessionId: string,
  { recipe: given, folder }: { recipe: Recipe; folder?: string },
  parameterScopeId?: string,
): Promise<StartedRecipe> {
  const recipe = withoutHiddenCharacters(given);
  const parameters = recipe.parameters ?? [];
  const answers =
    parameters.length > 0
      ? await askParameters(client, sessionId, parameters, parameterScopeId)
      : {};
  const recipeValues = parameterValues(parameters, answers);
  return { recipe: await prepareRecipe(recipe, recipeValues, folder), recipeValues };
}
