import { lazy, Suspense } from 'react';
import {
  cancelRecipeParams,
  getRecipeParamRequests,
  submitRecipeParams,
  subscribeRecipeParamRequests,
} from '../../agent/recipes/recipeParams.ts';
import { FirstRequestHost } from '../../shell/dialogs/FirstRequestHost.tsx';

const requests = { get: getRecipeParamRequests, subscribe: subscribeRecipeParamRequests };

const RecipeParameterForm = lazy(async () => {
  const { RecipeParameterForm: form } = await import('./RecipeParameterForm.tsx');
  return { default: form };
});

/** Shows the oldest open question for recipe parameters, over whatever screen is open. */
export function RecipeParameterModalHost() {
  return (
    <FirstRequestHost requests={requests}>
      {({ id, parameters, initialValues }) => (
        <Suspense>
          <RecipeParameterForm
            parameters={parameters}
            initialValues={initialValues}
            onSubmit={(values) => submitRecipeParams(id, values)}
            onClose={() => cancelRecipeParams(id)}
          />
        </Suspense>
      )}
    </FirstRequestHost>
  );
}
