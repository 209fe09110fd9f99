import { useEffect, useEffectEvent } from 'react';
import { useNavigate } from 'react-router';
import {
  type AppEventDetails,
  appEvents,
  listenAppEvent,
  sendAppEvent,
} from '../agent/appEvents.ts';
import type { ChatState } from '../agent/conversation/snapshot.ts';

const streamStates: Partial<Record<ChatState, 'loading' | 'streaming'>> = {
  loadingConversation: 'loading',
  streaming: 'streaming',
  thinking: 'streaming',
  compacting: 'streaming',
};

interface SessionSignals {
  sessionId: string;
  messageCount: number;
  chatState: ChatState;
  sessionLoadError: string | undefined;
  isActiveSession: boolean;
}

/** Tells the rest of the window what a session does, and opens what is copied from it. */
export function useSessionSignals({
  sessionId,
  messageCount,
  chatState,
  sessionLoadError,
  isActiveSession,
}: SessionSignals): void {
  const navigate = useNavigate();
  const streamState = streamStates[chatState] ?? (sessionLoadError ? 'error' : 'idle');
  useEffect(() => {
    sendAppEvent(appEvents.SESSION_STATUS_UPDATE, { sessionId, streamState, messageCount });
  }, [sessionId, streamState, messageCount]);

  const openFork = useEffectEvent((fork: AppEventDetails['session-forked']) => {
    const { newSessionId, shouldStartAgent, editedMessage: msg, editedImages: images } = fork;
    sendAppEvent(appEvents.SESSION_CREATED);
    const query = new URLSearchParams({ resumeSessionId: newSessionId });
    if (shouldStartAgent) query.set('shouldStartAgent', 'true');
    const state = { disableAnimation: true, initialMessage: { msg, images } };
    void navigate(`/pair?${query}`, { state });
  });
  useEffect(() => {
    // The event does not name the session it came from: it is the one on the screen.
    if (!isActiveSession) return;
    return listenAppEvent(appEvents.SESSION_FORKED, (fork) => openFork(fork));
  }, [isActiveSession]);
}
