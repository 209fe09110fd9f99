/*
 * Builds a table of handlers, keyed by method name, through which a client lists model services,
 * edits custom ones, saves and removes their keys, refreshes model lists and chooses the default
 * model. The handlers keep no state of their own: they share the `settings`, `inventories` and
 * `config` of one `Providers` object. Params are parsed with zod before use, and form input is
 * checked before it is stored. Handlers that change a service look it up again afterwards to
 * report its status. Stored secrets go out only as a mask or as the name they are kept under.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { SECRET_MASK } from '../config/records.ts';
import { messageOf, type JsonObject, type MethodTable } from '../contracts.ts';
import { withoutHiddenInText } from '../../shared/hiddenCharacters.ts';
import type { CustomProvider } from './customProviders.ts';
import { DEMO_MODEL, type ModelChoice, type Providers } from './directory.ts';
import { fetchModels, type Inventory, isStale, type ListedModel } from './inventory.ts';
import {
  forgetTokenEnd,
  HUB_PROVIDER,
  HUB_TOKEN,
  hubToken,
  signInToHub,
  signOutOfHub,
} from './local/hubSignIn.ts';
import { findPrice } from './prices.ts';
import { customKeyName, isCloud, isRemote, type Provider } from './providers.ts';

/** How long saving a provider waits for its models, so that the next screen can show them. */
const FIRST_MODELS_MS = 5_000;

/** Models that can think before they answer; a gateway writes their maker in front. */
const reasons =
  /(?:^|\/)(?:o\d|gpt-[5-9]|gpt-oss|claude-(?:opus|sonnet|haiku)-[4-9]|qwen3|deepseek-r\d|magistral)/i;

/**
 * Id of the hub's row in the secrets list. It lacks the `secret_store:` prefix of `secretId`, so
 * `providers/secrets/delete` can tell a sign-out from the removal of a stored key.
 */
const HUB_ACCESS = 'provider_cache:huggingface';

const one = z.object({ providerId: z.string() });
/**
 * A missing list becomes `[]`, which the handlers below take to mean every known provider.
 */
const many = z.object({ providerIds: z.array(z.string()).default([]) });

/** What is copied from a web page often brings a character that nobody sees. */
const typed = z.string().transform((text) => withoutHiddenInText(text).trim());

/** A request's header carries neither Chinese nor line breaks. */
const unsendable = /[^\x20-\x7E\xA1-\xFF]/;
/**
 * Throws before the text can reach the store. Full-width "１" (U+FF11) is refused, while "é"
 * (U+00E9) passes; so does an empty string, which lets callers pass `''` for a key that was not
 * given.
 */
const checkHeader = (name: string, text: string): void => {
  if (unsendable.test(text)) {
    throw new Error(`${name} 含有不能发送的字符，例如中文或全角符号，请重新复制或输入。`);
  }
};

/**
 * `nullish` fields accept null as well as absence, and `toFile` evens the two out. The display
 * name is cleaned and trimmed before its length is checked, so a name of spaces alone is refused.
 */
const customFields = z.object({
  engine: z.string(),
  displayName: typed.pipe(z.string().min(1)),
  apiUrl: typed,
  apiKey: typed.nullish(),
  models: z.array(typed).default([]),
  supportsStreaming: z.boolean().nullish(),
  headers: z.record(typed, typed).default({}),
  requiresAuth: z.boolean(),
  catalogProviderId: z.string().nullish(),
  basePath: typed.nullish(),
  preservesThinking: z.boolean().nullish(),
  toolshim: z.boolean(),
});

