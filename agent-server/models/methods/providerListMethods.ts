/*
 * Answers questions about providers and their models: the full list, configuration status, model
 * ids, facts about a single model, and the start of a refresh. Apart from starting refreshes it
 * only reads. `readEntry` builds one row of the list, and `reasonToSkip` decides whether a refresh
 * may start. The client learns how a refresh went by asking for the list again, since the refresh
 * is not awaited.
 */
import { z } from 'zod';
import type { JsonObject, MethodTable } from '../../contracts.ts';
import type { Providers } from '../directory.ts';
import { canRefresh, isStale } from '../inventory.ts';
import { findPrice } from '../prices.ts';
import { isCloud, isRemote, type Provider } from '../providers.ts';

/** Models that can think before they answer; a gateway writes their maker in front. */
const reasons =
  /(?:^|\/)(?:o\d|gpt-[5-9]|gpt-oss|claude-(?:opus|sonnet|haiku)-[4-9]|qwen3|deepseek-r\d|magistral)/i;

/** Without an id all providers are meant. */
const many = z.object({ providerIds: z.array(z.string()).default([]) });

const modelName = z.object({ provider: z.string(), model: z.string() });

export function providerListMethods(providers: Providers): MethodTable {
  const { settings, inventories } = providers;

  // Ids that are not known are left out without an error, and the order is that of
  // `settings.list()`, not of the request.
  async function namedProviders(params: JsonObject): Promise<Provider[]> {
    const { providerIds } = many.parse(params);
    const known = await settings.list();
    return known.filter(({ id }) => providerIds.length === 0 || providerIds.includes(id));
  }

  return {
    async 'providers/list'(params) {
      const named = await namedProviders(params);
      // Rows are read in parallel and keep their order; one failing row fails the request.
      return {
        entries: await Promise.all(named.map((provider) => readEntry(provider, providers))),
      };
    },
    async 'providers/config/status'(params) {
      const named = await namedProviders(params);
      return {
        statuses: named.map(({ id, configured }) => ({ providerId: id, isConfigured: configured })),
      };
    },
    async 'providers/supported-models/list'(params) {
      const { providerId } = z.object({ providerId: z.string() }).parse(params);
      const provider = await settings.get(providerId);
      const models = await providers.listModels(provider);
      return { providerId, models: models.map(({ id }) => id) };
    },
    async 'providers/inventory/refresh'(params) {
      const { providerIds } = many.parse(params);
      const known = await settings.list();
      // The requested ids are used directly, not through `namedProviders`, so that an unknown one
      // ends up in `skipped` with its reason.
      const wanted = providerIds.length > 0 ? providerIds : known.map(({ id }) => id);
      const refreshed: string[] = [];
      const skipped: { providerId: string; reason: string }[] = [];
      for (const providerId of wanted) {
        const provider = known.find(({ id }) => id === providerId);
        const reason = reasonToSkip(provider, providers);
        if (reason) skipped.push({ providerId, reason });
        // The test for a missing provider only narrows the type; `reason` is already set in that
        // case.
        if (reason || !provider) continue;
        // Recorded when the refresh is started, so it says nothing about its success.
        refreshed.push(providerId);
        // A list that cannot be stored stays as it was.
        void inventories.refresh(provider).catch(() => undefined);
      }
      return { refreshed, skipped };
    },
    async 'providers/canonical-model-info'(params) {
      const { provider, model } = modelName.parse(params);
      // Without its key a provider tells nothing about its models.
      const chosen = await providers.choose(provider, model).catch(() => undefined);
      // Any failure of `choose` leads here, and the caller gets null instead of an error.
      if (!chosen) return { modelInfo: null };
      const { contextLimit } = chosen;
      const facts = { contextLimit, reasoning: reasons.test(model), currency: '$' };
      // The price comes last in the spread, so a currency of its own would replace the "$".
      return { modelInfo: { provider, model, ...facts, ...findPrice(provider, model) } };
    },
  };
}

/**
 * Joins the provider's settings, its inventory and its models into one row. The first listed model
 * is shown as the default, or an empty string if there is none.
 */
async function readEntry(provider: Provider, providers: Providers): Promise<JsonObject> {
  // Asked first: a refresh that ends during the reading must not pass the old list for the new.
  const refreshing = providers.inventories.isRefreshing(provider);
  const inventory = await providers.inventories.read(provider);
  const models = await providers.listModels(provider);
  const supportsRefresh = canRefresh(provider);
  // Each setting is spread after `default: null`, so its own default wins. `stale` can be true
  // only for a configured provider that supports refreshing; for others there is nothing the
  // client could refresh.
  return {
    providerId: provider.id,
    providerName: provider.name,
    description: provider.description,
    defaultModel: models[0]?.id ?? '',
    configured: provider.configured,
    available: true,
    providerType: provider.custom ? 'Custom' : 'Builtin',
    featured: !provider.custom,
    acp: false,
    visibleInSetup: isRemote(provider),
    deprecated: false,
    configKeys: provider.settings.map((setting) => ({ default: null, ...setting })),
    setupSteps: [],
    supportsRefresh,
    refreshing,
    models: models.map((model) => ({
      ...model,
      // The cloud keeps an effort of its own for each of its models.
      reasoning: !isCloud(provider) && reasons.test(model.id),
    })),
    lastUpdatedAt: inventory.updatedAt ?? null,
    lastRefreshAttemptAt: inventory.attemptedAt ?? null,
    lastRefreshError: inventory.error ?? null,
    stale: supportsRefresh && provider.configured && isStale(inventory),
  };
}

/**
 * Tests run from the most basic to the most passing obstacle: a provider that is unconfigured and
 * cannot refresh reports `does_not_support_refresh`. Undefined means that nothing stands in the
 * way.
 */
function reasonToSkip(provider: Provider | undefined, { inventories }: Providers) {
  if (!provider) return 'unknown_provider';
  if (!canRefresh(provider)) return 'does_not_support_refresh';
  if (!provider.configured) return 'not_configured';
  return inventories.isRefreshing(provider) ? 'already_refreshing' : undefined;
}
