/*
 * Answers which models there are and turns a provider id and a model name into an engine that can
 * be asked. The functions that `openProviders` returns share one set of settings, inventories and
 * local models. In `choose`, the provider is found first, then the model's name is settled, the
 * key's presence checked, and facts and lessons gathered; the engine itself is built at the first
 * question. The demo and local models branch off earlier, since they need no key.
 */
import type { WritableConfigStore } from '../config/store.ts';
import {
  ModelError,
  type ChosenModel,
  type ModelEngine,
  type ProviderDirectory,
} from '../contracts.ts';
import { apiUrl, endpointOf, engineOf, requireKey } from './endpoints.ts';
import { fetchModels, Inventories, type ListedModel } from './inventory.ts';
import { cannotSee, withoutKnown, withoutRefused } from './leaveOut.ts';
import { loadLessons, NO_LESSONS } from './lessons.ts';
import { isCloud, isRemote, ProviderSettings, type Provider } from './providers.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { LocalModels } from './local/localModels.ts';

export const DEMO_MODEL = 'orvane-demo';

const DEMO_CONTEXT = 32_000;
/**
 * The last resort in `factsOf`, when neither the provider's file, the server nor the inventory
 * names a limit. The value for Ollama is also the ceiling for what its server reports.
 */
const contextLimits = {
  demo: DEMO_CONTEXT,
  local: 32_768,
  openai: 128_000,
  anthropic: 200_000,
  ollama: 32_768,
};
const SHOW_LIMIT_MS = 2_000;

export interface ModelChoice {
  provider: string;
  model: string;
}

/** The directory with what the settings screens need besides. */
export interface Providers extends Required<ProviderDirectory> {
  settings: ProviderSettings;
  inventories: Inventories;
  local: LocalModels;
  config: WritableConfigStore;
  /** The default that was chosen or that the environment names, without the demo model. */
  chosenDefault(): Promise<ModelChoice | undefined>;
  listModels(provider: Provider): Promise<ListedModel[]>;
}

export function openProviders(root: string, config: WritableConfigStore): Providers {
  const settings = new ProviderSettings(root, config);
  const inventories = new Inventories(root, settings);
  const local = new LocalModels(root, config);

  // Custom providers list the models from their own file; the remaining remote ones are looked up
  // in the inventories.
  async function listModels(provider: Provider): Promise<ListedModel[]> {
    if (provider.kind === 'demo') return [{ id: DEMO_MODEL, name: provider.name }];
    if (provider.kind === 'local') return (await local.ready()).map((id) => ({ id, name: id }));
    if (!provider.custom) return (await inventories.read(provider)).models;
    return provider.models.map((model) => {
      return { id: model.name, name: model.name, contextLimit: model.context_limit };
    });
  }

  // An empty text stands for "no model"; `choose` turns it into an error that tells the user what
  // to do.
  const firstModel = async (provider: Provider) => (await listModels(provider))[0]?.id ?? '';

  async function chosenDefault(): Promise<ModelChoice | undefined> {
    const stored = choiceOf(await config.readAll());
    // Provider and model are taken as a pair from one source. A stored provider without a model is
    // not completed with the model from the environment, which may belong to another provider.
    const choice = stored.provider ? stored : choiceOf(process.env);
    if (!choice.provider || choice.model) return choice.provider ? choice : undefined;
    const provider = await settings.find(choice.provider);
    // A provider that is gone keeps its id with an empty model, so that `choose` can name it in
    // its error.
    return { ...choice, model: provider ? await firstModel(provider) : '' };
  }

  return {
    settings,
    inventories,
    local,
    config,
    listModels,
    chosenDefault,
    has: async (id) => (await settings.find(id)) !== undefined,
    defaultModel: async () => (await chosenDefault()) ?? { provider: 'demo', model: DEMO_MODEL },
    nameOf: async (id) => (await settings.find(id))?.name,
    async check(id) {
      const provider = await settings.find(id);
      // The list itself is thrown away; what counts is whether fetching it fails. An unknown id or
      // a provider that is not remote passes without a question.
      if (provider && isRemote(provider)) await fetchModels(await settings.withSecrets(provider));
    },
    async choose(id, model) {
      const provider = await settings.find(id);
      if (!provider) {
        throw new ModelError(`模型服务“${id}”已不存在，请在输入框下方更换模型。`, 'other');
      }
      if (provider.kind === 'demo') return chooseDemo();
      const name = model || (await firstModel(provider));
      if (!name && provider.kind === 'local') {
        throw new ModelError('这台电脑上还没有模型，请先到“设置 → 本地推理”下载一个。', 'other');
      }
      if (!name) throw new ModelError(`请先为 ${provider.name} 选择一个模型。`, 'other');
      if (provider.kind === 'local') {
        const chosen = await local.choose(name);
        const engine = withoutRefused(chosen.engine, NO_LESSONS);
        return { ...chosen, engine, provider: id, model: name, seesImages: false };
      }
      // Looks only at the names of the stored secrets, so a missing key is reported while
      // choosing, without the secrets being read.
      requireKey(provider);
      const facts = await factsOf(provider, name, inventories, settings);
      const lessons = await loadLessons(root, provider, name);
      // Without a learned limit `Number(undefined)` is NaN, and Infinity leaves the facts as they
      // are. With 200000 from the facts and 128000 learned, 128000 holds.
      const named = Number(lessons.known['contextLimit']) || Infinity;
      const contextLimit = Math.min(facts.contextLimit, named);
      let ready: ModelEngine | undefined;
      const engine: ModelEngine = {
        // Windows choose a model while they open; only a question may wait for the keychain.
        async *stream(request, signal) {
          // Built once and kept for later questions, so a key changed afterwards counts only after
          // the model is chosen again. If reading the secrets fails, `ready` stays empty and the
          // next question tries anew.
          ready ??= engineOf(await settings.withSecrets(provider, signal), facts, lessons);
          yield* ready.stream(request, signal);
        },
      };
      const seesImages = facts.seesImages && !cannotSee(lessons);
      return {
        engine,
        provider: id,
        model: name,
        contextLimit,
        seesImages,
        withoutRefused: (messages) => withoutKnown(messages, lessons),
      };
    },
  };
}

