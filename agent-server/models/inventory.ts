import { join } from 'node:path';
import { changeFile, readTextFile } from '../config/changeFile.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { messageOf, ModelError, type JsonObject } from '../contracts.ts';
import { apiUrl, endpointOf, signInHeaders } from './endpoints.ts';
import { connectionError, notAnInterface, readFailure } from './modelCall.ts';
import { toModelError } from './refusals.ts';
import { isRemote, type Provider, type ProviderSettings } from './providers.ts';

const REQUEST_LIMIT_MS = 15_000;
const FRESH_MS = 24 * 60 * 60 * 1000;

export interface ListedModel {
  id: string;
  name: string;
  contextLimit?: number | undefined;
}

/** What a provider said about its models when it was last asked. */
export interface Inventory {
  models: ListedModel[];
  updatedAt?: string;
  attemptedAt?: string;
  error?: string;
}

/** Remembers the models of providers; asking them takes time. */
export class Inventories {
  readonly #folder: string;
  /** The newest question to each provider, while it is open. */
  readonly #refreshes = new Map<string, symbol>();

  readonly #withSecrets: (provider: Provider) => Promise<Provider>;

  constructor(root: string, settings: ProviderSettings) {
    this.#folder = join(root, 'state', 'models');
    this.#withSecrets = (provider) => settings.withSecrets(provider);
  }

  async read(provider: Provider): Promise<Inventory> {
    return parseInventory(await readTextFile(this.#path(provider)));
  }

  isRefreshing(provider: Provider): boolean {
    return this.#refreshes.has(provider.id);
  }

  /**
   * Ends when the answer is stored; a failure is stored too. An earlier question that is still open
   * no longer counts: it was asked with the address and the key of its time.
   */
  async refresh(provider: Provider): Promise<void> {
    const question = Symbol();
    const isNewest = () => this.#refreshes.get(provider.id) === question;
    this.#refreshes.set(provider.id, question);
    const now = new Date().toISOString();
    const answer: Partial<Inventory> = await this.#withSecrets(provider)
      .then(fetchModels)
      .then(
        (models) => ({ models, updatedAt: now }),
        (error: unknown) => ({ error: messageOf(error) }),
      );
    if (!isNewest()) return;
    try {
      await changeFile(this.#path(provider), 0o600, (text) => {
        const { models, updatedAt } = parseInventory(text);
        return JSON.stringify({ models, updatedAt, attemptedAt: now, ...answer });
      });
    } finally {
      if (isNewest()) this.#refreshes.delete(provider.id);
    }
  }

  #path(provider: Provider): string {
    return join(this.#folder, `${provider.id}.json`);
  }
}

/** Custom providers show the models their users have named. */
export function canRefresh(provider: Provider): boolean {
  return isRemote(provider) && !provider.custom;
}

export function isStale({ updatedAt }: Inventory): boolean {
  return updatedAt === undefined || Date.now() - Date.parse(updatedAt) > FRESH_MS;
}

function parseInventory(text: string | undefined): Inventory {
  try {
    const record = JSON.parse(text ?? '') as Inventory;
    if (Array.isArray(record.models)) return record;
  } catch {
    // Asked anew at the next refresh.
  }
  return { models: [] };
}

/** One small request, with the stored key. Fails with `ModelError`. */
export async function fetchModels(provider: Provider): Promise<ListedModel[]> {
  const endpoint = endpointOf(provider);
  const ollama = provider.kind === 'ollama';
  const url = new URL(apiUrl(provider, ollama ? 'tags' : 'models'));
  if (provider.kind === 'anthropic') url.searchParams.set('limit', '1000');
  const signal = AbortSignal.timeout(REQUEST_LIMIT_MS);
  const headers = signInHeaders(provider);
  const response = await fetch(url, { headers, signal, redirect: 'manual' }).catch((error) => {
    if (signal.aborted) throw new ModelError(`${url.host} 没有响应。`, 'temporary');
    throw connectionError(error, url.href);
  });
  // The screens that ask for the list are those where the key is changed.
  const asked = { ...endpoint, keyRefusal: undefined };
  if (!response.ok) throw toModelError(await readFailure(response, asked));
  const body: unknown = await response.json().catch(() => undefined);
  const list = isObject(body) ? (body['data'] ?? body['models']) : body;
  if (!Array.isArray(list)) throw notAnInterface(url.href);
  const models = list.filter(isObject).flatMap(readModel);
  return provider.id === 'openai' ? models.filter(({ id }) => !otherWork.test(id)) : models;
}

/** What OpenAI lists besides models to talk with. */
const otherWork =
  /embed|whisper|tts|dall-e|image|moderation|audio|realtime|transcribe|davinci|babbage|sora|instruct/;

function readModel(model: JsonObject): ListedModel[] {
  const id = model['id'] ?? model['name'];
  if (typeof id !== 'string') return [];
  const name = typeof model['display_name'] === 'string' ? model['display_name'] : id;
  const limit =
    model['context_length'] ??
    model['max_model_len'] ??
    model['context_window'] ??
    model['max_input_tokens'];
  return [{ id, name, ...(typeof limit === 'number' && limit > 0 && { contextLimit: limit }) }];
}
