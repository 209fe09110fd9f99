/*
 * Puts together the store of chat sessions and the actions that change it. Each action here but
 * the deletion goes through `change`, which opens the session if needed, applies the edit and
 * publishes one snapshot to its followers. A load runs from start to finish or failure; in
 * between, the adapter gathers the conversation while `messages` holds what screens show.
 */
import type { Message } from '../message.ts';
import type { Session } from '../session/sessions.ts';
import { questionActions, updateActions } from './agentUpdates.ts';
import { ChatSessions } from './chatSessions.ts';
import {
  attemptActions,
  forgetRestoredAttempt,
  pruneSteers,
  replaceMessages,
} from './promptAttempts.ts';
import { type ChatSessionState, createState } from './sessionState.ts';
import { SharedList } from './sharedList.ts';
import type { ChatState } from './snapshot.ts';

/**
 * The restored attempt has to be forgotten before the fields are read, or its id would be carried
 * over. The state is refilled in place because the session map holds this very object, and `kept`
 * comes last so that it wins over the fresh defaults.
 */
function resetConversation(state: ChatSessionState): void {
  forgetRestoredAttempt(state);
  const { session, activePromptAttemptId, lastRunActivityAt, lastSnapshot } = state;
  const kept = { session, activePromptAttemptId, lastRunActivityAt, lastSnapshot };
  Object.assign(state, createState(), kept);
}

/** The agent sends a conversation anew when it loads a session; screens see it when it is whole. */
const loadActions = (sessions: ChatSessions) => ({
  /** What was on the screen stays there until the load has brought it anew. */
  startSessionLoad(sessionId: string) {
    // `messages` is saved first, as the reset empties it. From here until the finish it differs
    // from the list in the adapter.
    return sessions.change(sessionId, (state) => {
      const { messages } = state;
      resetConversation(state);
      state.messages = messages;
      state.chatState = 'loadingConversation';
    });
  },

  finishSessionLoad(sessionId: string, session: Session) {
    // Questions and attempts may have arrived during the load, so the chat state is worked out
    // afresh: one open question gives 'waitingForUserInput' even while an attempt is active.
    return sessions.change(sessionId, (state) => {
      state.session = session;
      state.sessionLoadError = undefined;
      state.progressMessage = undefined;
      state.messages = state.adapter.messages;
      pruneSteers(state);
      const isRunning = state.activePromptAttemptId !== null;
      const isWaiting = state.pendingUserInputRequestIds.size > 0;
      state.chatState = isWaiting ? 'waitingForUserInput' : isRunning ? 'streaming' : 'idle';
    });
  },

  failSessionLoad(sessionId: string, error: string) {
    // The error is set after the reset, which would otherwise wipe it.
    return sessions.change(sessionId, (state) => {
      resetConversation(state);
      state.sessionLoadError = error;
    });
  },

  setSessionLoadError(sessionId: string, error: string) {
    return sessions.change(sessionId, (state) => void (state.sessionLoadError = error));
  },
});

/** What the window itself changes in a session that it shows. */
const sessionActions = (sessions: ChatSessions) => ({
  deleteSnapshot: (sessionId: string): void => sessions.delete(sessionId),

  setSessionMetadata(sessionId: string, session: Session) {
    return sessions.change(sessionId, (state) => void (state.session = session));
  },

  setMessages(sessionId: string, messages: readonly Message[]) {
    return sessions.change(sessionId, (state) => replaceMessages(state, SharedList.of(messages)));
  },

  setChatState(sessionId: string, chatState: ChatState) {
    return sessions.change(sessionId, (state) => {
      if (chatState === 'idle') state.progressMessage = undefined;
      state.chatState = chatState;
    });
  },
});

/** What this window knows of its sessions, and every way to change that. */
export function createChatSessionStore() {
  const sessions = new ChatSessions();
  const actions = {
    ...sessionActions(sessions),
    ...loadActions(sessions),
    ...updateActions(sessions),
    ...questionActions(sessions),
    ...attemptActions(sessions),
  };
  return { store: sessions as Pick<ChatSessions, 'getSnapshot' | 'subscribe'>, actions };
}

export const { store: acpChatSessionStore, actions: acpChatSessionActions } =
  createChatSessionStore();
