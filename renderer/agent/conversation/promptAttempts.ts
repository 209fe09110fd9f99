import type { Message } from '../message.ts';
import type { ChatSessions } from './chatSessions.ts';
import type { ChatSessionState } from './sessionState.ts';
import { createMessageAdapter } from './sessionUpdates.ts';
import { SharedList } from './sharedList.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';

/** Marks an attempt that no request of this window waits for: its turn ends when the agent says so. */
const RESTORED_PREFIX = 'restored:';
/** The agent began the turn by itself, as for a task that was spoken in a call. */
const AGENT_RUN_PREFIX = `${RESTORED_PREFIX}agent:`;
const RESUMED_RUN_PREFIX = 'resume_';

function isRestored(attemptId: string | null): boolean {
  return attemptId?.startsWith(RESTORED_PREFIX) ?? false;
}

export function isAgentRun(attemptId: string | null): boolean {
  return attemptId?.startsWith(AGENT_RUN_PREFIX) ?? false;
}

function startAttempt(state: ChatSessionState, attemptId: string): void {
  dropUnconfirmedSteers(state);
  endAttempt(state);
  state.activePromptAttemptId = attemptId;
  state.lastRunActivityAt = Date.now();
  state.chatState = 'streaming';
  state.sessionLoadError = undefined;
  state.notifications = SharedList.of();
}

/** The attempt counts as over at once; what it was is kept in case the agent cannot be told. */
function startCancellation(state: ChatSessionState, attemptId: string): void {
  const { activeRunId, chatState, pendingUserInputRequestIds } = state;
  endAttempt(state);
  state.pendingCancelPromptAttemptId = attemptId;
  state.promptCancellationRestoreState = { activeRunId, chatState, pendingUserInputRequestIds };
  dropUnconfirmedSteers(state);
  becomeIdle(state);
}

function clearCancellation(state: ChatSessionState): void {
  state.pendingCancelPromptAttemptId = null;
  state.promptCancellationRestoreState = null;
}

function finishAttempt(state: ChatSessionState): void {
  endAttempt(state);
  dropUnconfirmedSteers(state);
  becomeIdle(state);
}

/** A conversation that is being loaded takes nothing until all of it is there. */
function becomeIdle(state: ChatSessionState): void {
  if (state.chatState !== 'loadingConversation') state.chatState = 'idle';
}

function endAttempt(state: ChatSessionState): void {
  state.activePromptAttemptId = null;
  state.activeRunId = null;
  clearCancellation(state);
  state.pendingUserInputRequestIds = new Set();
  state.progressMessage = undefined;
}

/** The agent says which turn runs in the session, or that none does. */
export function applyActiveRun(state: ChatSessionState, runId: string | null): void {
  if (runId === null) {
    state.activeRunId = null;
    // An attempt of this window ends with the answer to its request, not here.
    const wasFollowed = isRestored(state.activePromptAttemptId);
    if (!wasFollowed && !isRestored(state.pendingCancelPromptAttemptId)) return;
    endAttempt(state);
    if (wasFollowed) becomeIdle(state);
    return;
  }
  // The latest turn is this window's own from now on.
  if (state.session?.runs_elsewhere) state.session = { ...state.session, runs_elsewhere: false };
  if (state.pendingCancelPromptAttemptId !== null) return;
  state.activeRunId = runId;
  if (state.activePromptAttemptId !== null) return;
  const isResumed = runId.startsWith(RESUMED_RUN_PREFIX);
  state.activePromptAttemptId = (isResumed ? RESTORED_PREFIX : AGENT_RUN_PREFIX) + runId;
  state.lastRunActivityAt = Date.now();
  if (state.chatState === 'idle') state.chatState = 'streaming';
}

/** The request that waited for the turn has lost its connection; the turn may go on. */
function leaveToAgent(state: ChatSessionState, attemptId: string): void {
  state.activePromptAttemptId = RESTORED_PREFIX + attemptId;
}

/** A load brings resumed turns again; an attempt of this window lives on. */
export function forgetRestoredAttempt(state: ChatSessionState): void {
  if (isRestored(state.activePromptAttemptId)) state.activePromptAttemptId = null;
}

/** Shows a message sent into the running turn before the agent has taken it. */
function addLocalSteer(state: ChatSessionState, message: Message): void {
  const { id } = message;
  if (!id || state.adapter.hasMessage(id)) return;
  // The agent may have confirmed it before it was shown.
  const isConfirmed = state.preConfirmedSteerMessageIds.delete(id);
  if (!isConfirmed) state.pendingLocalSteerMessageIds.add(id);
  replaceMessages(state, state.messages.append(message));
}

export function confirmSteer(state: ChatSessionState, messageId: string): void {
  const wasPending = state.pendingLocalSteerMessageIds.delete(messageId);
  if (!wasPending) state.preConfirmedSteerMessageIds.add(messageId);
}

