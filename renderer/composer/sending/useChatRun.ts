import { useSyncExternalStore } from 'react';
import {
  isAcpReconnecting,
  subscribeAcpReconnecting,
} from '../../agent/connection/acpConnection.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { useModelSwitchState } from '../../agent/conversation/modelSwitches.ts';
import type { ChatState } from '../../agent/conversation/snapshot.ts';
import { useStore } from '../../lib/store.ts';
import { isCreatingTask } from '../home/newTask.ts';
import { isLiveVoiceActivePhase, liveVoiceState } from '../liveVoice/liveVoice.ts';

interface ChatRun {
  readonly chatState: ChatState;
  /** The run that can be paused. */
  readonly runId: string | null;
  /** Somebody talks in this chat. */
  readonly isTalking: boolean;
  /** The agent works, or something else that ends by itself comes first. */
  readonly isBusy: boolean;
  /** For the moment nothing may be sent, whether the agent works or not. */
  readonly isBlocked: boolean;
}

/** What goes on in a chat, as far as it matters to who writes in it; null for one that does not exist yet. */
export function useChatRun(sessionId: string | null): ChatRun {
  const snapshot = useSettledSession(sessionId ?? '');
  const isCreating = useStore(isCreatingTask);
  const isReconnecting = useSyncExternalStore(subscribeAcpReconnecting, isAcpReconnecting);
  const isSwitchingModel = useModelSwitchState(sessionId ?? undefined)?.applying !== undefined;
  const isTalking = useStore(
    liveVoiceState,
    (voice) =>
      sessionId !== null && voice.sessionId === sessionId && isLiveVoiceActivePhase(voice.phase),
  );
  if (sessionId === null) {
    return {
      chatState: isCreating ? 'loadingConversation' : 'idle',
      runId: null,
      isTalking,
      isBusy: isCreating,
      isBlocked: false,
    };
  }
  const chatState = snapshot?.chatState ?? 'loadingConversation';
  const runId = snapshot?.activeRunId ?? null;
  return {
    chatState,
    runId,
    isTalking,
    isBusy: isTalking || chatState !== 'idle' || runId !== null || isSwitchingModel,
    // A stopped turn still ends, or the connection is being made again.
    isBlocked: isReconnecting || Boolean(snapshot?.pendingCancelPromptAttemptId),
  };
}
