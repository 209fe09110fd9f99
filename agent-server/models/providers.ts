import type { WritableConfigStore } from '../config/store.ts';
import type { JsonObject } from '../contracts.ts';
import { CustomProviders, type CustomModel, type CustomProvider } from './customProviders.ts';

type ProviderKind = 'demo' | 'openai' | 'anthropic' | 'ollama';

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
  /** Values of the settings, defaults left out. */
  values: Record<string, string | undefined>;
  configured: boolean;
  custom?: CustomProvider;
  /** The models that the user has named; other providers are asked for theirs. */
  models: readonly CustomModel[];
}

type ProviderBase = Omit<Provider, 'values' | 'configured' | 'models'>;

const standard: readonly ProviderBase[] = [
  {
    id: 'demo',
    name: '内置演示模型',
    description: '无需网络和 API Key，只能完成列目录、读文件等简单操作。',
    kind: 'demo',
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
    const config = await this.#config.readAll();
    const providers = [...standard, ...custom];
    return Promise.all(providers.map((provider) => this.#complete(provider, config)));
  }

  async find(id: string): Promise<Provider | undefined> {
    const custom = await this.custom.read(id);
    const known = custom ? fromCustom(custom) : standard.find((provider) => provider.id === id);
    return known && this.#complete(known, await this.#config.readAll());
  }

  /** Stores the given settings; undefined removes one. */
  async save(provider: Provider, values: Record<string, string | undefined>): Promise<void> {
    const unknown = Object.keys(values).find(
      (name) => !provider.settings.some((setting) => setting.name === name),
    );
    if (unknown) throw new Error(`${provider.name} 没有设置项 ${unknown}。`);
    const isSecret = (name: string) =>
      provider.settings.some((setting) => setting.name === name && setting.secret);
    const secrets = Object.entries(values).filter(([name]) => isSecret(name));
    const plain = Object.entries(values).filter(([name]) => !isSecret(name));
    if (secrets.length > 0) await this.#config.changeSecrets(Object.fromEntries(secrets));
    if (plain.length > 0) await this.#config.change(Object.fromEntries(plain));
  }

  async #complete(provider: ProviderBase, config: JsonObject): Promise<Provider> {
    const entries = await Promise.all(
      provider.settings.map(async ({ name, secret }): Promise<[string, string | undefined]> => {
        const value = secret ? await this.#config.secret(name) : config[name];
        const text = typeof value === 'string' && value.trim() !== '' ? value : undefined;
        return [name, text ?? (secret ? undefined : process.env[name] || undefined)];
      }),
    );
    const values = Object.fromEntries(entries);
    const configured = provider.settings.every(({ name, required }) => !required || values[name]);
    return { ...provider, values, configured, models: provider.custom?.models ?? [] };
  }
}

/** The maker's own service; signing in has set it up. */
export const isCloud = ({ id }: Provider): boolean => /^custom_orvane_cloud(_\d+)?$/.test(id);

/** The name under which a custom provider's key is stored. */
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
