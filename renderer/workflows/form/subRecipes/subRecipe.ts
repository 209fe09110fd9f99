/*
 * Defines the fields that describe how a subrecipe is called, and turns them, with a name and a
 * path, into a recipe entry.
 */
import type { SubRecipe } from '../../../agent/records/recipes.ts';

export interface SubRecipeCall {
  readonly description: string;
  readonly isSequential: boolean;
  readonly values: Readonly<Record<string, string>>;
}

/** The entry in the recipe. What is empty is not set. */
export function createSubRecipe({
  name,
  path,
  description,
  isSequential,
  values,
}: SubRecipeCall & { readonly name: string; readonly path: string }): SubRecipe {
  // Blank descriptions become undefined; values are copied, so the entry does not share the form's
  // record.
  return {
    name: name.trim(),
    path: path.trim(),
    description: description.trim() || undefined,
    sequential_when_repeated: isSequential,
    values: Object.keys(values).length > 0 ? { ...values } : undefined,
  };
}
