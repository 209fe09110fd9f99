import type { Update } from './updates.ts';

/** The program at the other end of a connection, mostly a chat window. */
export interface Client {
  notify(method: string, params: unknown): void;
  /** Sends what `work` notifies in one piece, which a long conversation needs far less time for. */
  notifyAtOnce(work: () => void): void;
  /** Fails when the connection ends before the answer. */
  request(method: string, params: unknown, signal: AbortSignal): Promise<unknown>;
  /** Resolves when the client can take more, at once while it keeps up. */
  drained(): Promise<void>;
  readonly closed: AbortSignal;
}

export function sendUpdate(client: Client, sessionId: string, { own, update }: Update): void {
  const method = own ? '_nimbrel/unstable/session/update' : 'session/update';
  client.notify(method, { sessionId, update });
}