function dropUnconfirmedSteers(state: ChatSessionState): void {
  const dropped = state.pendingLocalSteerMessageIds;
  if (dropped.size === 0) return;
  state.pendingLocalSteerMessageIds = new Set();
  const kept = state.messages.toArray().filter(({ id }) => !id || !dropped.has(id));
  replaceMessages(state, SharedList.of(kept));
}

export function pruneSteers(state: ChatSessionState): void {
  for (const id of state.pendingLocalSteerMessageIds) {
    if (!state.adapter.hasMessage(id)) state.pendingLocalSteerMessageIds.delete(id);
  }
}

/** Later updates continue the given messages. */
export function replaceMessages(state: ChatSessionState, messages: SharedList<Message>): void {
  const streamed = state.adapter.getStreamedSteerMessageIds();
  const steerTexts = new Map<string, string>();
  if (streamed.size > 0) {
    for (const { id, metadata, content } of messages.toArray()) {
      const isConfirmed = id && streamed.has(id) && !state.pendingLocalSteerMessageIds.has(id);
      const [first] = content;
      if (isConfirmed && metadata.steer && first?.type === 'text') steerTexts.set(id, first.text);
    }
  }
  state.messages = messages;
  state.adapter = createMessageAdapter(messages, steerTexts);
  pruneSteers(state);
}

export function isBusy(session: AcpChatSessionSnapshot | ChatSessionState): boolean {
  return (
    session.activePromptAttemptId !== null ||
    session.activeRunId !== null ||
    session.pendingCancelPromptAttemptId !== null ||
    session.chatState !== 'idle'
  );
}

/** Attempts to have a message answered, and messages that are sent into a running turn. */
export function attemptActions(sessions: ChatSessions) {
  const isCurrentPromptAttempt = (sessionId: string, attemptId: string): boolean =>
    sessions.find(sessionId)?.activePromptAttemptId === attemptId;
  const isBeingCancelled = (sessionId: string, attemptId: string): boolean =>
    sessions.find(sessionId)?.pendingCancelPromptAttemptId === attemptId;

  function changeIfCurrent(sessionId: string, attemptId: string, apply: typeof startAttempt) {
    if (!isCurrentPromptAttempt(sessionId, attemptId)) return undefined;
    return sessions.change(sessionId, (state) => apply(state, attemptId));
  }

  return {
    isCurrentPromptAttempt,

    startPromptAttempt(sessionId: string, attemptId: string) {
      return sessions.change(sessionId, (state) => startAttempt(state, attemptId));
    },

    /** Tells whether this was the active attempt. */
    finishPromptAttemptIfCurrent(sessionId: string, attemptId: string): boolean {
      return changeIfCurrent(sessionId, attemptId, finishAttempt) !== undefined;
    },

    clearActivePromptAttempt(sessionId: string) {
      return sessions.find(sessionId) && sessions.change(sessionId, finishAttempt);
    },

    /** Tells whether this was the active attempt. */
    leaveAttemptToAgent(sessionId: string, attemptId: string): boolean {
      return changeIfCurrent(sessionId, attemptId, leaveToAgent) !== undefined;
    },

    /** The first of two steps: the attempt is over for the user, the agent still has to stop. */
    startPromptCancellation(sessionId: string, attemptId: string) {
      return changeIfCurrent(sessionId, attemptId, startCancellation);
    },

    /** The second step. A snapshot tells the attempt's owner that it was cancelled. */
    clearPromptCancellation(sessionId: string, attemptId: string) {
      if (!isBeingCancelled(sessionId, attemptId)) return undefined;
      return sessions.change(sessionId, clearCancellation);
    },

    /** The agent could not be told to stop. */
    restorePromptCancellation(sessionId: string, attemptId: string) {
      const saved = sessions.find(sessionId)?.promptCancellationRestoreState;
      if (!saved || !isBeingCancelled(sessionId, attemptId)) return undefined;
      return sessions.change(sessionId, (state) => {
        clearCancellation(state);
        Object.assign(state, saved, { activePromptAttemptId: attemptId });
      });
    },

    /** Resolves once no cancellation of this attempt is pending. */
    waitForPromptCancellation(sessionId: string, attemptId: string): Promise<void> {
      if (!isBeingCancelled(sessionId, attemptId)) return Promise.resolve();
      return new Promise((resolve) => {
        const unsubscribe = sessions.subscribe(sessionId, (snapshot) => {
          if (snapshot.pendingCancelPromptAttemptId === attemptId) return;
          unsubscribe();
          resolve();
        });
      });
    },

    addPendingLocalSteerMessage(sessionId: string, message: Message) {
      return sessions.change(sessionId, (state) => addLocalSteer(state, message));
    },

    /** Messages sent into the running turn that the agent has not confirmed yet. */
    getPendingSteers(sessionId: string): Message[] {
      const state = sessions.find(sessionId);
      const isPending = ({ id }: Message) => id && state?.pendingLocalSteerMessageIds.has(id);
      return state?.messages.toArray().filter(isPending) ?? [];
    },
  };
}
