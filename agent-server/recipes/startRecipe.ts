/*
 * Readies a recipe for a session: it strips hidden characters, asks the client for parameter
 * values and fills them in. A cancelled form ends the start with an error before anything is
 * prepared.
 */
import { z } from 'zod';
import type { Client } from '../contracts.ts';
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

interface StartedRecipe {
  /** Its values are filled in. */
  recipe: Recipe;
  recipeValues: RecipeValues;
}

const answerRecord = z.discriminatedUnion('action', [
  z.object({ action: z.literal('submit'), values: z.record(z.string(), z.string()) }),
  z.object({ action: z.literal('cancel') }),
]);

export const ASK_PARAMETERS = '_nimbrel/unstable/session/recipe/request-params';

export function answeredValues(answer: unknown): RecipeValues {
  // An answer of another shape counts as cancelled too: { action: 'submit', values: { n: 3 } }
  // fails, as 3 is not a string.
  const read = answerRecord.safeParse(answer);
  if (!read.success || read.data.action === 'cancel') throw new RecipeCancelledError();
  return read.data.values;
}

async function askParameters(
  client: Client,
  sessionId: string,
  parameters: readonly RecipeParameter[],
  parameterScopeId: string | undefined,
): Promise<RecipeValues> {
  // The scope id is left out entirely when it is undefined or empty.
  const params = { sessionId, parameters, ...(parameterScopeId && { parameterScopeId }) };
  return answeredValues(await client.request(ASK_PARAMETERS, params, client.closed));
}

/** Has the user fill in a recipe's parameters. `folder` is that of its file; a link has none. */
export async function startRecipe(
  client: Client,
  sessionId: string,
  { recipe: given, folder }: { recipe: Recipe; folder?: string },
  parameterScopeId?: string,
): Promise<StartedRecipe> {
  // Cleaning comes first, so the form shows the same parameters that are filled in later.
  const recipe = withoutHiddenCharacters(given);
  const parameters = recipe.parameters ?? [];
  // Without parameters the client is not asked, and the values are worked out from an empty
  // record.
  const answers =
    parameters.length > 0
      ? await askParameters(client, sessionId, parameters, parameterScopeId)
      : {};
  const recipeValues = parameterValues(parameters, answers);
  return { recipe: await prepareRecipe(recipe, recipeValues, folder), recipeValues };
}
