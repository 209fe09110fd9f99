import { dirname } from 'node:path';
import { prepareRecipe } from '../recipes/prepareRecipe.ts';
import { parameterValues, type Recipe, withoutHiddenCharacters } from '../recipes/recipe.ts';
import { answeredValues, ASK_PARAMETERS } from '../recipes/startRecipe.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { type Message, textOf } from '../sessions/messages.ts';
import { readUserText } from '../sessions/visibleText.ts';
import type { Run } from '../turn/run.ts';
import type { TurnServices } from '../turn/services.ts';
import { hasCommands } from './commands.ts';
import { replaceForModel } from './replaceForModel.ts';

/**
 * The recipe that a message starts by its command. The conversation shows the command; the model
 * reads the recipe in its place, with what the user has added and attached. The chat keeps its own
 * model and extensions.
 */
export async function startCommandedRecipe(
  { store, config, recipeCommands }: TurnServices,
  session: LiveSession,
  run: Run,
  prompt: Message,
): Promise<Recipe | undefined> {
  const { typed } = readUserText(textOf(prompt));
  const found = await recipeCommands?.find(typed);
  if (!found || !(await hasCommands(config))) return undefined;
  const { recipe: saved, more } = found;
  const recipe = withoutHiddenCharacters(saved.recipe);
  const parameters = recipe.parameters ?? [];
  const [only] = parameters;
  // What follows the command of a recipe with one parameter is its value.
  const isGiven = only !== undefined && parameters.length === 1 && more !== '';
  const given = isGiven ? { [only.key]: more } : {};
  const values =
    isGiven || parameters.length === 0
      ? given
      : answeredValues(await session.ask(ASK_PARAMETERS, { parameters }, run.signal));
  run.signal.throwIfAborted();
  const filled = await prepareRecipe(
    recipe,
    parameterValues(parameters, values),
    dirname(saved.path),
  );
  const attached = textOf(prompt).replace(typed, () => (isGiven ? '' : more));
  const text = [filled.instructions, filled.prompt, attached.trim()].filter(Boolean).join('\n\n');
  replaceForModel(store, session, prompt, [{ type: 'text', text }]);
  return filled;
}
