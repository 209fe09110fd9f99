import type { SessionNotification } from '@agentclientprotocol/sdk';
import { useMemo, useSyncExternalStore } from 'react';
import type { Message } from '../message.ts';
import {
  addLocalSteer,
  applyActiveRun,
  applyDeferredModelSwitch,
  clearCancellation,
  confirmSteer,
  finishAttempt,
  forgetModelSwitch,
  forgetRestoredAttempt,
  leaveAttemptToAgent,
  pruneSteers,
  replaceMessages,
  restoreCancelled,
  startAttempt,
  startCancellation,
} from './promptAttempts.ts';
import type { NimbrelSessionNotification } from '../records/notifications.ts';
import { createScreenFeeds } from './screenFeed.ts';
import type { Session } from '../session/sessions.ts';
import {
  createMessageAdapter,
  type AdapterResult,
  type PendingElicitation,
  type PendingPermissionRequest,
} from './sessionUpdates.ts';
import type { ChatSessionState } from './sessionState.ts';
import { SharedList } from './sharedList.ts';
import type { AcpChatSessionSnapshot, ChatState, TokenState } from './snapshot.ts';

type SnapshotListener = (snapshot: AcpChatSessionSnapshot) => void;

const NO_TOKENS: TokenState = {
  inputTokens: 0,
  outputTokens: 0,
  totalTokens: 0,
  accumulatedInputTokens: 0,
  accumulatedOutputTokens: 0,
  accumulatedTotalTokens: 0,
};

export function acpPermissionUserInputRequestId(toolCallId: string): string {
  return `permission:${toolCallId}`;
}

export function acpElicitationUserInputRequestId(id: string): string {
  return `elicitation:${id}`;
}

function createState(): ChatSessionState {
  return {
    session: undefined,
    messages: SharedList.of(),
    tokenState: NO_TOKENS,
    notifications: SharedList.of(),
    progressMessage: undefined,
    lastRunActivityAt: undefined,
    chatState: 'idle',
    sessionLoadError: undefined,
    activePromptAttemptId: null,
    activeRunId: null,
    pendingCancelPromptAttemptId: null,
    promptCancellationRestoreState: null,
    pendingUserInputRequestIds: new Set(),
    pendingLocalSteerMessageIds: new Set(),
    preConfirmedSteerMessageIds: new Set(),
    adapter: createMessageAdapter(),
    lastSnapshot: undefined,
  };
}

function createSnapshot(state: ChatSessionState): AcpChatSessionSnapshot {
  const { messages, notifications, activePromptAttemptId } = state;
  return {
    session: state.session,
    // Most snapshots of a streamed answer are never drawn: their lists are made when read.
    get messages() {
      return messages.toArray();
    },
    tokenState: state.tokenState,
    get notifications() {
      return notifications.toArray();
    },
    progressMessage: state.progressMessage,
    lastRunActivityAt: activePromptAttemptId === null ? undefined : state.lastRunActivityAt,
    chatState: state.chatState,
    sessionLoadError: state.sessionLoadError,
    activePromptAttemptId,
    activeRunId: state.activeRunId,
    pendingCancelPromptAttemptId: state.pendingCancelPromptAttemptId,
  };
}

function resetConversation(state: ChatSessionState): void {
  forgetRestoredAttempt(state);
  const { session, sessionLoadError, activePromptAttemptId, lastRunActivityAt, lastSnapshot } =
    state;
  Object.assign(state, createState(), {
    session,
    sessionLoadError,
    activePromptAttemptId,
    lastRunActivityAt,
    lastSnapshot,
  });
}

const ACTIVITY_METHODS = new Set(['nimbrel/live_output', 'notifications/progress']);

function isActivity(state: ChatSessionState, result: AdapterResult): boolean {
  switch (result.type) {
    case 'messages':
      return true;
    case 'progressMessage':
      return result.message !== '' && result.message !== state.progressMessage;
    case 'notification':
      return ACTIVITY_METHODS.has(result.notification.message.method);
    default:
      return false;
  }
}

