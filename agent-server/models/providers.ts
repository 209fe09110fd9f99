/*
 * Joins the built-in model services with those that the user has defined, and fills in what is
 * stored for each. Both sorts are first brought into one shape; `#complete` then adds the plain
 * values and notes which secrets exist, without reading them. The secrets themselves are fetched
 * by `withSecrets`, for a provider that was looked up before. A `Provider` is a snapshot: it does
 * not follow a later `save` and has to be looked up again.
 */
import type { WritableConfigStore } from '../config/store.ts';
import { messageOf, ModelError, type JsonObject } from '../contracts.ts';
import { CustomProviders, type CustomModel, type CustomProvider } from './customProviders.ts';
import { HUB_PROVIDER, HUB_TOKEN } from './local/hubSignIn.ts';

type ProviderKind = 'demo' | 'local' | 'openai' | 'anthropic' | 'ollama';

/** A setting of a provider, stored under this name. */
export interface ProviderSetting {
  name: string;
  required: boolean;
  secret: boolean;
  primary: boolean;
  default?: string;
}

/** A provider with its settings as they are stored at this moment. */
export interface Provider {
  id: string;
  name: string;
  description: string;
  kind: ProviderKind;
  settings: readonly ProviderSetting[];
  /** Values of the settings, without defaults; secrets come by `withSecrets`. */
  values: Record<string, string | undefined>;
  /** The names of its settings that have a secret. */
  storedSecrets: readonly string[];
  /**
   * True when each required setting has a value or a stored secret. A default alone is not enough,
   * and a provider without settings is always configured.
   */
  configured: boolean;
  custom?: CustomProvider;
  /** The models that the user has named; other providers are asked for theirs. */
  models: readonly CustomModel[];
}

/**
 * What is known of a provider before the stored settings are looked up.
 */
type ProviderBase = Omit<Provider, 'values' | 'storedSecrets' | 'configured' | 'models'>;

/**
 * `secretKey` and `option` are function declarations, so they can be called here although they
 * stand further down.
 */
const standard: readonly ProviderBase[] = [
  {
    id: 'demo',
    name: '内置演示模型',
    description: '无需网络和 API Key，只能完成列目录、读文件等简单操作。',
    kind: 'demo',
    settings: [],
  },
  {
    id: 'local',
    name: '本机模型',
    description: '在这台电脑上运行下载的模型，无需网络和 API Key。',
    kind: 'local',
    settings: [],
  },
  {
    id: 'openai',
    name: 'OpenAI',
    description: '通过 OpenAI API 使用 GPT 系列模型。',
    kind: 'openai',
    settings: [
      secretKey('OPENAI_API_KEY'),
      option('OPENAI_HOST', 'https://api.openai.com'),
      option('OPENAI_BASE_PATH', 'v1/chat/completions'),
    ],
  },
  {
    id: 'anthropic',
    name: 'Anthropic',
    description: '通过 Anthropic API 使用 Claude 系列模型。',
    kind: 'anthropic',
    settings: [
      secretKey('ANTHROPIC_API_KEY'),
      option('ANTHROPIC_HOST', 'https://api.anthropic.com'),
    ],
  },
  {
    id: 'ollama',
    name: 'Ollama',
    description: '使用在本机或局域网中运行的开源模型，通常不需要 API Key。',
    kind: 'ollama',
    settings: [
      { ...option('OLLAMA_HOST', 'http://localhost:11434'), required: true, primary: true },
    ],
  },
  {
    id: HUB_PROVIDER,
    name: 'Hugging Face',
    description: '通过 Hugging Face Inference Providers 使用开源模型。',
    kind: 'openai',
    settings: [
      secretKey(HUB_TOKEN),
      option('HF_INFERENCE_HOST', 'https://router.huggingface.co/v1'),
    ],
  },
];

function secretKey(name: string): ProviderSetting {
  return { name, required: true, secret: true, primary: true };
}

function option(name: string, value: string): ProviderSetting {
  return { name, required: false, secret: false, primary: false, default: value };
}

/** Reads all providers anew. */
export class ProviderSettings {
  readonly custom: CustomProviders;
  readonly #config: WritableConfigStore;

  constructor(root: string, config: WritableConfigStore) {
    this.custom = new CustomProviders(root);
    this.#config = config;
  }

