import { getAcpClient } from '../connection/acpConnection.ts';

/** `summary` tells of the system only; `full` adds the session, the configuration and logs. */
export async function getDiagnostics(
  sessionId: string,
  level: 'summary' | 'full',
): Promise<unknown> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.diagnosticsGet_unstable({ sessionId, level })).report;
}
