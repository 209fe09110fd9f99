import { count, optionalCount, optionalText, textList, textMap, z } from './zod.ts';

// Recipes are written and shared by other programs too. Whoever changes one here must not lose what
// only those know, so every record of a recipe keeps the fields that it does not list.

export const recipeParameter = z.looseObject({
  key: z.string(),
  input_type: z.enum(['string', 'number', 'boolean', 'date', 'file', 'select']),
  requirement: z.enum(['required', 'optional', 'user_prompt']),
  description: z.string(),
  default: optionalText,
  options: textList.nullish(),
});
export type RecipeParameter = z.infer<typeof recipeParameter>;

const recipeSettings = z.looseObject({
  nimbrel_provider: optionalText,
  nimbrel_model: optionalText,
  temperature: z.number().nullish(),
  max_turns: optionalCount,
});

const subRecipe = z.looseObject({
  name: z.string(),
  path: z.string(),
  values: textMap.nullish(),
  sequential_when_repeated: z.boolean().default(false),
  description: optionalText,
});
/** Another recipe that the agent may call as a tool while the recipe runs. */
export type SubRecipe = z.infer<typeof subRecipe>;

/** An `ExtensionConfig`, or one of a kind that this version does not know. */
export const recipeExtension = z.looseObject({ type: z.string(), name: z.string().optional() });
export type RecipeExtension = z.infer<typeof recipeExtension>;

const recipeRetry = z.looseObject({
  max_retries: count,
  checks: z.array(z.looseObject({ type: z.literal('shell'), command: z.string() })).default([]),
  on_failure: optionalText,
  timeout_seconds: optionalCount,
  on_failure_timeout_seconds: optionalCount,
});

/** A reusable agent configuration. */
export const recipe = z.looseObject({
  version: z.string().default('1.0.0'),
  title: z.string(),
  description: z.string(),
  instructions: optionalText,
  prompt: optionalText,
  extensions: z.array(recipeExtension).nullish(),
  settings: recipeSettings.nullish(),
  activities: textList.nullish(),
  author: z.looseObject({ contact: optionalText, metadata: optionalText }).nullish(),
  parameters: z.array(recipeParameter).nullish(),
  response: z.looseObject({ json_schema: z.unknown() }).nullish(),
  sub_recipes: z.array(subRecipe).nullish(),
  retry: recipeRetry.nullish(),
});
export type Recipe = z.infer<typeof recipe>;
/** A recipe on its way to the agent, which fills in what is left out. */
export type RecipeDraft = z.input<typeof recipe>;

/** What the file of a sub-recipe says, or why it cannot be read. */
export const subRecipeFile = z.object({
  name: z.string(),
  path: z.string(),
  recipe: recipe.optional(),
  digest: z.string().optional(),
  error: z.string().optional(),
});
export type SubRecipeFile = z.infer<typeof subRecipeFile>;

/** What the user allows a recipe that runs by itself. */
export interface ScheduleConsent {
  extensions: RecipeExtension[];
  /** The digests of the sub-recipes that the user has read, by the path of each. */
  allowedTexts: Record<string, string>;
}

export const savedRecipe = z.object({
  id: z.string(),
  recipe,
  file_path: z.string(),
  last_modified: z.string(),
  schedule_cron: optionalText,
  slash_command: optionalText,
});
export type SavedRecipe = z.infer<typeof savedRecipe>;
