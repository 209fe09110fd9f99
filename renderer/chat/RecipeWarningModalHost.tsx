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
  return (
    <RecipeWarningModal
      key={id}
      isOpen
      recipeDetails={recipe}
      hasSecurityWarnings={hasSecurityWarnings}
      onConfirm={() => answerRecipeConsent(id, true)}
      onCancel={() => answerRecipeConsent(id, false)}
    />
  );
}
