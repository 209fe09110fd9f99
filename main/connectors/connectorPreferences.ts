import { type ConnectorId, connectorIds, isConnectorId } from '../../shared/connectorCatalog.ts';
import { readSecureStore, secureStorePath, writeSecureStore } from '../cloud/secureStore.ts';
import { SerialQueue } from '../lib/serialQueue.ts';

const preferencesPath = (owner: string) => secureStorePath(owner, '-connector-preferences');

/** Each toggle reads what the one before has written. Only one account is active at a time. */
const toggles = new SerialQueue();

/**
 * The connectors that the user keeps connected, but hidden from the agent. All, when the list cannot
 * be read any more, as on another computer: the user then switches on anew what the agent may use.
 */
export async function readPausedConnectors(owner: string): Promise<ConnectorId[]> {
  const stored = await readSecureStore(preferencesPath(owner)).catch(() => connectorIds);
  return Array.isArray(stored) ? stored.filter(isConnectorId) : [];
}

export function togglePausedConnector(
  owner: string,
  id: ConnectorId,
  enabled: boolean,
  assertActive: () => void,
): Promise<ConnectorId[]> {
  return toggles.add(async () => {
    assertActive();
    const paused = new Set(await readPausedConnectors(owner));
    if (enabled) paused.delete(id);
    else paused.add(id);
    assertActive();
    await writeSecureStore(preferencesPath(owner), [...paused]);
    assertActive();
    return [...paused];
  });
}
