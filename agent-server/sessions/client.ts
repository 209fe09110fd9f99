import type { Client } from '../contracts.ts';
import type { Update } from './updates.ts';

export function sendUpdate(client: Client, sessionId: string, { own, update }: Update): void {
  const method = own ? '_nimbrel/unstable/session/update' : 'session/update';
  client.notify(method, { sessionId, update });
}
