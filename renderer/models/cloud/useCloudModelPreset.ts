import { useEffect, useState } from 'react';
import type { ModelHealth } from '../../../shared/cloudCatalogs.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore, useStore } from '../../lib/store.ts';
import type { CloudModelRow } from './cloudModelRows.ts';

const HEALTH_STEP_MS = 60_000;

/** The preset that a session runs on; one without an entry keeps the model chosen by hand. */
export const sessionModelPresets = createStore<ReadonlyMap<string, string>>(new Map());

/** An empty mode takes the entry away. */
export function setSessionModelPreset(sessionId: string, mode: string): void {
  const presets = new Map(sessionModelPresets.get());
  if (mode) presets.set(sessionId, mode);
  else if (!presets.delete(sessionId)) return;
  sessionModelPresets.set(presets);
}

function useModelHealth(mode: string, keepPolling: boolean) {
  const [health, setHealth] = useState<{ readonly [modelId: string]: ModelHealth }>({});
  useEffect(() => {
    let current = true;
    const read = async () => {
      const answer = await desktopBridge.orvaneGetModelHealth().catch(() => ({}));
      if (current) setHealth(answer);
    };
    void read();
    const isNeeded = mode !== '' || keepPolling;
    const timer = isNeeded ? setInterval(() => void read(), HEALTH_STEP_MS) : undefined;
    return () => {
      current = false;
      clearInterval(timer);
    };
  }, [mode, keepPolling]);
  return health;
}

export interface CloudModelPreset {
  /** The key of the chosen preset's row; empty for a model chosen by hand. */
  mode: string;
  health: { readonly [modelId: string]: ModelHealth };
  /** `byUser` is false when a preset moves on by itself. */
  choose: (row: CloudModelRow, byUser?: boolean) => void;
  /** The model of the newest choice made here; empty before the first. */
  last: string;
  /** The chat's model was chosen elsewhere. */
  forget: () => void;
}

/**
 * The preset of one chat, null for a chat whose session is still to be made: that one takes the
 * preset over. Without any chat nothing is remembered.
 */
export function useCloudModelPreset(
  sessionId: string | null | undefined,
  keepPolling: boolean,
  onChoose: (modelId: string, byUser: boolean) => void,
): CloudModelPreset {
  const [newChatMode, setNewChatMode] = useState('');
  const [last, setLast] = useState('');
  const sessionMode = useStore(
    sessionModelPresets,
    (presets) => presets.get(sessionId ?? '') ?? '',
  );
  const mode = sessionId ? sessionMode : newChatMode;
  const health = useModelHealth(mode, keepPolling);

  useEffect(() => {
    if (sessionId !== null || !newChatMode) return undefined;
    return listenAppEvent(appEvents.SESSION_CREATED, (detail) => {
      if (detail?.session) setSessionModelPreset(detail.session.id, newChatMode);
    });
  }, [sessionId, newChatMode]);

  const keep = (chosen: string) =>
    sessionId ? setSessionModelPreset(sessionId, chosen) : setNewChatMode(chosen);
  return {
    mode,
    health,
    last,
    forget: () => keep(''),
    choose: (row, byUser = true) => {
      keep(row.preset === undefined ? '' : row.key);
      setLast(row.id);
      onChoose(row.id, byUser);
    },
  };
}