function applyResult(state: ChatSessionState, result: AdapterResult): void {
  const isRunning =
    state.activePromptAttemptId !== null && state.chatState !== 'loadingConversation';
  if (isRunning && isActivity(state, result)) state.lastRunActivityAt = Date.now();
  switch (result.type) {
    case 'messages':
      state.messages = result.messages;
      pruneSteers(state);
      return;
    case 'tokenState':
      state.tokenState = { ...state.tokenState, ...result.tokenState };
      return;
    case 'progressMessage':
      state.progressMessage = result.message;
      return;
    case 'sessionInfo':
      if (result.name && state.session) state.session = { ...state.session, name: result.name };
      if (result.activeRunId !== undefined) applyActiveRun(state, result.activeRunId);
      return;
    case 'localSteerConfirmed':
      confirmSteer(state, result.messageId);
      return;
    case 'notification':
      state.notifications = state.notifications.append(result.notification);
  }
}

/** How many conversations are kept that no view follows: those that were touched last. */
const MAX_UNSEEN = 10;

/** Nothing goes on that a later loading would not bring again. */
function isAtRest(state: ChatSessionState): boolean {
  return (
    state.chatState === 'idle' &&
    state.activePromptAttemptId === null &&
    state.activeRunId === null &&
    state.pendingCancelPromptAttemptId === null &&
    state.pendingUserInputRequestIds.size === 0
  );
}

