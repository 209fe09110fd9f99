/*
 * Takes the first of the waiting parameter requests from a store and shows a form for it, whose
 * outcome goes back under the id of that request.
 */
import { lazy, Suspense, useSyncExternalStore } from 'react';
import {
  cancelRecipeParams,
  getRecipeParamRequests,
  submitRecipeParams,
  subscribeRecipeParamRequests,
} from '../agent/recipeParams.ts';

/**
 * React.lazy needs a default export, so the named one is wrapped. The module loads when the first
 * request is rendered.
 */
const RecipeParameterForm = lazy(async () => {
  const { RecipeParameterForm: form } = await import('./RecipeParameterForm.tsx');
  return { default: form };
});

/** Shows the oldest open question for recipe parameters, over whatever screen is open. */
export function RecipeParameterModalHost() {
  const [request] = useSyncExternalStore(subscribeRecipeParamRequests, getRecipeParamRequests);
  if (!request) return null;
  // The id is also the key: the next request gets a fresh form, without the values typed for the
  // last.
  const { id, parameters, initialValues } = request;
  return (
    <Suspense>
      <RecipeParameterForm
        key={id}
        parameters={parameters}
        initialValues={initialValues}
        onSubmit={(values) => submitRecipeParams(id, values)}
        onClose={() => cancelRecipeParams(id)}
      />
    </Suspense>
  );
}
