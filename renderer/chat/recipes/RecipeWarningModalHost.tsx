import {
  answerRecipeConsent,
  getRecipeConsentRequests,
  subscribeRecipeConsentRequests,
} from '../../agent/recipes/recipeConsent.ts';
import type { Recipe } from '../../agent/records/recipes.ts';
import { FirstRequestHost } from '../../shell/dialogs/FirstRequestHost.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { subRecipeListMessages } from '../../workflows/form/subRecipes/subRecipeMessages.ts';
import { RecipeWarningModal } from './RecipeWarningModal.tsx';

const requests = { get: getRecipeConsentRequests, subscribe: subscribeRecipeConsentRequests };

/** Shows the oldest open question whether a recipe is trusted. */
export function RecipeWarningModalHost() {
  const { formatMessage } = useIntl();
  /** All that the agent will follow: the prompt is sent at once, and subrecipes are read from files. */
  const instructionsOf = ({ instructions, prompt, sub_recipes: parts }: Recipe) => {
    const files = (parts ?? []).map(({ name, path }) => `${name}: ${path}`);
    const listed = files.length > 0 && [formatMessage(subRecipeListMessages.label), ...files];
    return [instructions, prompt, listed && listed.join('\n')].filter(Boolean).join('\n\n');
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
