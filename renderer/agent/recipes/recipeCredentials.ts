import { isCredentialName } from '../../../shared/secretPatterns.ts';
import type { RecipeDraft, RecipeExtension } from '../records/recipes.ts';
import { anyMap, z } from '../records/zod.ts';

/** `${NAME}` stands for a secret that the agent of each reader fills in, so it may stay. */
const REFERENCE = /^(?:(?:bearer|basic|token) )?\$\{\w+\}$/i;

const nameAndValue = z.looseObject({ name: z.string(), value: z.string() });

const shownValue = (name: string, value: unknown) =>
  isCredentialName(name) && !REFERENCE.test(String(value)) ? '' : value;

/** Headers or variables: a map of values, or a list of names with their values. */
function emptyCredentials(values: unknown): unknown {
  if (Array.isArray(values)) {
    return values.map((entry: unknown) => {
      const pair = nameAndValue.safeParse(entry).data;
      return pair ? { ...pair, value: shownValue(pair.name, pair.value) } : entry;
    });
  }
  const map = anyMap.safeParse(values).data;
  if (!map) return values;
  return Object.fromEntries(
    Object.entries(map).map(([name, value]) => [name, shownValue(name, value)]),
  );
}

const VALUE_FIELDS = new Set(['headers', 'envs', 'env']);

function withoutValues(extension: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(extension).map(([field, value]) => {
      if (VALUE_FIELDS.has(field)) return [field, emptyCredentials(value)];
      const server = field === 'server' && anyMap.safeParse(value).data;
      return [field, server ? withoutValues(server) : value];
    }),
  );
}

/** The recipe for others: its extensions keep the names of their headers and variables. */
export function withoutCredentials(recipe: RecipeDraft): RecipeDraft {
  if (!recipe.extensions) return recipe;
  const extensions = recipe.extensions.map((extension): RecipeExtension => ({
    ...extension,
    ...withoutValues(extension),
  }));
  return { ...recipe, extensions };
}
