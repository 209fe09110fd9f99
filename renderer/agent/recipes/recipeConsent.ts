import { createStore } from '../../lib/store.ts';
import type { Recipe } from '../records/recipes.ts';

interface RecipeConsentRequest {
  readonly id: string;
  readonly recipe: Recipe;
  readonly hasSecurityWarnings: boolean;
}

const requests = createStore<readonly RecipeConsentRequest[]>([]);
const answers = new Map<string, (accepted: boolean) => void>();

/** The open questions, oldest first; a new list with every change. */
export const getRecipeConsentRequests = requests.get;
export const subscribeRecipeConsentRequests = requests.subscribe;

/** Asks the user to trust a recipe; the answer may take as long as it likes. */
export function requestRecipeConsent(question: Omit<RecipeConsentRequest, 'id'>): Promise<boolean> {
  const id = `recipe_consent_${crypto.randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  answers.set(id, resolve);
  requests.set([...requests.get(), { id, ...question }]);
  return promise;
}

export function answerRecipeConsent(id: string, accepted: boolean): void {
  const answer = answers.get(id);
  if (!answer) return;
  answers.delete(id);
  requests.set(requests.get().filter((request) => request.id !== id));
  answer(accepted);
}
