import { extensionConfig } from './extensions.ts';
import { count, optionalCount, optionalText, textList, textMap, z } from './zod.ts';

export const recipeParameter = z.object({
  key: z.string(),
  input_type: z.enum(['string', 'number', 'boolean', 'date', 'file', 'select']),
  requirement: z.enum(['required', 'optional', 'user_prompt']),
  description: z.string(),
  default: optionalText,
  options: textList.nullish(),
});
export type RecipeParameter = z.infer<typeof recipeParameter>;

const recipeSettings = z.object({
  nimbrel_provider: optionalText,
  nimbrel_model: optionalText,
  temperature: z.number().nullish(),
  max_turns: optionalCount,
});

const subRecipe = z.object({
  name: z.string(),
  path: z.string(),
  values: textMap.nullish(),
  sequential_when_repeated: z.boolean().default(false),
  description: optionalText,
});

const recipeRetry = z.object({
  max_retries: count,
  checks: z.array(z.object({ type: z.literal('shell'), command: z.string() })).default([]),
  on_failure: optionalText,
  timeout_seconds: optionalCount,
  on_failure_timeout_seconds: optionalCount,
});

/** A reusable agent configuration. */
export const recipe = z.object({
  version: z.string().default('1.0.0'),
  title: z.string(),
  description: z.string(),
  instructions: optionalText,
  prompt: optionalText,
  extensions: z.array(extensionConfig).nullish(),
  settings: recipeSettings.nullish(),
  activities: textList.nullish(),
  author: z.object({ contact: optionalText, metadata: optionalText }).nullish(),
  parameters: z.array(recipeParameter).nullish(),
  response: z.object({ json_schema: z.unknown() }).nullish(),
  sub_recipes: z.array(subRecipe).nullish(),
  retry: recipeRetry.nullish(),
});
export type Recipe = z.infer<typeof recipe>;
/** A recipe as a screen writes it; the agent gives it a version. */
export type RecipeDraft = Omit<Recipe, 'version'> & { version?: string };

/** An entry of the recipe library. */
export const savedRecipe = z.object({
  id: z.string(),
  recipe,
  file_path: z.string(),
  last_modified: z.string(),
  schedule_cron: optionalText,
  slash_command: optionalText,
});
export type SavedRecipe = z.infer<typeof savedRecipe>;
