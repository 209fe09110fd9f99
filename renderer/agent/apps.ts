/*
 * Lists, exports, imports and deletes local apps through the agent connection, asking for the
 * client at each call so that none is kept across a reconnect.
 */
import { getAcpClient } from './acpConnection.ts';
import { toAgentError } from './agentErrors.ts';
import type { AppRecord } from './records/extensions.ts';

export type { AppRecord } from './records/extensions.ts';

/** The local apps, or those of one session. */
export async function listApps(sessionId?: string): Promise<AppRecord[]> {
  const { nimbrel } = await getAcpClient();
  // An empty session id counts as none and asks for the apps without a session. An answer without
  // `apps` gives an empty list.
  return (await nimbrel.appsList_unstable(sessionId ? { sessionId } : {})).apps ?? [];
}

/** The app as one HTML page. */
export async function exportApp(name: string): Promise<string> {
  try {
    const { nimbrel } = await getAcpClient();
    return (await nimbrel.appsExport_unstable({ name })).html;
  } catch (error) {
    throw toAgentError(error, 'Failed to export app');
  }
}

export async function importApp(html: string): Promise<void> {
  try {
    const { nimbrel } = await getAcpClient();
    // Awaited inside the try, as otherwise a rejected import would bypass the catch and its
    // fallback text.
    await nimbrel.appsImport_unstable({ html });
  } catch (error) {
    throw toAgentError(error, 'Failed to import app');
  }
}

export async function deleteApp(name: string): Promise<void> {
  try {
    const { nimbrel } = await getAcpClient();
    await nimbrel.appsDelete_unstable({ name });
  } catch (error) {
    throw toAgentError(error, 'Failed to delete app');
  }
}
