/*
 * Picks the configuration values that can be edited as plain text and gives their keys readable
 * names.
 */
import { configKeyLabels } from '../configKeyLabels.ts';

type Config = Readonly<Record<string, unknown>>;

/**
 * Two providers may share a prefix. The map's key type is `unknown` so that a raw configuration
 * value can be looked up without a check.
 */
const providerKeyPrefixes: ReadonlyMap<unknown, string> = new Map([
  ['openai', 'OPENAI_'],
  ['anthropic', 'ANTHROPIC_'],
  ['google', 'GOOGLE_'],
  ['groq', 'GROQ_'],
  ['databricks', 'DATABRICKS_'],
  ['databricks_v2', 'DATABRICKS_'],
  ['openrouter', 'OPENROUTER_'],
  ['ollama', 'OLLAMA_'],
  ['azure_openai', 'AZURE_'],
  ['gcp_vertex_ai', 'GCP_'],
  ['snowflake', 'SNOWFLAKE_'],
  ['huggingface', 'HF_INFERENCE_'],
  ['github_copilot', 'GITHUB_COPILOT_'],
]);

export function configKeyLabel(key: string): string {
  // Used only for a key without a label of its own: `NIMBREL_MAX_TURNS` becomes "Nimbrel Max
  // Turns".
  const words = key.split('_').map((word) => word.slice(0, 1) + word.slice(1).toLowerCase());
  return configKeyLabels.get(key) ?? words.join(' ');
}

/** Answers nothing for a list or a map. */
function asText(value: unknown): string | undefined {
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (typeof value === 'string') return value;
  // A null becomes an empty text, so the key stays editable.
  return value === null ? '' : undefined;
}

/** The plain values by key, without secrets and without those of providers that are not in use. */
export function editableConfig(config: Config): ReadonlyMap<string, string> {
  const own = providerKeyPrefixes.get(config['NIMBREL_PROVIDER']);
  // Compares prefixes, not ids, so with `databricks_v2` the entry of `databricks` is not foreign.
  // With an unknown provider all prefixes are.
  const foreign = [...providerKeyPrefixes.values()].filter((prefix) => prefix !== own);
  // The pattern matches anywhere in the key and applies to the provider in use as well.
  const isHidden = (key: string) =>
    key === 'extensions' ||
    /_KEY|_TOKEN/.test(key) ||
    foreign.some((prefix) => key.startsWith(prefix));
  return new Map(
    Object.entries(config).flatMap(([key, value]) => {
      const text = asText(value);
      return text === undefined || isHidden(key) ? [] : [[key, text]];
    }),
  );
}