/** The live state of the agent sessions that this window shows, showed last or hears from. */
export function createChatSessionStore() {
  const states = new Map<string, ChatSessionState>();
  const listeners = new Map<string, Set<SnapshotListener>>();
  const deliveries: { sessionId: string; snapshot: AcpChatSessionSnapshot }[] = [];

  function ensure(sessionId: string): ChatSessionState {
    let state = states.get(sessionId);
    if (!state) {
      forgetUnseen();
      state = createState();
      states.set(sessionId, state);
    }
    return state;
  }

  function forgetUnseen(): void {
    const unseen = [...states].filter(([id, state]) => !listeners.has(id) && isAtRest(state));
    for (const [id] of unseen.slice(0, -MAX_UNSEEN)) states.delete(id);
  }

  function getSnapshot(sessionId: string): AcpChatSessionSnapshot | undefined {
    return states.get(sessionId)?.lastSnapshot;
  }

  function subscribe(sessionId: string, listener: SnapshotListener): () => void {
    const known = listeners.get(sessionId) ?? new Set();
    // An entry of its own for each call: one listener may subscribe twice.
    const entry: SnapshotListener = (snapshot) => listener(snapshot);
    listeners.set(sessionId, known.add(entry));
    return () => {
      known.delete(entry);
      if (known.size === 0 && listeners.get(sessionId) === known) listeners.delete(sessionId);
    };
  }

  function emit(sessionId: string, state: ChatSessionState): AcpChatSessionSnapshot {
    const snapshot = createSnapshot(state);
    state.lastSnapshot = snapshot;
    applyDeferredModelSwitch(sessionId, snapshot);
    deliver(sessionId, snapshot);
    return snapshot;
  }

  function deliver(sessionId: string, snapshot: AcpChatSessionSnapshot): void {
    if (!listeners.has(sessionId)) return;
    deliveries.push({ sessionId, snapshot });
    // A listener changed the state: everybody gets the older snapshot before the newer one.
    if (deliveries.length > 1) return;
    for (const next of deliveries) {
      for (const listener of listeners.get(next.sessionId) ?? []) {
        try {
          listener(next.snapshot);
        } catch (error) {
          console.error('A listener of the chat session store failed:', error);
        }
      }
    }
    deliveries.length = 0;
  }

  /** Changes the state of a session, made if it is missing, and tells everybody. */
  function change(
    sessionId: string,
    apply: (state: ChatSessionState) => void,
  ): AcpChatSessionSnapshot {
    const state = ensure(sessionId);
    apply(state);
    return emit(sessionId, state);
  }

  function applyUpdate(sessionId: string, state: ChatSessionState, results: AdapterResult[]) {
    // A replayed conversation stays in the adapter until the load has finished.
    const isReplay = state.chatState === 'loadingConversation' && state.lastSnapshot;
    for (const result of results) {
      if (!isReplay || result.type !== 'messages') applyResult(state, result);
    }
    return isReplay || emit(sessionId, state);
  }

  const actions = {
    deleteSnapshot(sessionId: string): void {
      states.delete(sessionId);
      forgetModelSwitch(sessionId);
    },

    setSessionMetadata(sessionId: string, session: Session) {
      return change(sessionId, (state) => {
        state.session = session;
      });
    },

    /** What was on the screen stays there until the load has brought it anew. */
    startSessionLoad(sessionId: string) {
      return change(sessionId, (state) => {
        const { messages } = state;
        resetConversation(state);
        state.messages = messages;
        state.sessionLoadError = undefined;
        state.chatState = 'loadingConversation';
      });
    },

    finishSessionLoad(sessionId: string, session: Session) {
      return change(sessionId, (state) => {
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
      return change(sessionId, (state) => {
        resetConversation(state);
        state.sessionLoadError = error;
      });
    },

    setSessionLoadError(sessionId: string, error: string) {
      return change(sessionId, (state) => {
        state.sessionLoadError = error;
      });
    },

    setMessages(sessionId: string, messages: readonly Message[]) {
      return change(sessionId, (state) => replaceMessages(state, SharedList.of(messages)));
    },

    addPendingLocalSteerMessage(sessionId: string, message: Message) {
      return change(sessionId, (state) => addLocalSteer(state, message));
    },

    setChatState(sessionId: string, chatState: ChatState) {
      return change(sessionId, (state) => {
        if (chatState === 'idle') state.progressMessage = undefined;
        state.chatState = chatState;
      });
    },

    /** An answered request. Once none is left the turn goes on, if one runs: apps ask without. */
    resolveUserInputRequest(sessionId: string, requestId: string) {
      const state = states.get(sessionId);
      if (!state) return undefined;
      state.pendingUserInputRequestIds.delete(requestId);
      if (state.chatState !== 'waitingForUserInput' || state.pendingUserInputRequestIds.size > 0) {
        return state.lastSnapshot;
      }
      state.chatState = state.activePromptAttemptId === null ? 'idle' : 'streaming';
      state.lastRunActivityAt = Date.now();
      return emit(sessionId, state);
    },

    applyAcpSessionNotification(params: SessionNotification) {
      const state = ensure(params.sessionId);
      const kind = params.update.sessionUpdate;
      const isAnswer =
        kind === 'agent_message_chunk' || kind === 'agent_thought_chunk' || kind === 'tool_call';
      if (isAnswer) state.progressMessage = undefined;
      return applyUpdate(params.sessionId, state, state.adapter.apply(params));
    },

    applyAcpNimbrelSessionNotification(params: NimbrelSessionNotification) {
      const state = ensure(params.sessionId);
      return applyUpdate(params.sessionId, state, state.adapter.applyNimbrel(params));
    },

    applyPermissionRequest(pending: PendingPermissionRequest) {
      const { sessionId, toolCall } = pending.request;
      return change(sessionId, (state) => {
        for (const result of state.adapter.applyPermissionRequest(pending)) {
          applyResult(state, result);
        }
        const requestId = acpPermissionUserInputRequestId(toolCall.toolCallId);
        state.pendingUserInputRequestIds.add(requestId);
        state.chatState = 'waitingForUserInput';
      });
    },

    /** The chat state stays as it is. */
    cancelPermissionRequest(sessionId: string, toolCallId: string, generation?: string) {
      const state = states.get(sessionId);
      if (!state) return undefined;
      for (const result of state.adapter.cancelPermissionRequest(toolCallId, generation)) {
        applyResult(state, result);
      }
      state.pendingUserInputRequestIds.delete(acpPermissionUserInputRequestId(toolCallId));
      return emit(sessionId, state);
    },

    applyElicitationRequest(pending: PendingElicitation) {
      return change(pending.sessionId, (state) => {
        for (const result of state.adapter.applyElicitationRequest(pending)) {
          applyResult(state, result);
        }
        state.pendingUserInputRequestIds.add(acpElicitationUserInputRequestId(pending.id));
        state.chatState = 'waitingForUserInput';
      });
    },

    setElicitationStatus(sessionId: string, id: string, status: 'submitted' | 'cancelled') {
      const state = states.get(sessionId);
      if (!state) return undefined;
      const results = state.adapter.applyElicitationStatus(id, status);
      if (results.length === 0) return state.lastSnapshot;
      for (const result of results) applyResult(state, result);
      return emit(sessionId, state);
    },

    startPromptAttempt(sessionId: string, attemptId: string) {
      return change(sessionId, (state) => startAttempt(state, attemptId));
    },

    /** The first of two steps: the attempt is over for the user, the agent still has to stop. */
    startPromptCancellation(sessionId: string, attemptId: string) {
      if (!actions.isCurrentPromptAttempt(sessionId, attemptId)) return undefined;
      return change(sessionId, (state) => startCancellation(state, attemptId));
    },

    /** The second step. A snapshot tells the attempt's owner that it was cancelled. */
    clearPromptCancellation(sessionId: string, attemptId: string) {
      const state = states.get(sessionId);
      if (state?.pendingCancelPromptAttemptId !== attemptId) return undefined;
      return change(sessionId, clearCancellation);
    },

    restorePromptCancellation(sessionId: string, attemptId: string) {
      const state = states.get(sessionId);
      if (!state || !restoreCancelled(state, attemptId)) return undefined;
      return emit(sessionId, state);
    },

    /** Resolves once no cancellation of this attempt is pending. */
    waitForPromptCancellation(sessionId: string, attemptId: string): Promise<void> {
      if (states.get(sessionId)?.pendingCancelPromptAttemptId !== attemptId) {
        return Promise.resolve();
      }
      return new Promise((resolve) => {
        const unsubscribe = subscribe(sessionId, (snapshot) => {
          if (snapshot.pendingCancelPromptAttemptId === attemptId) return;
          unsubscribe();
          resolve();
        });
      });
    },

    /** Messages sent into the running turn that the agent has not confirmed yet. */
    getPendingSteers(sessionId: string): Message[] {
      const state = states.get(sessionId);
      const pending = state?.pendingLocalSteerMessageIds;
      if (!pending?.size) return [];
      return state?.messages.toArray().filter(({ id }) => id && pending.has(id)) ?? [];
    },

    /** Tells whether this was the active attempt. */
    finishPromptAttemptIfCurrent(sessionId: string, attemptId: string): boolean {
      if (!actions.isCurrentPromptAttempt(sessionId, attemptId)) return false;
      change(sessionId, finishAttempt);
      return true;
    },

    /** Tells whether this was the active attempt. Its turn now ends when the agent says so. */
    leaveAttemptToAgent(sessionId: string, attemptId: string): boolean {
      if (!actions.isCurrentPromptAttempt(sessionId, attemptId)) return false;
      change(sessionId, leaveAttemptToAgent);
      return true;
    },

    clearActivePromptAttempt(sessionId: string) {
      return states.has(sessionId) ? change(sessionId, finishAttempt) : undefined;
    },

    isCurrentPromptAttempt(sessionId: string, attemptId: string): boolean {
      return states.get(sessionId)?.activePromptAttemptId === attemptId;
    },
  };

  return { store: { getSnapshot, subscribe }, actions };
}

const { store, actions } = createChatSessionStore();

export const acpChatSessionStore = store;
export const acpChatSessionActions = actions;

const screenFeeds = createScreenFeeds(store);

/** The session as it is now; while an answer streams, at most one new snapshot a frame. */
export function useAcpChatSessionSnapshot(sessionId: string): AcpChatSessionSnapshot | undefined {
  const feed = useMemo(() => screenFeeds.open(sessionId), [sessionId]);
  return useSyncExternalStore(feed.subscribe, feed.getSnapshot);
}