export function providerMethods(providers: Providers): MethodTable {
  const { settings, inventories, config } = providers;

  // For handlers that cannot go on without a provider: an unknown id ends the request with an
  // error, so they need no check for undefined.
  async function find(id: string): Promise<Provider> {
    const provider = await settings.find(id);
    if (!provider) throw new Error(`没有模型服务“${id}”。`);
    return provider;
  }

  /** All of them when none is named. */
  async function namedProviders(params: JsonObject): Promise<Provider[]> {
    const { providerIds } = many.parse(params);
    // Unknown ids drop out silently, and the result keeps the order of `settings.list()`. With a,
    // b and c known, asking for c, a and x gives a, c.
    const known = await settings.list();
    return known.filter(({ id }) => providerIds.length === 0 || providerIds.includes(id));
  }

  // Reads the settings anew, so it must be called after a write to report its effect. A provider
  // that is gone counts as not configured instead of raising an error.
  async function status(id: string) {
    return { providerId: id, isConfigured: (await settings.find(id))?.configured ?? false };
  }

  async function entry(provider: Provider): Promise<JsonObject> {
    // Asked first: a refresh that ends during the reading must not pass the old list for the new.
    const refreshing = inventories.isRefreshing(provider);
    const inventory = await inventories.read(provider);
    // The inventory just read is passed on, so the models and the timestamps of one entry come
    // from the same reading.
    const listed = await modelsOf(provider, inventory);
    const supportsRefresh = canRefresh(provider);
    return {
      providerId: provider.id,
      providerName: provider.name,
      description: provider.description,
      defaultModel: await providers.firstModel(provider),
      configured: provider.configured,
      available: true,
      providerType: provider.custom ? 'Custom' : 'Builtin',
      featured: !provider.custom,
      acp: false,
      visibleInSetup: isRemote(provider),
      deprecated: false,
      configKeys: provider.settings.map(({ name, required, secret, primary, ...setting }) => ({
        name,
        required,
        secret,
        primary,
        default: setting.default ?? null,
      })),
      setupSteps: [],
      supportsRefresh,
      refreshing,
      models: listed.map((model) => ({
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

  // What the program runs itself comes first, then the fetched inventory for built-in services,
  // then the names the user typed for custom ones. An empty list from `ownModels` still counts as
  // an answer, so a local provider with nothing ready shows no models and does not fall back to
  // the inventory.
  async function modelsOf(provider: Provider, inventory: Inventory): Promise<ListedModel[]> {
    const own = await ownModels(provider);
    if (own) return own;
    if (!provider.custom) return inventory.models;
    return provider.models.map(({ name, context_limit: contextLimit }) => ({
      id: name,
      name,
      contextLimit,
    }));
  }

  /** The models of those that this program runs itself. */
  async function ownModels(provider: Provider): Promise<ListedModel[] | undefined> {
    if (provider.kind === 'demo') return [{ id: DEMO_MODEL, name: provider.name }];
    // Undefined, unlike an empty list, tells `modelsOf` to look elsewhere.
    if (provider.kind !== 'local') return undefined;
    return (await providers.local.ready()).map((id) => ({ id, name: id }));
  }

  /** Secrets of providers in the secret store, with the provider each belongs to. */
  async function storedKeys(): Promise<{ name: string; provider: Provider }[]> {
    // Only names that are both declared secret by a provider and present in the store are kept.
    // The hub's token is left out because `hubAccess` lists it under an id of its own.
    const stored = await config.storedSecrets();
    return (await settings.list()).flatMap((provider) =>
      provider.settings
        .filter(({ name, secret }) => secret && name !== HUB_TOKEN && stored.includes(name))
        .map(({ name }) => ({ name, provider })),
    );
  }

  /** The access to the model hub: for its files and its answers. */
  async function hubAccess() {
    // Gives zero or one row, so the caller can spread the result into its list. The token may come
    // from outside the store, hence the separate test for `canDelete`.
    if (!(await hubToken(config))) return [];
    return [
      {
        id: HUB_ACCESS,
        provider: HUB_PROVIDER,
        providerDisplayName: 'Hugging Face',
        name: HUB_TOKEN,
        storage: 'provider_cache',
        status: 'unknown',
        configured: true,
        hasSecret: true,
        // One of the environment is not ours.
        canDelete: (await config.storedSecrets()).includes(HUB_TOKEN),
        canConfigure: false,
      },
    ];
  }

  /** Without a choice the window takes the one it was given, or asks its user to set one up. */
  async function defaults() {
    return answerChoice(await providers.chosenDefault());
  }

  // With sign-in and a key, the key is stored. With sign-in but no key (absent, null or blank),
  // the stored one stays, so an edit need not send it again. Without sign-in, a stored key is
  // removed.
  async function saveKey(id: string, fields: z.infer<typeof customFields>): Promise<void> {
    const name = customKeyName(id);
    const { apiKey } = fields;
    if (fields.requiresAuth && apiKey) await config.changeSecrets({ [name]: apiKey });
    if (!fields.requiresAuth && (await config.storedSecrets()).includes(name)) {
      await config.changeSecrets({ [name]: undefined });
    }
  }

  return {
    async 'providers/list'(params) {
      // The entries are read side by side but keep their order. If one of them fails, the whole
      // request fails.
      return { entries: await Promise.all((await namedProviders(params)).map(entry)) };
    },
    async 'providers/supported-models/list'(params) {
      // An id that is not known is an error here, whereas the handlers built on `namedProviders`
      // just leave it out.
      const provider = await find(one.parse(params).providerId);
      const models = await modelsOf(provider, await inventories.read(provider));
      return { providerId: provider.id, models: models.map(({ id }) => id) };
    },
    async 'providers/config/status'(params) {
      const named = await namedProviders(params);
      return {
        statuses: named.map(({ id, configured }) => ({ providerId: id, isConfigured: configured })),
      };
    },
    async 'providers/custom/create'(params) {
      const fields = customFields.parse(params);
      // `toFile` checks the input before anything is written. The provider has to be created
      // before its key is saved, because the key's name is derived from the new id.
      const providerId = await settings.custom.create(toFile(fields));
      try {
        await saveKey(providerId, fields);
      } catch (error) {
        // The next try must not leave a second provider beside this one.
        await settings.custom.remove(providerId);
        // Passed on after the clean-up, so the caller learns why the key could not be saved.
        throw error;
      }
      return { providerId, status: await status(providerId) };
    },
    async 'providers/custom/read'(params) {
      const { id, custom, configured } = await find(one.parse(params).providerId);
      if (!custom) throw new Error(`${id} 不是自定义模型服务。`);
      // A service without sign-in has no key to report, so this stays false for it even when
      // `configured` is true.
      const keySet = custom.requires_auth && configured;
      const provider = toRecord(custom, keySet);
      return { provider, editable: true, status: { providerId: id, isConfigured: configured } };
    },
    async 'providers/custom/update'(params) {
      // The same params are parsed twice; each schema picks out its own keys and ignores the rest.
      const { providerId } = one.parse(params);
      const fields = customFields.parse(params);
      const updated = await settings.custom.update(providerId, toFile(fields));
      // Stops before `saveKey`, so no key is stored under the name of a provider that does not
      // exist.
      if (!updated) throw new Error(`没有模型服务“${providerId}”。`);
      await saveKey(providerId, fields);
      return { providerId, status: await status(providerId) };
    },
    async 'providers/custom/delete'(params) {
      const { id, custom } = await find(one.parse(params).providerId);
      if (!custom) throw new Error(`${id} 不是自定义模型服务。`);
      // The key goes first. If this fails, the provider is still there and the deletion can be
      // repeated; the other way round, a key could stay behind that `storedKeys` no longer finds,
      // as it looks only at the settings of known providers.
      await config.changeSecrets({ [customKeyName(id)]: undefined });
      await settings.custom.remove(id);
      return { providerId: id };
    },
    async 'providers/inventory/refresh'(params) {
      const { providerIds } = many.parse(params);
      const known = await settings.list();
      // Takes the ids as they were sent, not through `namedProviders`, so that an unknown one is
      // reported under `skipped` instead of vanishing.
      const wanted = providerIds.length > 0 ? providerIds : known.map(({ id }) => id);
      const refreshed: string[] = [];
      const skipped: { providerId: string; reason: string }[] = [];
      for (const providerId of wanted) {
        const provider = known.find(({ id }) => id === providerId);
        const reason = reasonToSkip(provider, providers);
        if (reason) skipped.push({ providerId, reason });
        // A missing provider already has a reason; the second test is there for the type checker,
        // which cannot infer that.
        if (reason || !provider) continue;
        // Means started, not finished: the refresh below is not awaited. Progress shows later in
        // the `refreshing` field of `providers/list`.
        refreshed.push(providerId);
        // A list that cannot be stored stays as it was.
        void inventories.refresh(provider).catch(() => undefined);
      }
      return { refreshed, skipped };
    },
    async 'providers/readiness/check'(params) {
      // Looked up outside the `try`, so an unknown id fails the request, while a failed model
      // fetch is an ordinary answer with `ready: false`.
      const provider = await find(one.parse(params).providerId);
      try {
        // Fetching the model list serves as the test of address and key. Providers that are not
        // remote count as ready without any call.
        if (isRemote(provider)) await fetchModels(await settings.withSecrets(provider));
        return { providerId: provider.id, ready: true };
      } catch (error) {
        return { providerId: provider.id, ready: false, error: messageOf(error) };
      }
    },
    async 'providers/config/read'(params) {
      const provider = await find(one.parse(params).providerId);
      const fields = provider.settings.map(({ name, secret, required }) => {
        // A stored secret is replaced by the mask even if a plain value exists too. A setting
        // found in neither place comes out as `value: null, isSet: false`.
        const value = provider.storedSecrets.includes(name) ? SECRET_MASK : provider.values[name];
        const isSet = value !== undefined;
        return { key: name, value: value ?? null, isSet, isSecret: secret, required };
      });
      return { fields };
    },
    async 'providers/config/save'(params) {
      const fields = z.array(z.object({ key: z.string(), value: typed }));
      // Blank fields, including those blank after trimming, are dropped here. Otherwise their
      // empty string would override the default that `missingDefaults` supplies below.
      const given = fields.parse(params['fields']).filter(({ value }) => value !== '');
      const before = await find(one.parse(params).providerId);
      // Returning `[]` from `flatMap` adds nothing, so the set holds just the names of secret
      // settings.
      const secrets = new Set(before.settings.flatMap(({ name, secret }) => (secret ? name : [])));
      // All secrets are checked before the save, so one bad key leaves nothing half stored.
      for (const { key, value } of given) if (secrets.has(key)) checkHeader('API 密钥', value);
      const values = given.map(({ key, value }) => [key, value]);
      // Defaults are spread first so that a typed value wins: default "a" with "b" given saves
      // "b".
      await settings.save(before, { ...missingDefaults(before), ...Object.fromEntries(values) });
      if (given.some(({ key }) => key === HUB_TOKEN)) await forgetTokenEnd(config);
      // Read again, because `before` still tells whether the provider was configured ahead of this
      // save.
      const provider = await find(before.id);
      if (canRefresh(provider) && provider.configured) {
        // Answers at whichever comes first. A refresh that takes longer than the limit is not
        // cancelled; it goes on after the response has been sent.
        await Promise.race([inventories.refresh(provider), sleep(FIRST_MODELS_MS)]);
      }
      return { status: await status(provider.id) };
    },
    async 'providers/config/delete'(params) {
      const provider = await find(one.parse(params).providerId);
      // Undefined stands for removal, so each setting the provider declares is cleared in a single
      // save. The provider itself stays in the list.
      const names = provider.settings.map(({ name }) => [name, undefined]);
      await settings.save(provider, Object.fromEntries(names));
      if (provider.id === HUB_PROVIDER) await forgetTokenEnd(config);
      return { status: await status(provider.id) };
    },
    async 'providers/config/authenticate'(params) {
      const { providerId } = one.parse(params);
      if (providerId === HUB_PROVIDER) {
        // The answer waits until the sign-in has ended; if it rejects, the error goes to the
        // caller and no status is sent.
        await signInToHub(config);
        return { status: { providerId, isConfigured: true } };
      }
      throw new Error('这个服务商不支持在浏览器中登录，请到 设置 → 模型 填写它的 API 密钥。');
    },
    async 'providers/secrets/list'() {
      const secrets = (await storedKeys()).map(({ name, provider }) => ({
        id: secretId(name),
        provider: provider.id,
        providerDisplayName: provider.name,
        name,
        storage: 'secret_store',
        status: 'unknown',
        configured: provider.configured,
        hasSecret: true,
        canDelete: true,
        canConfigure: false,
      }));
      // The hub's row is added here because `storedKeys` leaves its token out.
      return { secrets: [...secrets, ...(await hubAccess())] };
    },
    async 'providers/secrets/delete'(params) {
      const { id } = z.object({ id: z.string() }).parse(params);
      // Has to be tested before the lookup below, which would not find the hub's access.
      if (id === HUB_ACCESS) {
        await signOutOfHub(config);
        return {};
      }
      // The id is matched against the listed keys and not cut apart, so a name in the store that
      // belongs to no provider setting cannot be removed this way.
      const key = (await storedKeys()).find(({ name }) => secretId(name) === id);
      if (!key) throw new Error('没有找到这个凭据。');
      await config.changeSecrets({ [key.name]: undefined });
      return {};
    },
    async 'providers/canonical-model-info'(params) {
      const { provider, model } = z
        .object({ provider: z.string(), model: z.string() })
        .parse(params);
      // Without its key a provider tells nothing about its models.
      const chosen = await providers.choose(provider, model).catch(() => undefined);
      // Any failure of `choose` ends here, so the caller gets null and no error.
      if (!chosen) return { modelInfo: null };
      const { contextLimit } = chosen;
      // Spread last into the answer, so a currency that comes with the price would replace the
      // "$".
      const price = findPrice(provider, model);
      return {
        modelInfo: {
          provider,
          model,
          contextLimit,
          reasoning: reasons.test(model),
          currency: '$',
          ...price,
        },
      };
    },
    'defaults/read': defaults,
    async 'defaults/save'(params) {
      const choice = z.object({ providerId: z.string(), modelId: z.string().nullish() });
      const { providerId, modelId } = choice.parse(params);
      // Called only for its error: an unknown provider must not become the default.
      await find(providerId);
      // Null and an empty string both become undefined, which leaves the provider chosen without a
      // model.
      const model = modelId || undefined;
      // Both values change in one call, so a new provider is not paired with the model chosen for
      // the previous one.
      await config.change({ NIMBREL_PROVIDER: providerId, NIMBREL_MODEL: model });
      return defaults();
    },
    async 'defaults/clear'() {
      await config.change({ NIMBREL_PROVIDER: undefined, NIMBREL_MODEL: undefined });
      return defaults();
    },
  };
}

/**
 * Uses `||` so that an empty string, too, is answered as null.
 */
function answerChoice(choice?: ModelChoice) {
  return { providerId: choice?.provider || null, modelId: choice?.model || null };
}

/** Custom providers show the models their users have named. */
function canRefresh(provider: Provider): boolean {
  return isRemote(provider) && !provider.custom;
}

/**
 * The order matters: the later tests need a provider, and one that cannot refresh says so even if
 * it is also not configured. Undefined means that the refresh may start.
 */
function reasonToSkip(provider: Provider | undefined, { inventories }: Providers) {
  if (!provider) return 'unknown_provider';
  if (!canRefresh(provider)) return 'does_not_support_refresh';
  if (!provider.configured) return 'not_configured';
  return inventories.isRefreshing(provider) ? 'already_refreshing' : undefined;
}

/** Saving without a value says that the usual one will do. */
function missingDefaults(provider: Provider): Record<string, string | undefined> {
  const missing = provider.settings.filter(
    ({ name, required }) => required && !provider.values[name],
  );
  // A required setting that has no default is left out, so it stays missing instead of being saved
  // as undefined.
  return Object.fromEntries(
    missing.flatMap(({ name, ...setting }) => (setting.default ? [[name, setting.default]] : [])),
  );
}

/**
 * Used both to write the ids of the secrets list and to match them on deletion, so the two cannot
 * drift apart.
 */
function secretId(name: string): string {
  return `secret_store:${name}`;
}

/**
 * Checks the form and turns it into the stored shape. It writes nothing and throws at the first
 * bad field, so callers run it before they touch the settings.
 */
function toFile(fields: z.infer<typeof customFields>): Omit<CustomProvider, 'name'> {
  // `canParse` keeps `new URL` from throwing its own error. "example.com/v1" does not parse at
  // all; "localhost:8080" does, but with the protocol "localhost:", so the next test refuses it.
  const address = URL.canParse(fields.apiUrl) ? new URL(fields.apiUrl) : undefined;
  if (!address || !/^https?:$/.test(address.protocol)) {
    throw new Error('API 地址无效，它应以 http:// 或 https:// 开头。');
  }
  // The address is shown and stored in the clear.
  if (address.username || address.password) throw new Error('API 地址不能包含用户名或密码。');
  // The key is not part of the result. It is checked here so that a bad one stops the request
  // before a provider is created or updated.
  checkHeader('API 密钥', fields.apiKey ?? '');
  for (const [name, value] of Object.entries(fields.headers)) {
    // Only characters allowed in a header name pass. "X-Team" is fine, "X Team" is not, and
    // neither is an empty name.
    if (!/^[!#$%&'*+.^_`|~\w-]+$/.test(name)) throw new Error(`“${name}”不能作为请求头的名称。`);
    checkHeader(`请求头 ${name} 的值`, value);
  }
  // Drops blanks and repeats but keeps the order: "a", "", "a", "b" becomes a, b.
  const names = new Set(fields.models.filter(Boolean));
  // Null turns into undefined for the optional fields. `||` also drops an empty base path, while
  // `??` keeps a `false` that the user chose.
  return {
    display_name: fields.displayName,
    engine: engineOf(fields.engine),
    base_url: fields.apiUrl,
    base_path: fields.basePath || undefined,
    models: [...names].map((name) => ({ name })),
    headers: fields.headers,
    requires_auth: fields.requiresAuth,
    supports_streaming: fields.supportsStreaming ?? undefined,
    preserves_thinking: fields.preservesThinking ?? undefined,
    toolshim: fields.toolshim,
    catalog_provider_id: fields.catalogProviderId ?? undefined,
  };
}

/** The form and the files write the same engines differently. */
function engineOf(name: string): CustomProvider['engine'] {
  // " Anthropic_Compatible " becomes "anthropic". Lowercasing must come before the suffix is cut,
  // as the pattern is lowercase. Any name not recognised counts as "openai".
  const engine = name
    .trim()
    .toLowerCase()
    .replace(/_compatible$/, '');
  return engine === 'anthropic' || engine === 'ollama' ? engine : 'openai';
}

/**
 * The way back from `toFile`: the engine regains its suffix and absent values become null, except
 * that an unset `preserves_thinking` is shown as true. `apiKeyEnv` carries the name of the key,
 * not its value.
 */
function toRecord(custom: CustomProvider, apiKeySet: boolean): JsonObject {
  return {
    providerId: custom.name,
    engine: `${custom.engine}_compatible`,
    displayName: custom.display_name,
    apiUrl: custom.base_url,
    models: custom.models.map((model) => model.name),
    supportsStreaming: custom.supports_streaming ?? null,
    headers: custom.headers,
    requiresAuth: custom.requires_auth,
    catalogProviderId: custom.catalog_provider_id ?? null,
    basePath: custom.base_path ?? null,
    toolshim: custom.toolshim,
    apiKeyEnv: custom.requires_auth ? customKeyName(custom.name) : null,
    apiKeySet,
    preservesThinking: custom.preserves_thinking ?? true,
  };
}