  async list(): Promise<Provider[]> {
    const custom = (await this.custom.list()).map(fromCustom);
    // Read once for the whole list, so all providers are completed from the same state of the
    // settings.
    const config = await this.#config.readAll();
    const providers = [...standard, ...custom];
    return Promise.all(providers.map((provider) => this.#complete(provider, config)));
  }

  async find(id: string): Promise<Provider | undefined> {
    // Custom providers are asked first, so one of them would win over a built-in one with the same
    // id.
    const custom = await this.custom.read(id);
    const known = custom ? fromCustom(custom) : standard.find((provider) => provider.id === id);
    return known && this.#complete(known, await this.#config.readAll());
  }

  async get(id: string): Promise<Provider> {
    const provider = await this.find(id);
    if (!provider) throw new Error(`没有模型服务“${id}”。`);
    return provider;
  }

  async status(id: string) {
    // An unknown id counts as not configured; `get` throws for it instead.
    return { providerId: id, isConfigured: (await this.find(id))?.configured ?? false };
  }

  /** Stores the given settings; undefined removes one. */
  async save(provider: Provider, values: Record<string, string | undefined>): Promise<void> {
    // All names are checked before anything is written, so one unknown name leaves both the
    // secrets and the plain settings as they were.
    const unknown = Object.keys(values).find(
      (name) => !provider.settings.some((setting) => setting.name === name),
    );
    if (unknown) throw new Error(`${provider.name} 没有设置项 ${unknown}。`);
    const isSecret = (name: string) =>
      provider.settings.some((setting) => setting.name === name && setting.secret);
    const secrets = Object.entries(values).filter(([name]) => isSecret(name));
    const plain = Object.entries(values).filter(([name]) => !isSecret(name));
    // Secrets go first, and a failure there keeps the plain settings from being written. A group
    // without entries causes no write.
    if (secrets.length > 0) await this.#config.changeSecrets(Object.fromEntries(secrets));
    if (plain.length > 0) await this.#config.change(Object.fromEntries(plain));
  }

  /** Fails while the keychain is locked, so nothing that a window needs to open may wait for it. */
  async withSecrets(provider: Provider, signal?: AbortSignal): Promise<Provider> {
    // Secrets that are already among the values are kept and not read again. If none is missing,
    // the same object comes back and no secret is read.
    const missing = provider.storedSecrets.filter((name) => !provider.values[name]);
    if (missing.length === 0) return provider;
    const reading = Promise.all(
      missing.map(async (name) => [name, await this.#config.secret(name)]),
    );
    try {
      const found = await (signal ? endedBy(signal, reading) : reading);
      // Makes a new object, so the provider that was passed in stays without secrets.
      return { ...provider, values: { ...provider.values, ...Object.fromEntries(found) } };
    } catch (error) {
      // After an abort its own reason is thrown, so callers can tell it from a secret that could
      // not be read, which becomes a `ModelError`.
      signal?.throwIfAborted();
      throw new ModelError(messageOf(error), 'other');
    }
  }

  async #complete(provider: ProviderBase, config: JsonObject): Promise<Provider> {
    const names = (secret: boolean) =>
      provider.settings.filter((setting) => setting.secret === secret).map(({ name }) => name);
    const entries = names(false).map((name): [string, string | undefined] => {
      const value = config[name];
      // A value of blanks only counts as not set. Other values keep the blanks around them, as
      // trimming serves the test alone.
      const text = typeof value === 'string' && value.trim() !== '' ? value : undefined;
      // A stored value goes before the environment variable of the same name, and an empty
      // variable becomes undefined.
      return [name, text ?? (process.env[name] || undefined)];
    });
    const values = Object.fromEntries(entries);
    // Asks only whether each secret exists. Names without one yield an empty list, which `flat`
    // removes.
    const stored = await Promise.all(
      names(true).map(async (name) => ((await this.#config.hasSecret(name)) ? [name] : [])),
    );
    const storedSecrets = stored.flat();
    // `OLLAMA_HOST` is required and has a default, yet the provider counts as configured only once
    // the host is stored or set in the environment.
    const configured = provider.settings.every(
      ({ name, required }) => !required || values[name] || storedSecrets.includes(name),
    );
    const models = provider.custom?.models ?? [];
    return { ...provider, values, storedSecrets, configured, models };
  }
}

/** The work itself goes on; its answer is no longer waited for. */
async function endedBy<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  // Serves to take the listener off `signal` when the race is over; otherwise a signal that lives
  // long would gather one with each call.
  const waiting = new AbortController();
  const ended = new Promise<never>((_, reject) => {
    const stop = () => reject(signal.reason as Error);
    // A signal that is already aborted sends no further event, so it has to be asked directly.
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { signal: waiting.signal });
  });
  try {
    // If the work fails after the abort, the race has already taken up its promise, so there is no
    // unhandled rejection.
    return await Promise.race([work, ended]);
  } finally {
    waiting.abort();
  }
}

/** The maker's own service; signing in has set it up. */
export const isCloud = ({ id }: Provider): boolean => /^custom_orvane_cloud(_\d+)?$/.test(id);

/** Whether it answers from another address, and not within this program. */
export const isRemote = ({ kind }: Provider): boolean => kind !== 'demo' && kind !== 'local';

/**
 * Turns 'my-ai.2' into 'MY_AI_2_API_KEY'. The key is stored under this name, so forming it in
 * another way would no longer find the stored ones.
 */
export function customKeyName(id: string): string {
  return `${id.replace(/\W/g, '_').toUpperCase()}_API_KEY`;
}

function fromCustom(custom: CustomProvider): ProviderBase {
  return {
    id: custom.name,
    name: custom.display_name,
    description: new URL(custom.base_url).host,
    kind: custom.engine,
    settings: custom.requires_auth ? [secretKey(customKeyName(custom.name))] : [],
    custom,
  };
}
