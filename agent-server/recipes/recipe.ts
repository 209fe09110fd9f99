import { resolve } from 'node:path';
import { z } from 'zod';
import { withoutHiddenInText } from '../../shared/hiddenCharacters.ts';
import { fillCommand, PLACEHOLDER } from './fillCommand.ts';

const optionalText = z.string().nullish();
const optionalCount = z.int().min(0).nullish();
const texts = z.array(z.string());
/** A file may hold `default: 5` where a text is meant. */
const plainValue = z.union([
  z.string(),
  z.number().transform(String),
  z.boolean().transform(String),
]);

/** One name may be typed in two forms that look the same. */
const parameterName = z.string().normalize();

const recipeParameter = z.looseObject({
  key: parameterName,
  input_type: z.enum(['string', 'number', 'boolean', 'date', 'file', 'select']),
  requirement: z.enum(['required', 'optional', 'user_prompt']),
  description: z.string(),
  default: plainValue.nullish(),
  options: z.array(plainValue).nullish(),
});
export type RecipeParameter = z.infer<typeof recipeParameter>;

/** An extension in the form that windows use, or of a kind that only another program knows. */
const recipeExtension = z.looseObject({
  type: z.string(),
  name: z.string(),
  available_tools: texts.nullish(),
});

const subRecipe = z.looseObject({
  name: z.string(),
  path: z.string(),
  description: optionalText,
  values: z.record(parameterName, plainValue).nullish(),
  sequential_when_repeated: z.boolean().optional(),
});
export type SubRecipe = z.infer<typeof subRecipe>;

const recipeRetry = z.looseObject({
  max_retries: z.int().min(0),
  checks: z.array(z.looseObject({ type: z.literal('shell'), command: z.string() })).optional(),
  on_failure: optionalText,
  timeout_seconds: optionalCount,
  on_failure_timeout_seconds: optionalCount,
});
export type RecipeRetry = z.infer<typeof recipeRetry>;

/** No looser than the record of windows: one recipe that they refuse would hide all others. */
export const recipeRecord = z.looseObject({
  version: plainValue.optional(),
  title: z.string(),
  description: z.string(),
  instructions: optionalText,
  prompt: optionalText,
  activities: texts.nullish(),
  author: z.looseObject({ contact: optionalText, metadata: optionalText }).nullish(),
  parameters: z.array(recipeParameter).nullish(),
  extensions: z.array(recipeExtension).nullish(),
  settings: z
    .looseObject({
      nimbrel_provider: optionalText,
      nimbrel_model: optionalText,
      temperature: z.number().nullish(),
      max_turns: optionalCount,
    })
    .nullish(),
  response: z.looseObject({ json_schema: z.unknown() }).nullish(),
  sub_recipes: z.array(subRecipe).nullish(),
  retry: recipeRetry.nullish(),
});
/** A task that can be started again and again. */
export type Recipe = z.infer<typeof recipeRecord>;

export function hasHiddenCharacters(recipe: unknown): boolean {
  const text = JSON.stringify(recipe);
  return withoutHiddenInText(text) !== text;
}

/** Hidden characters could carry instructions that nobody sees, or turn others around. */
export function withoutHiddenCharacters(recipe: Recipe): Recipe {
  return recipeRecord.parse(JSON.parse(withoutHiddenInText(JSON.stringify(recipe))));
}

/** The form in which a recipe stands in a link. */
export function encodeRecipe(recipe: unknown): string {
  return Buffer.from(JSON.stringify(recipeRecord.parse(recipe))).toString('base64url');
}

export function decodeRecipe(text: string): Recipe {
  try {
    return recipeRecord.parse(JSON.parse(Buffer.from(text, 'base64').toString()));
  } catch (error) {
    throw new Error('链接里的工作流无法读取，它可能不完整。', { cause: error });
  }
}

export type RecipeValues = Record<string, string>;

/** The value of each parameter: the given one, else its default, else an empty text. */
export function parameterValues(
  parameters: readonly RecipeParameter[],
  given: RecipeValues,
): RecipeValues {
  const values = parameters.map(({ key, requirement, description, default: usual }) => {
    const value = Object.hasOwn(given, key) ? given[key] : undefined;
    if (requirement !== 'optional' && !value?.trim()) {
      throw new Error(`工作流缺少参数：${description || key}`);
    }
    return [key, value ?? usual ?? ''] as const;
  });
  return Object.fromEntries(values);
}

/** The values of a recipe that runs by itself. Fails when somebody would have to give one. */
export function unattendedValues(recipe: Recipe): RecipeValues {
  const parameters = recipe.parameters ?? [];
  const usual = parameters.flatMap(({ key, default: value }) => (value ? [[key, value]] : []));
  const given: RecipeValues = Object.fromEntries(usual);
  const open = parameters.find(({ key, requirement }) => requirement !== 'optional' && !given[key]);
  if (open) {
    const label = open.description || open.key;
    throw new Error(`定时运行时没有人填写“${label}”，请先把这个参数改为可选。`);
  }
  return parameterValues(parameters, given);
}

function fillRetry(retry: RecipeRetry, values: RecipeValues): RecipeRetry {
  const { checks, on_failure: cleanUp } = retry;
  return {
    ...retry,
    ...(checks && {
      checks: checks.map((check) => ({ ...check, command: fillCommand(check.command, values) })),
    }),
    ...(cleanUp && { on_failure: fillCommand(cleanUp, values) }),
  };
}

/** The recipe with its values for `{{ key }}`, and its file's folder for `{{ recipe_dir }}`. */
export function fillRecipe(recipe: Recipe, values: RecipeValues, folder?: string): Recipe {
  const places = folder === undefined ? values : { ...values, recipe_dir: folder };
  const fill = (text: string) =>
    text.replace(PLACEHOLDER, (mark, name: string) => {
      const key = name.trim().normalize();
      return Object.hasOwn(places, key) ? (places[key] ?? mark) : mark;
    });
  const { title, description, instructions, prompt, activities } = recipe;
  const { sub_recipes: parts, retry } = recipe;
  return {
    ...recipe,
    title: fill(title),
    description: fill(description),
    ...(instructions && { instructions: fill(instructions) }),
    ...(prompt && { prompt: fill(prompt) }),
    ...(activities && { activities: activities.map(fill) }),
    ...(parts && {
      sub_recipes: parts.map((part) => {
        const path = fill(part.path);
        return { ...part, path: folder === undefined ? path : resolve(folder, path) };
      }),
    }),
    ...(retry && { retry: fillRetry(retry, places) }),
  };
}

/** What a recipe begins with when nobody types. */
export function promptOf({ prompt }: Recipe): string {
  return prompt?.trim() || '请开始。';
}
