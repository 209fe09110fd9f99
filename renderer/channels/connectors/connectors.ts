import {
  type ConnectorId,
  connectorCatalog,
  isConnectorId,
} from '../../../shared/connectorCatalog.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import type { ExtensionConfig } from '../../agent/extensions/extensions.ts';
import { anyMap } from '../../agent/records/zod.ts';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';

/** A connector that the core serves on this machine: all but Sorvel. */
export type LocalConnectorId = Exclude<ConnectorId, 'sorvel'>;

export function isLocalConnector(value: unknown): value is LocalConnectorId {
  return isConnectorId(value) && value !== 'sorvel';
}

export type DocumentConnectorId = 'feishu' | 'tencent-docs' | 'wps';

export function isDocumentConnector(id: ConnectorId): id is DocumentConnectorId {
  return id === 'feishu' || id === 'tencent-docs' || id === 'wps';
}

export function matchesConnectorQuery(id: ConnectorId, query: string): boolean {
  const { title, description } = connectorCatalog[id];
  return `${title} ${description} ${id}`.toLowerCase().includes(query.trim().toLowerCase());
}

const ownConnectors = ['orvane-channels', 'orvane-sorvel'];

/** An extension that the user added as a connector of their own. */
export function isUserExtension({ type, name, bundled }: ExtensionConfig): boolean {
  const isShipped = bundled === true || type === 'builtin' || type === 'platform';
  return !isShipped && !name.startsWith('orvane-browser') && !ownConnectors.includes(name);
}

export function parsePausedConnectors(reply: unknown): ConnectorId[] {
  const paused = anyMap.safeParse(reply).data?.['paused'];
  return Array.isArray(paused) ? paused.filter(isConnectorId) : [];
}

/** Pauses or resumes a connector and returns all that are paused now. Its authorisation stays. */
export async function toggleConnector(
  request: WorkbenchRequester,
  id: ConnectorId,
  enabled: boolean,
): Promise<ConnectorId[]> {
  const reply = await request('connectorToggle', { id, enabled });
  sendAppEvent(appEvents.CONNECTOR_PREFERENCE_CHANGED);
  return parsePausedConnectors(reply);
}

/** Opens the setup of a connector, from any screen. */
export function openConnector(id: ConnectorId): void {
  sendAppEvent(appEvents.OPEN_CONNECTOR, id);
}

/** Whoever shows states of connectors reads them again. */
export const notifyChannelAccountsChanged = (): void =>
  sendAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED);
