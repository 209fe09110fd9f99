import { getAcpClient, isAcpReconnecting } from '../connection/acpConnection.ts';
import { connectionLost } from '../connection/acpClient.ts';
import type { SubmitOutcome } from './chatController.ts';
import { acpChatSessionActions, acpChatSessionStore } from './chatSessionStore.ts';
import { isBusy } from './promptAttempts.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';

/**
 * How the turn of a message ended whose connection broke, which says nothing about the turn: only the
 * session as a later connection brings it tells whether the agent still works, has finished or never
 * got the message. Nothing when the user has stopped it.
 */
export async function followLostTurn(
  sessionId: string,
  messageId: string | undefined,
  load: (sessionId: string) => Promise<void>,
): Promise<SubmitOutcome | undefined> {
  const { message } = connectionLost();
  for (;;) {
    const client = await getAcpClient().catch(() => undefined);
    if (client) {
      const { signal, closed } = client.connection;
      if (signal.aborted) {
        // The next attempt has begun by then.
        await closed;
        continue;
      }
      await load(sessionId);
      const isStopped = await untilTurnEnds(sessionId, signal);
      if (signal.aborted) continue;
      if (isStopped) return undefined;
      const { messages = [] } = acpChatSessionStore.getSnapshot(sessionId) ?? {};
      const hasArrived = messages.some(({ id }) => id === messageId);
      const [last] = messages.at(-1)?.content.slice(-1) ?? [];
      if (hasArrived && last?.type === 'systemNotification')
        return { status: 'failed', hasArrived };
      const isAnswered =
        hasArrived && messages.at(-1)?.role === 'assistant' && last?.type === 'text';
      return isAnswered ? { status: 'completed' } : { status: 'failed', message, hasArrived };
    }
    // Another attempt may have taken the place of the one that was waited for.
    if (isAcpReconnecting()) continue;
    acpChatSessionActions.clearActivePromptAttempt(sessionId);
    return { status: 'failed', message };
  }
}

/** Also resolves when the connection is lost. Tells whether the user has stopped the turn. */
function untilTurnEnds(sessionId: string, lost: AbortSignal): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  let isStopped = false;
  const look = (snapshot: AcpChatSessionSnapshot | undefined) => {
    isStopped ||= snapshot?.pendingCancelPromptAttemptId != null;
    if (!snapshot || !isBusy(snapshot)) resolve(isStopped);
  };
  const stop = acpChatSessionStore.subscribe(sessionId, look);
  const giveUp = () => resolve(false);
  lost.addEventListener('abort', giveUp);
  look(acpChatSessionStore.getSnapshot(sessionId));
  if (lost.aborted) giveUp();
  return promise.finally(() => {
    stop();
    lost.removeEventListener('abort', giveUp);
  });
}
