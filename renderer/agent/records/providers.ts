/*
 * Describes model providers as the agent reports them: their state and models, the catalogs they
 * are set up from, custom definitions, stored credentials, prices and preferences. Most records
 * are schemas that check incoming data, with types inferred from them; `CustomProviderFields` is a
 * bare interface, so only the compiler checks it. Fields with a default are always filled after
 * parsing, whereas the nullish ones may be null or absent and readers must handle both. Enumerated
 * fields are closed lists, so a name new to the agent has to be added here before its record
 * passes.
 */
import { count, optionalCount, optionalText, textList, textMap, z } from './zod.ts';

/**
 * Turns a missing field into null, so readers have one empty case to test; `optionalText` would
 * let undefined through as well.
 */
const textOrNull = z.string().nullable().default(null);

/**
 * The three flags with defaults may be left out and then count as false; `required` and `secret`
 * must be sent.
 */
const providerConfigKey = z.object({
  name: z.string(),
  required: z.boolean(),
  secret: z.boolean(),
  default: textOrNull,
  oauthFlow: z.boolean().default(false),
  deviceCodeFlow: z.boolean().default(false),
  primary: z.boolean().default(false),
});

const providerModel = z.object({
  id: z.string(),
  name: z.string(),
  family: optionalText,
  contextLimit: optionalCount,
  reasoning: z.boolean().nullish(),
  recommended: z.boolean().default(false),
});
export type ProviderModel = z.infer<typeof providerModel>;

/**
 * `configKeys`, `setupSteps` and `models` have no default: a provider without models must send an
 * empty list, as leaving the field out fails the entry.
 */
export const providerEntry = z.object({
  providerId: z.string(),
  providerName: z.string(),
  description: z.string(),
  defaultModel: z.string(),
  configured: z.boolean(),
  available: z.boolean(),
  providerType: z.string(),
  featured: z.boolean(),
  acp: z.boolean().default(false),
  visibleInSetup: z.boolean(),
  deprecated: z.boolean(),
  replacement: optionalText,
  configKeys: z.array(providerConfigKey),
  setupSteps: textList,
  supportsRefresh: z.boolean(),
  /** The agent is fetching the provider's model list at the moment. */
  refreshing: z.boolean(),
  models: z.array(providerModel),
  lastUpdatedAt: optionalText,
  lastRefreshAttemptAt: optionalText,
  lastRefreshError: optionalText,
  stale: z.boolean(),
});
export type ProviderEntry = z.infer<typeof providerEntry>;

/**
 * The flag is `isConfigured` here but `configured` in `providerEntry`, so the two records cannot
 * stand in for each other.
 */
export const providerStatus = z.object({ providerId: z.string(), isConfigured: z.boolean() });

export const catalogProviderEntry = z.object({
  providerId: z.string(),
  name: z.string(),
  format: z.string(),
  apiUrl: z.string(),
  modelCount: count,
  docUrl: z.string(),
  envVar: z.string(),
});
export type CatalogProviderEntry = z.infer<typeof catalogProviderEntry>;

const setupField = z.object({
  key: z.string(),
  label: z.string(),
  secret: z.boolean(),
  required: z.boolean(),
  placeholder: optionalText,
  defaultValue: optionalText,
});

/**
 * `setupMethod`, `category` and `group` accept the listed names only; another one fails the entry
 * instead of falling back. `fields` and `aliases` may be missing and are then empty.
 */
export const setupCatalogEntry = z.object({
  providerId: z.string(),
  name: z.string(),
  category: z.enum(['agent', 'model']),
  acp: z.boolean().default(false),
  description: z.string(),
  setupMethod: z.enum([
    'none',
    'single_api_key',
    'config_fields',
    'host_with_oauth_fallback',
    'oauth_browser',
    'oauth_device_code',
    'cloud_credentials',
    'local',
    'cli_auth',
  ]),
  nativeConnectQuery: optionalText,
  fields: z.array(setupField).default([]),
  binaryName: optionalText,
  docUrl: optionalText,
  group: z.enum(['default', 'additional']),
  showOnlyWhenInstalled: z.boolean(),
  aliases: textList.default([]),
  supportsInstall: z.boolean(),
  supportsAuth: z.boolean(),
  supportsAuthStatus: z.boolean(),
});

/**
 * All four capability flags must be sent; a missing one is an error and is not read as false.
 */
const templateModel = z.object({
  id: z.string(),
  name: z.string(),
  contextLimit: count,
  capabilities: z.object({
    toolCall: z.boolean(),
    reasoning: z.boolean(),
    attachment: z.boolean(),
    temperature: z.boolean(),
  }),
  deprecated: z.boolean(),
});

