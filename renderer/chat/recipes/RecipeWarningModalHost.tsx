/*
 * Connects the store of consent questions with the dialog that asks them. FirstRequestHost hands
 * over a question, and either button sends the answer back under that question's id.
 */
import {
  answerRecipeConsent,
  getRecipeConsentRequests,
  subscribeRecipeConsentRequests,
} from '../../agent/recipes/recipeConsent.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { FirstRequestHost } from '../../shell/dialogs/FirstRequestHost.tsx';

/**
 * Built once at module level, so the host gets the same object on every render.
 */
const requests = { get: getRecipeConsentRequests, subscribe: subscribeRecipeConsentRequests };

/**
 * The dialog's module is fetched by a dynamic import, not a static one here.
 */
const RecipeWarningModal = atFirstUse(
  async () => (await import('./RecipeWarningModal.tsx')).RecipeWarningModal,
);

/** Shows the oldest open question whether a recipe is trusted. */
export function RecipeWarningModalHost() {
  return (
    <FirstRequestHost requests={requests}>
      {({ id, ...question }) => (
        <RecipeWarningModal
          {...question}
          onConfirm={(extensions) => answerRecipeConsent(id, true, extensions)}
          onCancel={() => answerRecipeConsent(id, false)}
        />
      )}
    </FirstRequestHost>
  );
}
