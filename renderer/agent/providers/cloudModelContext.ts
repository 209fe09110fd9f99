import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { storeIfRoom } from '../../lib/localTexts.ts';
import { getAcpClient } from '../connection/acpConnection.ts';
import { anyMap } from '../records/zod.ts';

/**
 * The limits of the maker's cloud models are settings of this system, which the agent reads when
 * it is told its provider. Each change of these settings gets a new revision; the next message to
 * such a model tells the agent its provider again.
 */
export const contextRevisionKey = 'orvane:model-context-revision';
const SETTINGS_EVENT = 'orvane-model-settings-updated';

/** Set only while the revision cannot be stored. */
let unstoredRevision: string | undefined;
let appliedRevision: string | undefined;
let refresh: Promise<void> | undefined;

function readRevision(): string | null | undefined {
  if (unstoredRevision) return unstoredRevision;
  try {
    return localStorage.getItem(contextRevisionKey);
  } catch {
    return undefined;
  }
}

function renewRevision(): void {
  const revision = crypto.randomUUID();
  try {
    storeIfRoom(contextRevisionKey, revision);
    unstoredRevision = undefined;
  } catch {
    unstoredRevision = revision;
  }
}

window.addEventListener(SETTINGS_EVENT, (event) => {
  const detail = event instanceof CustomEvent ? anyMap.safeParse(event.detail).data : undefined;
  const context = detail?.['context'];
  const isWhole = typeof context === 'number' && Number.isSafeInteger(context) && context >= 0;
  if (typeof detail?.['model'] === 'string' && detail['model'] && isWhole) renewRevision();
});

/** Something to wait for before sending, or nothing when the agent knows the current limits. */
export function refreshCloudModelContext(
  sessionId: string,
  provider: string | undefined,
): Promise<void> | undefined {
  if (!provider || !isCloudProvider(provider)) return undefined;
  const revision = readRevision();
  if (!revision || revision === appliedRevision) return undefined;
  refresh ??= sendProvider(sessionId, provider, revision).finally(() => {
    refresh = undefined;
  });
  // The settings may have changed again meanwhile.
  return refresh.then(() => refreshCloudModelContext(sessionId, provider));
}

async function sendProvider(sessionId: string, value: string, revision: string): Promise<void> {
  const { connection } = await getAcpClient();
  const params = { sessionId, configId: 'provider', value };
  await connection.agent.request('session/set_config_option', params);
  appliedRevision = revision;
}
