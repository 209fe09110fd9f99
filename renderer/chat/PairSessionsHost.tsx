/*
 * Renders one view for each active session and hides those that the address doesn't name in
 * resumeSessionId. Forks arrive as app events: each one is announced, its first message is kept,
 * the new session joins the active ones, and the address then moves to it. When the agent
 * connection is back, the host restores the sessions that it renders.
 */
import { useEffect, useEffectEvent } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { subscribeAcpReconnecting } from '../agent/connection/acpConnection.ts';
import {
  type AppEventDetails,
  appEvents,
  listenAppEvent,
  sendAppEvent,
} from '../agent/appEvents.ts';
import { acpChatController } from '../agent/conversation/chatController.ts';
import { keepFirstMessage } from '../composer/sending/sendQueue.ts';
import type { ActiveSession } from '../shell/navigation/activeSessions.ts';
import type { ChatRecord } from '../shell/navigation/ChatContext.tsx';
import { ChatSessionView } from './ChatSessionView.tsx';

/** Opens what is copied from a session, also when the user has gone elsewhere meanwhile. */
function useForks(): void {
  const navigate = useNavigate();
  const open = useEffectEvent(async (fork: AppEventDetails['session-forked']) => {
    const { newSessionId, shouldStartAgent, editedMessage: msg, editedImages: images } = fork;
    sendAppEvent(appEvents.SESSION_CREATED);
    const query = new URLSearchParams({ resumeSessionId: newSessionId });
    if (shouldStartAgent) query.set('shouldStartAgent', 'true');
    // This must be awaited before the two steps below, as both the active session and the
    // navigation state carry its result.
    const initialMessage = await keepFirstMessage(newSessionId, {
      msg,
      images,
      foreign: fork.foreign,
      isNext: true,
    });
    // The new view sends the message, also when the user is elsewhere before it was ever shown.
    sendAppEvent(appEvents.ADD_ACTIVE_SESSION, { sessionId: newSessionId, initialMessage });
    const state = { disableAnimation: true, initialMessage };
    await navigate(`/pair?${query}`, { state });
  });
  // The listener is registered once. As an effect event, open still uses the navigate of the
  // latest render.
  useEffect(() => listenAppEvent(appEvents.SESSION_FORKED, (fork) => void open(fork)), []);
}

interface PairSessionsHostProps {
  setChat: (chat: ChatRecord) => void;
  activeSessions: readonly ActiveSession[];
}

/** Keeps the view of every active session alive and shows the one that the address names. */
export function PairSessionsHost({ setChat, activeSessions }: PairSessionsHostProps) {
  useForks();
  const [query] = useSearchParams();
  const shownId = query.get('resumeSessionId');
  const isKnown = activeSessions.some(({ sessionId }) => sessionId === shownId);
  // An id that is only in the address gets a view too. With a and b active and c in the address,
  // the list is a, b, c. Without an id the list stays as it is, and every view is hidden.
  const sessions: readonly ActiveSession[] =
    !shownId || isKnown ? activeSessions : [...activeSessions, { sessionId: shownId }];

  // The subscription below lives as long as the host, so the list has to be read through an effect
  // event; a plain closure would keep restoring the sessions of the first render.
  const restoreAll = useEffectEvent(() => {
    for (const { sessionId } of sessions) void acpChatController.restoreSession(sessionId);
  });
  useEffect(
    () =>
      subscribeAcpReconnecting((isReconnecting) => {
        // Restoring waits for the report that reconnecting is over; the report that it has begun
        // is passed over.
        if (!isReconnecting) restoreAll();
      }),
    [],
  );

  // The session id as key lets a view keep its state when the list around it changes, for example
  // when a session known only from the address joins the active ones.
  return sessions.map(({ sessionId, initialMessage, noAutoSubmit }) => (
    <div
      key={sessionId}
      data-session-id={sessionId}
      className="h-full"
      hidden={sessionId !== shownId}
    >
      <ChatSessionView
        setChat={setChat}
        sessionId={sessionId}
        initialMessage={initialMessage}
        noAutoSubmit={noAutoSubmit}
        isActiveSession={sessionId === shownId}
      />
    </div>
  ));
}
