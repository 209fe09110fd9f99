import { useEffect, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { hasMaskedValue } from '../../shell/config/config.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { useSaving } from '../useSaving.ts';

/** Stores a setting, or removes it for undefined. False after a failure, which the user is told. */
export function useSaveConfig() {
  const { upsert, remove } = useConfig();
  const keep = useSaving();
  return (key: string, value: unknown, isSecret = false): Promise<boolean> =>
    keep(value === undefined ? remove(key, isSecret) : upsert(key, value, isSecret));
}

/** Read anew for each card. Until it `isReady` the card shows defaults, which nothing may store. */
export function useAgentConfig() {
  const { config, loadConfig } = useConfig();
  const [isReady, setReady] = useState(false);
  const [failure, setFailure] = useState<string>();
  const load = () =>
    void loadConfig().then(
      () => setReady(true),
      (error: unknown) => setFailure(getErrorMessage(error)),
    );
  useEffect(load, [loadConfig]);
  return { config, isReady, failure: isReady ? undefined : failure, retry: load };
}

/** A secret of the agent: all that a window knows of it is whether it is set. */
export function useSecret(key: string) {
  const { read } = useConfig();
  const save = useSaveConfig();
  const [isSet, setIsSet] = useState(false);
  useEffect(
    () => void read(key, true).then((value) => setIsSet(hasMaskedValue(value))),
    [key, read],
  );
  return {
    isSet,
    /** An empty text removes the secret. */
    store: async (secret: string): Promise<boolean> => {
      const isStored = await save(key, secret || undefined, true);
      if (isStored) setIsSet(secret !== '');
      return isStored;
    },
  };
}