async function chooseDemo(): Promise<ChosenModel> {
  const { demoEngine } = await import('../demo/engine.ts');
  return {
    engine: demoEngine,
    provider: 'demo',
    model: DEMO_MODEL,
    contextLimit: DEMO_CONTEXT,
    seesImages: false,
  };
}

/**
 * Reads the settings and the environment alike; a value that is not a text counts as unset.
 */
function choiceOf(values: Record<string, unknown>): ModelChoice {
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  return { provider: text(values['NIMBREL_PROVIDER']), model: text(values['NIMBREL_MODEL']) };
}

type ModelFacts = Pick<ChosenModel, 'contextLimit' | 'seesImages'> & { knowsTools: boolean };

async function factsOf(
  provider: Provider,
  name: string,
  inventories: Inventories,
  settings: ProviderSettings,
): Promise<ModelFacts> {
  const stored = provider.models.find((model) => model.name === name);
  const asked = provider.kind === 'ollama' ? await askOllama(provider, name, settings) : {};
  // A custom provider's models stand in its file, so the inventory is not asked.
  const listed = provider.custom ? [] : (await inventories.read(provider)).models;
  // The first source that knows a value wins, beginning with what the provider's file says. If the
  // file gives no limit and an Ollama server reports 8192, that holds, whatever the inventory
  // lists.
  return {
    contextLimit:
      stored?.context_limit ??
      asked.contextLimit ??
      listed.find(({ id }) => id === name)?.contextLimit ??
      contextLimits[provider.kind],
    // The desktop program marks the models of the maker's cloud; others tell when they are asked.
    seesImages: stored?.supports_vision ?? asked.seesImages ?? !isCloud(provider),
    knowsTools: asked.knowsTools ?? true,
  };
}

/** A local server knows its models; without an answer the usual values hold. */
async function askOllama(
  provider: Provider,
  model: string,
  settings: ProviderSettings,
): Promise<Partial<ModelFacts>> {
  // One deadline covers reading the secrets, connecting and reading the answer, so a server that
  // is switched off holds up the choice only briefly.
  const signal = AbortSignal.timeout(SHOW_LIMIT_MS);
  try {
    const { key, headers } = endpointOf(await settings.withSecrets(provider, signal));
    // Redirects are not followed, so the key is not carried on to another address; such an answer
    // ends as no answer.
    const response = await fetch(apiUrl(provider, 'show'), {
      method: 'POST',
      headers: { ...headers, ...(key && { Authorization: `Bearer ${key}` }) },
      body: JSON.stringify({ model }),
      redirect: 'manual',
      signal,
    });
    const body: unknown = await response.json();
    if (!response.ok || !isObject(body)) return {};
    const facts = isObject(body['model_info']) ? Object.entries(body['model_info']) : [];
    // The key begins with the model's architecture, as in `llama.context_length`, so only its
    // ending can be matched.
    const length = facts.find(([name]) => name.endsWith('.context_length'))?.[1];
    const abilities = body['capabilities'];
    // What the server leaves out stays out of the result, so the `??` chain in `factsOf` goes on
    // to the next source. A list of abilities without `vision` is a firm no. A length of 131072 is
    // cut to 32768, while 8192 stays.
    return {
      // More would take more memory than most computers have.
      ...(typeof length === 'number' && { contextLimit: Math.min(length, contextLimits.ollama) }),
      ...(Array.isArray(abilities) && {
        seesImages: abilities.includes('vision'),
        knowsTools: abilities.includes('tools'),
      }),
    };
  } catch {
    // A missing key, a timeout and unreadable JSON all end here, because a model can be chosen
    // without these facts.
    return {};
  }
}
