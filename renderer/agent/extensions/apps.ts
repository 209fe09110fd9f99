import { askAgent, getAcpClient } from '../connection/acpConnection.ts';
import type { NimbrelAcpClient } from '../connection/agentMethods.ts';
import type { AppRecord } from '../records/extensions.ts';

export type { AppRecord } from '../records/extensions.ts';

/** The local apps, or those of one session. */
export async function listApps(sessionId?: string): Promise<AppRecord[]> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.appsList_unstable(sessionId ? { sessionId } : {})).apps ?? [];
}

/** The app as one HTML page. */
export async function exportApp(name: string): Promise<string> {
  const ask = (nimbrel: NimbrelAcpClient) => nimbrel.appsExport_unstable({ name });
  return (await askAgent('Failed to export app', ask)).html;
}

export function importApp(html: string): Promise<void> {
  return askAgent('Failed to import app', (nimbrel) => nimbrel.appsImport_unstable({ html }));
}

export function deleteApp(name: string): Promise<void> {
  return askAgent('Failed to delete app', (nimbrel) => nimbrel.appsDelete_unstable({ name }));
}

/** What the page of an app finds in its `localStorage`, as JSON. */
export async function readAppStorage(uri: string): Promise<string> {
  const ask = (nimbrel: NimbrelAcpClient) => nimbrel.appsStorageRead_unstable({ uri });
  return (await askAgent('Failed to read what the app has stored', ask)).data;
}

/** `changes` are as the page told them; the agent checks them. */
export function changeAppStorage(uri: string, changes: unknown): Promise<void> {
  return askAgent('Failed to store', (nimbrel) =>
    nimbrel.appsStorageChange_unstable({ uri, changes }),
  );
}
