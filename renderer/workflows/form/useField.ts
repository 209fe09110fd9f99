import { useStore } from '../../lib/store.ts';
import type { RecipeForm, RecipeFormValues } from './recipeForm.ts';

/** One value of the form; what shows it is not drawn again for the others. */
export function useField<Field extends keyof RecipeFormValues>(
  form: RecipeForm,
  field: Field,
): RecipeFormValues[Field] {
  return useStore(form.values, (values) => values[field]);
}
