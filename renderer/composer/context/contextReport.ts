/*
 * Asks the connected agent what fills the context of a session; failures reach the caller.
 */
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import type { ContextReport } from '../../agent/records/sessions.ts';

export async function getContextReport(sessionId: string): Promise<ContextReport> {
  const { nimbrel } = await getAcpClient();
  return nimbrel.contextReport_unstable({ sessionId });
}
