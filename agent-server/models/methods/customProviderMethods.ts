/*
 * Handles creating, reading, updating and deleting the model services that users define
 * themselves. Input passes through `customFields` and then `toFile`, which refuses bad addresses
 * and headers before anything is written; `toRecord` turns a stored service back into the form's
 * shape. The key is kept apart from the service, in the secret store, under a name derived from
 * the service's id.
 */
import { z } from 'zod';
import type { JsonObject, MethodTable } from '../../contracts.ts';
import type { CustomProvider } from '../customProviders.ts';
import type { Providers } from '../directory.ts';
import { customKeyName } from '../providers.ts';
import { checkHeader, typedText } from './typedText.ts';

const one = z.object({ providerId: z.string() });

/**
 * Engine names are normalised while parsing: "Ollama_Compatible" becomes "ollama", and an
 * unrecognised name falls back to "openai" through `catch` instead of failing the form.
 */
const customFields = z.object({
  /** The form and the files write the same engines differently. */
  engine: z
    .string()
    .transform((name) =>
      name
        .trim()
        .toLowerCase()
        .replace(/_compatible$/, ''),
    )
    .pipe(z.enum(['openai', 'anthropic', 'ollama']).catch('openai')),
  displayName: typedText.pipe(z.string().min(1)),
  apiUrl: typedText,
  apiKey: typedText.nullish(),
  models: z.array(typedText).default([]),
  supportsStreaming: z.boolean().nullish(),
  headers: z.record(typedText, typedText).default({}),
  requiresAuth: z.boolean(),
  catalogProviderId: z.string().nullish(),
  basePath: typedText.nullish(),
  preservesThinking: z.boolean().nullish(),
  toolshim: z.boolean(),
});
type CustomFields = z.infer<typeof customFields>;

export function customProviderMethods({ settings, config }: Providers): MethodTable {
  // A required but missing or blank key leaves the stored one alone, so an edit need not repeat
  // it. Turning sign-in off removes a stored key.
  async function saveKey(id: string, { requiresAuth, apiKey }: CustomFields): Promise<void> {
    const name = customKeyName(id);
    if (requiresAuth && apiKey) await config.changeSecrets({ [name]: apiKey });
    if (!requiresAuth && (await config.storedSecrets()).includes(name)) {
      await config.changeSecrets({ [name]: undefined });
    }
  }

  return {
    async 'providers/custom/create'(params) {
      const fields = customFields.parse(params);
      // Comes before `saveKey`, which needs the new id to name the key.
      const providerId = await settings.custom.create(toFile(fields));
      try {
        await saveKey(providerId, fields);
      } catch (error) {
        // The next try must not leave a second provider beside this one.
        await settings.custom.remove(providerId);
        throw error;
      }
      return { providerId, status: await settings.status(providerId) };
    },
    async 'providers/custom/read'(params) {
      const { id, custom, configured } = await settings.get(one.parse(params).providerId);
      if (!custom) throw new Error(`${id} 不是自定义模型服务。`);
      // The flag for a set key is false for a service without sign-in, whatever `configured` says.
      const provider = toRecord(custom, custom.requires_auth && configured);
      return { provider, editable: true, status: { providerId: id, isConfigured: configured } };
    },
    async 'providers/custom/update'(params) {
      const { providerId } = one.parse(params);
      const fields = customFields.parse(params);
      const updated = await settings.custom.update(providerId, toFile(fields));
      // Leaves before `saveKey`, so an unknown id does not get a key stored.
      if (!updated) throw new Error(`没有模型服务“${providerId}”。`);
      await saveKey(providerId, fields);
      return { providerId, status: await settings.status(providerId) };
    },
    async 'providers/custom/delete'(params) {
      const { id, custom } = await settings.get(one.parse(params).providerId);
      if (!custom) throw new Error(`${id} 不是自定义模型服务。`);
      // Removed before the service, so that a failure here leaves the service in place and the
      // deletion can be tried again.
      await config.changeSecrets({ [customKeyName(id)]: undefined });
      await settings.custom.remove(id);
      return { providerId: id };
    },
  };
}

function toFile(fields: CustomFields): Omit<CustomProvider, 'name'> {
  // "localhost:8080" parses with the protocol "localhost:", so the test below refuses it just like
  // text that is no address.
  const address = URL.canParse(fields.apiUrl) ? new URL(fields.apiUrl) : undefined;
  if (!address || !/^https?:$/.test(address.protocol)) {
    throw new Error('API 地址无效，它应以 http:// 或 https:// 开头。');
  }
  // The address is shown and stored in the clear.
  if (address.username || address.password) throw new Error('API 地址不能包含用户名或密码。');
  // Checked here although the key is not returned, so that a bad one stops the request before the
  // service is written.
  checkHeader('API 密钥', fields.apiKey ?? '');
  for (const [name, value] of Object.entries(fields.headers)) {
    if (!/^[!#$%&'*+.^_`|~\w-]+$/.test(name)) throw new Error(`“${name}”不能作为请求头的名称。`);
    checkHeader(`请求头 ${name} 的值`, value);
  }
  // Blank and repeated names fall away and the first order stays: "m", "", "m", "n" gives m, n.
  const names = new Set(fields.models.filter(Boolean));
  // `??` keeps an explicit `false` and turns null into undefined; `||` also drops an empty base
  // path.
  return {
    display_name: fields.displayName,
    engine: fields.engine,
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

/**
 * The reverse of `toFile`, with the engine's suffix put back. It hands out the key's name, not the
 * key.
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
