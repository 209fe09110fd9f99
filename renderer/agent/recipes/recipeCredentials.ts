import { isCredentialName, isSecretField } from '../../../shared/secretPatterns.ts';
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

/** Finds `https://ann:pass@host/mcp?api_key=x`, and `--api-key=x` among words of a command. */
function withoutSecrets(text: string): string {
  return text
    .replaceAll(/(:\/\/)[^/?#\s]*@/g, '$1')
    .replaceAll(/([\w-]+)=([^&#\s]*)/g, (_pair, name: string, value: string) => {
      return `${name}=${String(shownValue(name, value))}`;
    });
}

/** The address or the command of an extension. */
function emptySecrets(value: unknown): unknown {
  if (typeof value === 'string') return withoutSecrets(value);
  if (!Array.isArray(value)) return value;
  return value.map((word: unknown, index) => {
    const before: unknown = value[index - 1];
    const isSecret = typeof before === 'string' && /^--?\w/.test(before) && isSecretField(before);
    return isSecret && !REFERENCE.test(String(word)) ? '' : emptySecrets(word);
  });
}

const VALUE_FIELDS = new Set(['headers', 'envs', 'env']);
const TEXT_FIELDS = new Set(['uri', 'url', 'args']);

function withoutValues(extension: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(extension).map(([field, value]) => {
      if (VALUE_FIELDS.has(field)) return [field, emptyCredentials(value)];
      if (TEXT_FIELDS.has(field)) return [field, emptySecrets(value)];
      const server = field === 'server' && anyMap.safeParse(value).data;
      return [field, server ? withoutValues(server) : value];
    }),
  );
}

/** The recipe for others: of its extensions' credentials only the names stay. */
export function withoutCredentials(recipe: RecipeDraft): RecipeDraft {
  if (!recipe.extensions) return recipe;
  const extensions = recipe.extensions.map((extension): RecipeExtension => ({
    ...extension,
    ...withoutValues(extension),
  }));
  return { ...recipe, extensions };
}
