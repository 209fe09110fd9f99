import { useEffect, useState } from 'react';
import {
  acpListSettingsProviderDetails,
  acpRefreshProviderModels,
  type ProviderDetails,
} from '../../agent/providers/providers.ts';
import {
  fetchProviderModels,
  lookupModelReasoning,
  type ProviderModelList,
} from '../modelAndProvider.ts';

/** How long a typed model name must stay the same before the agent is asked about it. */
const TYPING_PAUSE_MS = 400;

/** Answers nothing while they load, null when they cannot be read. */
export function useConfiguredProviders(
  isNeeded: boolean,
): readonly ProviderDetails[] | null | undefined {
  const [providers, setProviders] = useState<readonly ProviderDetails[] | null>();
  useEffect(() => {
    if (!isNeeded) return undefined;
    let current = true;
    acpListSettingsProviderDetails().then(
      (all) => current && setProviders(all.filter((provider) => provider.is_configured)),
      (error: unknown) => {
        console.error('Failed to query providers:', error);
        if (current) setProviders(null);
      },
    );
    return () => {
      current = false;
    };
  }, [isNeeded]);
  return providers;
}

/**
 * One provider's models; undefined while they load. What the agent remembers is shown at once and
 * replaced by what the provider says now: it may have new models, or be reachable again.
 */
export function useProviderModels(
  providerId: string,
  providers: readonly ProviderDetails[],
): ProviderModelList | undefined {
  const [lists, setLists] = useState<ReadonlyMap<string, ProviderModelList>>(new Map());
  const details = providers.find(({ name }) => name === providerId);
  useEffect(() => {
    if (!details) return undefined;
    let current = true;
    const read = async () => {
      const [list] = await fetchProviderModels([details]);
      if (current && list) setLists((known) => new Map(known).set(details.name, list));
    };
    const load = async () => {
      await read();
      if (!current || !details.supports_refresh) return;
      await acpRefreshProviderModels(details.name);
      await read();
    };
    load().catch((error: unknown) =>
      console.error(`Failed to fetch models for ${details.name}:`, error),
    );
    return () => {
      current = false;
    };
  }, [details]);
  return lists.get(providerId);
}

/** Whether a model thinks before it answers; null while nobody knows. */
export function useModelReasoning(
  provider: string,
  model: string,
  /** What the list says of the model; undefined for one that is not in it. */
  listed: boolean | null | undefined,
): boolean | null {
  const [answer, setAnswer] = useState<{ of: string; reasoning: boolean | null }>();
  const key = JSON.stringify([provider, model]);
  useEffect(() => {
    if (!provider || !model) return undefined;
    let current = true;
    const look = async () => {
      const reasoning = await lookupModelReasoning(provider, model, listed);
      if (current) setAnswer({ of: key, reasoning });
    };
    const timer = setTimeout(() => void look(), listed === undefined ? TYPING_PAUSE_MS : 0);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [provider, model, listed, key]);
  return answer?.of === key ? answer.reasoning : (listed ?? null);
}