export const catalogTemplate = z.object({
  providerId: z.string(),
  name: z.string(),
  format: z.string(),
  apiUrl: z.string(),
  models: z.array(templateModel),
  supportsStreaming: z.boolean(),
  envVar: z.string(),
  docUrl: z.string(),
});

/** What creates or changes a custom provider; a null key keeps the stored one. */
export interface CustomProviderFields {
  engine: string;
  displayName: string;
  apiUrl: string;
  /**
   * The field cannot be left out: a caller that starts from a `CustomProviderRecord` has no key to
   * copy and must pass null or a new one.
   */
  apiKey: string | null;
  models: string[];
  supportsStreaming: boolean | null;
  /**
   * May be left out here, while a parsed `CustomProviderRecord` has at least an empty map.
   */
  headers?: Record<string, string>;
  requiresAuth: boolean;
  catalogProviderId: string | null;
  basePath: string | null;
  /**
   * Null is allowed on the way to the agent, but the record that comes back must hold true or
   * false.
   */
  preservesThinking: boolean | null;
  toolshim: boolean;
}

/** A custom provider as the agent gives it back; the key itself never returns. */
export const customProviderRecord = z.object({
  providerId: z.string(),
  engine: z.string(),
  displayName: z.string(),
  apiUrl: z.string(),
  models: textList.default([]),
  supportsStreaming: z.boolean().nullish(),
  headers: textMap.default({}),
  requiresAuth: z.boolean(),
  catalogProviderId: optionalText,
  basePath: optionalText,
  toolshim: z.boolean(),
  apiKeyEnv: optionalText,
  apiKeySet: z.boolean(),
  preservesThinking: z.boolean(),
});
export type CustomProviderRecord = z.infer<typeof customProviderRecord>;

export const refreshSkip = z.object({
  providerId: z.string(),
  reason: z.enum([
    'unknown_provider',
    'not_configured',
    'does_not_support_refresh',
    'already_refreshing',
  ]),
});

/**
 * `value` and `isSet` are checked independently, so a null value alone does not show that nothing
 * is set.
 */
export const providerConfigField = z.object({
  key: z.string(),
  value: textOrNull,
  isSet: z.boolean(),
  isSecret: z.boolean(),
  required: z.boolean(),
});
export type ProviderConfigField = z.infer<typeof providerConfigField>;

/** A stored credential, without its value. */
export const providerSecretEntry = z.object({
  id: z.string(),
  provider: z.string(),
  providerDisplayName: z.string(),
  name: z.string(),
  storage: z.enum(['secret_store', 'provider_cache']).catch('secret_store'),
  expiresAt: optionalText,
  status: z.enum(['valid', 'expired', 'unknown']),
  configured: z.boolean(),
  hasSecret: z.boolean(),
  canDelete: z.boolean(),
  canConfigure: z.boolean(),
  configureProvider: optionalText,
});
/**
 * `storage` holds one of its two names after parsing, as a missing or unknown one is read as
 * 'secret_store'. `status` has no such fallback, so an unknown status fails the record.
 */
export type ProviderSecretEntry = z.infer<typeof providerSecretEntry>;

/**
 * A price of 0 is valid and differs from a missing one, so test for null or undefined and not for
 * falsiness.
 */
const price = z.number().nullish();

export const canonicalModelInfo = z.object({
  provider: z.string(),
  model: z.string(),
  contextLimit: count,
  maxOutputTokens: optionalCount,
  reasoning: z.boolean(),
  inputTokenCost: price,
  outputTokenCost: price,
  cacheReadTokenCost: price,
  cacheWriteTokenCost: price,
  currency: z.string(),
});
export type CanonicalModelInfo = z.infer<typeof canonicalModelInfo>;

export const defaultModelChoice = z.object({ providerId: optionalText, modelId: optionalText });

const preferenceKey = z.enum([
  'autoCompactThreshold',
  'nimbrelThinkingEffort',
  'voiceAutoSubmitPhrases',
  'voiceDictationProvider',
  'voiceDictationPreferredMic',
]);
export type PreferenceKey = z.infer<typeof preferenceKey>;

/**
 * The value's type is not checked against its key, so the reader must narrow it. A missing value
 * becomes null.
 */
export const preferenceValue = z.object({
  key: preferenceKey,
  value: z.unknown().default(null),
});
export type PreferenceValue = z.infer<typeof preferenceValue>;
