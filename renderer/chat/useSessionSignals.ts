import { useEffect } from 'react';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import type { ChatState } from '../agent/conversation/snapshot.ts';
import { isFailure, type Message } from '../agent/message.ts';

const streamStates: Partial<Record<ChatState, 'loading' | 'streaming' | 'waiting'>> = {
  loadingConversation: 'loading',
  streaming: 'streaming',
  thinking: 'streaming',
  compacting: 'streaming',
  waitingForUserInput: 'waiting',
};

interface SessionSignals {
  sessionId: string;
  messages: readonly Message[];
  chatState: ChatState;
  sessionLoadError: string | undefined;
}

/** Tells the rest of the window what a session does. */
export function useSessionSignals({
  sessionId,
  messages,
  chatState,
  sessionLoadError,
}: SessionSignals): void {
  const streamState = streamStates[chatState] ?? (sessionLoadError ? 'error' : 'idle');
  const messageCount = messages.length;
  const last = messages.at(-1);
  const hasFailed = last !== undefined && isFailure(last);
  useEffect(() => {
    sendAppEvent(appEvents.SESSION_STATUS_UPDATE, {
      sessionId,
      streamState,
      messageCount,
      hasFailed,
    });
  }, [sessionId, streamState, messageCount, hasFailed]);
}
