import { lazy, Suspense } from 'react';
import {
  answerRecipeConsent,
  getRecipeConsentRequests,
  subscribeRecipeConsentRequests,
} from '../../agent/recipes/recipeConsent.ts';
import { FirstRequestHost } from '../../shell/dialogs/FirstRequestHost.tsx';

const requests = { get: getRecipeConsentRequests, subscribe: subscribeRecipeConsentRequests };

const RecipeWarningModal = lazy(async () => {
  const { RecipeWarningModal: modal } = await import('./RecipeWarningModal.tsx');
  return { default: modal };
});

/** Shows the oldest open question whether a recipe is trusted. */
export function RecipeWarningModalHost() {
  return (
    <FirstRequestHost requests={requests}>
      {({ id, ...question }) => (
        <Suspense>
          <RecipeWarningModal
            {...question}
            onConfirm={(extensions) => answerRecipeConsent(id, true, extensions)}
            onCancel={() => answerRecipeConsent(id, false)}
          />
        </Suspense>
      )}
    </FirstRequestHost>
  );
}
