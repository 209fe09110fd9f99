import {
  answerRecipeConsent,
  getRecipeConsentRequests,
  subscribeRecipeConsentRequests,
} from '../../agent/recipes/recipeConsent.ts';
import type { Recipe } from '../../agent/records/recipes.ts';
import { FirstRequestHost } from '../../shell/dialogs/FirstRequestHost.tsx';
import { defineMessages, type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { subRecipeListMessages } from '../../workflows/form/subRecipes/subRecipeMessages.ts';
import { RecipeWarningModal } from './RecipeWarningModal.tsx';

const texts = defineMessages({
  retry: {
    id: 'settings.agentLoop.operations.recipeRetry.title',
    defaultMessage: 'Recipe retry',
  },
});

const requests = { get: getRecipeConsentRequests, subscribe: subscribeRecipeConsentRequests };

/** Shows the oldest open question whether a recipe is trusted. */
export function RecipeWarningModalHost() {
  const { formatMessage } = useIntl();
  const list = (label: MessageDescriptor, lines: readonly string[]) =>
    lines.length > 0 && [formatMessage(label), ...lines].join('\n');
  /**
   * All that the agent will follow: the prompt is sent at once, subrecipes are read from files, and
   * the commands that check its work are the recipe's own.
   */
  const instructionsOf = ({ instructions, prompt, sub_recipes: parts, retry }: Recipe) => {
    const files = (parts ?? []).map(({ name, path }) => `${name}: ${path}`);
    const checks = (retry?.checks ?? []).map(({ command }) => command);
    const commands = checks.length > 0 ? [...checks, retry?.on_failure ?? ''].filter(Boolean) : [];
    return [
      instructions,
      prompt,
      list(subRecipeListMessages.label, files),
      list(texts.retry, commands),
    ]
      .filter(Boolean)
      .join('\n\n');
  };
  return (
    <FirstRequestHost requests={requests}>
      {({ id, recipe, hasSecurityWarnings }) => (
        <RecipeWarningModal
          isOpen
          recipeDetails={{ ...recipe, instructions: instructionsOf(recipe) }}
          hasSecurityWarnings={hasSecurityWarnings}
          onConfirm={() => answerRecipeConsent(id, true)}
          onCancel={() => answerRecipeConsent(id, false)}
        />
      )}
    </FirstRequestHost>
  );
}
