import {
  answerRecipeConsent,
  getRecipeConsentRequests,
  subscribeRecipeConsentRequests,
} from '../../agent/recipes/recipeConsent.ts';
import { FirstRequestHost } from '../../shell/dialogs/FirstRequestHost.tsx';
import { RecipeWarningModal } from './RecipeWarningModal.tsx';

const requests = { get: getRecipeConsentRequests, subscribe: subscribeRecipeConsentRequests };

/** Shows the oldest open question whether a recipe is trusted. */
export function RecipeWarningModalHost() {
  return (
    <FirstRequestHost requests={requests}>
      {({ id, recipe, hasSecurityWarnings }) => (
        <RecipeWarningModal
          isOpen
          // The prompt is sent as soon as the recipe is trusted.
          recipeDetails={{
            ...recipe,
            instructions: [recipe.instructions, recipe.prompt].filter(Boolean).join('\n\n'),
          }}
          hasSecurityWarnings={hasSecurityWarnings}
          onConfirm={() => answerRecipeConsent(id, true)}
          onCancel={() => answerRecipeConsent(id, false)}
        />
      )}
    </FirstRequestHost>
  );
}
