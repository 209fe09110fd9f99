/*
 * Connects the queue of parameter requests to the form. The host passes down one request, and its
 * id goes back with the answer, so that submitting or cancelling settles that very request.
 */
import {
  cancelRecipeParams,
  getRecipeParamRequests,
  submitRecipeParams,
  subscribeRecipeParamRequests,
} from '../../agent/recipes/recipeParams.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { FirstRequestHost } from '../../shell/dialogs/FirstRequestHost.tsx';

const requests = { get: getRecipeParamRequests, subscribe: subscribeRecipeParamRequests };

/**
 * The import sits inside a function, so loading this module does not load the form with it.
 */
const RecipeParameterForm = atFirstUse(
  async () => (await import('./RecipeParameterForm.tsx')).RecipeParameterForm,
);

/** Shows the oldest open question for recipe parameters, over whatever screen is open. */
export function RecipeParameterModalHost() {
  return (
    <FirstRequestHost requests={requests}>
      {({ id, parameters, initialValues }) => (
        <RecipeParameterForm
          parameters={parameters}
          initialValues={initialValues}
          onSubmit={(values) => submitRecipeParams(id, values)}
          onClose={() => cancelRecipeParams(id)}
        />
      )}
    </FirstRequestHost>
  );
}
