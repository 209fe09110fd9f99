import { useSyncExternalStore } from 'react';
import {
  answerRecipeConsent,
  getRecipeConsentRequests,
  subscribeRecipeConsentRequests,
} from '../agent/recipeConsent.ts';
import { RecipeWarningModal } from './RecipeWarningModal.tsx';

/** Shows the oldest open question whether a recipe is trusted. */
export function RecipeWarningModalHost() {
  const [request] = useSyncExternalStore(subscribeRecipeConsentRequests, getRecipeConsentRequests);
  if (!request) return null;
  const { id, recipe, hasSecurityWarnings } = request;
  const instructions = [recipe.instructions, recipe.prompt].filter(Boolean);
  return (
    <RecipeWarningModal
      key={id}
      isOpen
      // The prompt is sent as soon as the recipe is trusted.
      recipeDetails={{ ...recipe, instructions: instructions.join('\n\n') }}
      hasSecurityWarnings={hasSecurityWarnings}
      onConfirm={() => answerRecipeConsent(id, true)}
      onCancel={() => answerRecipeConsent(id, false)}
    />
  );
}
