import { useEffect } from 'react';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import type { ChatState } from '../agent/conversation/snapshot.ts';

const streamStates: Partial<Record<ChatState, 'loading' | 'streaming' | 'waiting'>> = {
  loadingConversation: 'loading',
  streaming: 'streaming',
  thinking: 'streaming',
  compacting: 'streaming',
  waitingForUserInput: 'waiting',
};

interface SessionSignals {
  sessionId: string;
  messageCount: number;
  chatState: ChatState;
  sessionLoadError: string | undefined;
}

/** Tells the rest of the window what a session does. */
export function useSessionSignals({
  sessionId,
  messageCount,
  chatState,
  sessionLoadError,
}: SessionSignals): void {
  const streamState = streamStates[chatState] ?? (sessionLoadError ? 'error' : 'idle');
  useEffect(() => {
    sendAppEvent(appEvents.SESSION_STATUS_UPDATE, { sessionId, streamState, messageCount });
  }, [sessionId, streamState, messageCount]);
}
