import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { appConfig } from '../agent/bridge.ts';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../agent/conversation/chatSessionStore.ts';
import { requestModelSwitch } from '../agent/conversation/modelSwitches.ts';
import {
  acpGetProviderDetails,
  acpListProviderModels,
  acpReadDefaults,
  acpSaveDefaults,
  acpSetSessionProviderModel,
  type KnownModel,
  type ProviderDetails,
} from '../agent/providers/providers.ts';
import { createStore } from '../lib/store.ts';

/** A provider has 15 s to answer the agent. */
const REFRESH_STEP_MS = 300;
const REFRESH_LOOKS = 60;

export interface ModelChoice {
  /** The model's id. */
  name: string;
  /** The provider's id. */
  provider: string;
  subtext?: string | undefined;
  reasoning?: boolean | undefined;
  request_params?: { thinking_effort?: string | undefined } | undefined;
}

export interface ModelAndProvider {
  model: string;
  provider: string;
}

/** The model of new chats; null until it was read for the first time. */
export const defaultModel = createStore<{ model: string | null; provider: string | null }>({
  model: null,
  provider: null,
});

export async function getCurrentModelAndProvider(): Promise<ModelAndProvider> {
  const defaults = await acpReadDefaults().catch((error: unknown) => {
    console.error('Failed to read default model or provider', error);
    throw new Error('Failed to read default model or provider', { cause: error });
  });
  const { modelId, providerId } = defaults;
  if (!modelId || !providerId) return getFallbackModelAndProvider();
  return { model: modelId, provider: providerId };
}

/** What this installation names as default; the agent keeps it once both parts are there. */
export async function getFallbackModelAndProvider(): Promise<ModelAndProvider> {
  const provider = appConfig.get('NIMBREL_DEFAULT_PROVIDER') ?? '';
  const model = appConfig.get('NIMBREL_DEFAULT_MODEL') ?? '';
  if (provider && model) {
    await acpSaveDefaults(provider, model).catch((error: unknown) =>
      console.error('[getFallbackModelAndProvider] Failed to write to config', error),
    );
  }
  return { model, provider };
}

export async function refreshCurrentModelAndProvider(): Promise<void> {
  try {
    const { model, provider } = await getCurrentModelAndProvider();
    const shown = defaultModel.get();
    if (model !== shown.model || provider !== shown.provider) defaultModel.set({ model, provider });
  } catch (error) {
    console.error('Failed to refresh current model and provider:', error);
  }
}

/** Shows the model that the agent reports for a session. */
export function patchSessionModelMetadata(
  sessionId: string,
  { providerId, modelId }: { providerId?: string | undefined; modelId?: string | undefined },
): void {
  const session = acpChatSessionStore.getSnapshot(sessionId)?.session;
  if (!session || (!providerId && !modelId)) return;
  acpChatSessionActions.setSessionMetadata(sessionId, {
    ...session,
    provider_name: providerId ?? session.provider_name,
    model_config: modelId
      ? { ...(session.model_config ?? { toolshim: false }), model_name: modelId }
      : session.model_config,
  });
}

async function applyToSession(sessionId: string, choice: ModelChoice): Promise<void> {
  const effort = choice.request_params?.thinking_effort;
  const { provider, name } = choice;
  patchSessionModelMetadata(
    sessionId,
    await acpSetSessionProviderModel(sessionId, provider, name, effort),
  );
  sendAppEvent(appEvents.SESSION_CONTINUED, { sessionId });
}

async function applyToDefault({ provider, name }: ModelChoice): Promise<void> {
  await acpSaveDefaults(provider, name);
  defaultModel.set({ model: name, provider });
}

/**
 * Changes the model of one session, or of new chats when there is none. True when the change holds
 * now: a busy session changes after its turn. `showFailure` tells the user why nothing changed.
 */
export async function changeModel(
  sessionId: string | null,
  choice: ModelChoice,
  showFailure: (choice: ModelChoice, error: unknown) => void,
): Promise<boolean> {
  const apply = async (): Promise<boolean> => {
    try {
      await (sessionId ? applyToSession(sessionId, choice) : applyToDefault(choice));
      return true;
    } catch (error) {
      const step = sessionId ? 'agent' : 'config';
      console.error(
        `Failed to change model at ${step} step -- ${choice.name} ${choice.provider}`,
        error,
      );
      showFailure(choice, error);
      return false;
    }
  };
  const snapshot = sessionId ? acpChatSessionStore.getSnapshot(sessionId) : undefined;
  if (!sessionId || !snapshot) return apply();
  const changesEffort = choice.request_params?.thinking_effort !== undefined;
  return requestModelSwitch(sessionId, snapshot, { target: choice, changesEffort, apply });
}

/** What the agent knows of a provider; fails for one that it does not list. */
export async function getProviderMetadata(provider: string): Promise<ProviderDetails['metadata']> {
  return (await acpGetProviderDetails(provider)).metadata;
}

/** Whether a model thinks before it answers; null when nobody knows. */
export async function lookupModelReasoning(
  provider: string,
  model: string,
  fallback?: boolean | null,
): Promise<boolean | null> {
  const models = await acpListProviderModels(provider).catch(() => []);
  return models.find(({ id }) => id === model)?.reasoning ?? fallback ?? null;
}

export interface ListedModel {
  name: string;
  provider: string;
  context_limit?: number | undefined;
  reasoning?: boolean | undefined;
}

export interface ProviderModelList {
  provider: ProviderDetails;
  /** Null when they could not be listed. */
  models: ListedModel[] | null;
  error: string | null;
  warning: string | null;
}

/** A provider that was just set up may still be telling the agent its models. */
async function readSettledProvider(name: string): Promise<ProviderDetails> {
  for (let look = 1; ; look += 1) {
    const details = await acpGetProviderDetails(name);
    if (!details.is_refreshing || look === REFRESH_LOOKS) return details;
    await new Promise((resolve) => setTimeout(resolve, REFRESH_STEP_MS));
  }
}

async function listModels(provider: ProviderDetails): Promise<ProviderModelList> {
  const { name, provider_type, metadata } = provider;
  const withName = (model: KnownModel) => ({ ...model, provider: name });
  try {
    const { metadata: current, last_refresh_error: failure } = await readSettledProvider(name);
    const models = current.known_models.map(withName);
    // The agent keeps what the provider said last; an old list is better than none.
    if (failure && models.length === 0) throw new Error(failure);
    return { provider, models, error: null, warning: failure ?? null };
  } catch (failure) {
    const reason = getErrorMessage(failure);
    if (provider_type === 'Custom' && metadata.known_models.length > 0) {
      console.warn(`Failed to fetch models for ${name}:`, reason);
      const models = metadata.known_models.map(withName);
      const warning = 'Could not fetch models from provider — showing configured models instead.';
      return { provider, models, error: null, warning };
    }
    const error = reason || `Failed to fetch models for ${name}`;
    return { provider, models: null, error, warning: null };
  }
}

/** Asks all providers at once; one that fails says so in its entry. */
export function fetchProviderModels(
  providers: readonly ProviderDetails[],
): Promise<ProviderModelList[]> {
  return Promise.all(providers.map(listModels));
}
