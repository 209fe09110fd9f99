import type { SubmitOutcome } from './chatController.ts';
import { isFailure } from '../message.ts';
import { acpChatSessionStore } from './chatSessionStore.ts';
import { isAgentRun } from './promptAttempts.ts';

/**
 * Hears how each turn ended that the agent began by itself, such as a spoken task. One that the user
 * has stopped is no news. Returns the function that ends that.
 */
export function followAgentRuns(
  sessionId: string,
  onFinish: (outcome: SubmitOutcome) => void,
): () => void {
  let running: string | null = null;
  return acpChatSessionStore.subscribe(sessionId, (snapshot) => {
    const { activePromptAttemptId, pendingCancelPromptAttemptId, chatState } = snapshot;
    if (activePromptAttemptId === running) return;
    const hasEnded =
      isAgentRun(running) && pendingCancelPromptAttemptId === null && chatState === 'idle';
    running = activePromptAttemptId;
    if (!hasEnded) return;
    const last = snapshot.messages.at(-1);
    onFinish({ status: last && isFailure(last) ? 'failed' : 'completed' });
  });
}
