/*
 * Applies what the agent says and asks to the state of a chat session. The session's adapter turns
 * a message into results, applyResult writes them into the mutable state, and publishing makes a
 * snapshot of it for subscribers. Questions also add an id to pendingUserInputRequestIds and set
 * the chat waiting; resolveUserInputRequest takes the id out and ends the wait after the last one.
 */
import type { SessionNotification } from '@agentclientprotocol/sdk';
import type { NimbrelSessionNotification } from '../records/notifications.ts';
import type { ChatSessions } from './chatSessions.ts';
import { applyActiveRun, confirmSteer, pruneSteers } from './promptAttempts.ts';
import type { ChatSessionState } from './sessionState.ts';
import type {
  AdapterResult,
  PendingElicitation,
  PendingPermissionRequest,
} from './sessionUpdates.ts';

const ACTIVITY_METHODS = new Set(['nimbrel/live_output', 'notifications/progress']);

const isActivity = (state: ChatSessionState, result: AdapterResult): boolean =>
  result.type === 'messages' ||
  (result.type === 'notification' && ACTIVITY_METHODS.has(result.notification.message.method)) ||
  (result.type === 'progressMessage' &&
    result.message !== '' &&
    result.message !== state.progressMessage);

function applyResult(state: ChatSessionState, result: AdapterResult): void {
  const isRunning =
    state.activePromptAttemptId !== null && state.chatState !== 'loadingConversation';
  // Has to run before the switch: isActivity compares a progress message with the stored one, and
  // once stored it would equal itself. A repeated or empty progress message is no activity, nor is
  // anything that arrives during a load.
  if (isRunning && isActivity(state, result)) state.lastRunActivityAt = Date.now();
  switch (result.type) {
    case 'messages':
      state.messages = result.messages;
      pruneSteers(state);
      return;
    case 'tokenState':
      // Merged, so token fields that the result leaves out keep their values.
      state.tokenState = { ...state.tokenState, ...result.tokenState };
      return;
    case 'progressMessage':
      state.progressMessage = result.message;
      return;
    case 'sessionInfo':
      if (result.name && state.session) state.session = { ...state.session, name: result.name };
      // null and undefined differ here: null says that no run is active, undefined that the update
      // did not mention runs.
      if (result.activeRunId !== undefined) applyActiveRun(state, result.activeRunId);
      return;
    case 'localSteerConfirmed':
      confirmSteer(state, result.messageId);
      return;
    case 'notification':
      state.notifications = state.notifications.append(result.notification);
  }
}

function applyResults(state: ChatSessionState, results: readonly AdapterResult[]): void {
  for (const result of results) applyResult(state, result);
}

/** What the agent says of a session while it works there or sends its conversation. */
export function updateActions(sessions: ChatSessions) {
  function applyUpdate(sessionId: string, state: ChatSessionState, results: AdapterResult[]) {
    const isReplay = state.chatState === 'loadingConversation' && state.lastSnapshot;
    // A replayed conversation stays in the adapter until the load has finished.
    applyResults(state, isReplay ? results.filter(({ type }) => type !== 'messages') : results);
    // isReplay holds the last snapshot, not just true, so during a replay the caller gets the old
    // snapshot and nothing is published. A first load has no snapshot yet and publishes as usual,
    // messages included.
    return isReplay || sessions.publish(sessionId, state);
  }

  return {
    applyAcpSessionNotification(params: SessionNotification) {
      const state = sessions.open(params.sessionId);
      const kind = params.update.sessionUpdate;
      const isAnswer =
        kind === 'agent_message_chunk' || kind === 'agent_thought_chunk' || kind === 'tool_call';
      // Cleared before the results are applied, so a progress message among them still shows.
      if (isAnswer) state.progressMessage = undefined;
      return applyUpdate(params.sessionId, state, state.adapter.apply(params));
    },

    applyAcpNimbrelSessionNotification(params: NimbrelSessionNotification) {
      const state = sessions.open(params.sessionId);
      return applyUpdate(params.sessionId, state, state.adapter.applyNimbrel(params));
    },
  };
}

/**
 * The prefixes keep both kinds of question apart in one set: the id "t" gives "permission:t" here
 * and "elicitation:t" below.
 */
export function acpPermissionUserInputRequestId(toolCallId: string): string {
  return `permission:${toolCallId}`;
}

export function acpElicitationUserInputRequestId(id: string): string {
  return `elicitation:${id}`;
}

function ask(state: ChatSessionState, requestId: string, card: readonly AdapterResult[]): void {
  applyResults(state, card);
  // Being a Set, it holds a question that is asked again only once, so a single answer settles it.
  state.pendingUserInputRequestIds.add(requestId);
  state.chatState = 'waitingForUserInput';
}

/** The cards of the agent's questions, and the wait for their answers. */
export const questionActions = (sessions: ChatSessions) => ({
  applyPermissionRequest(pending: PendingPermissionRequest) {
    const { sessionId, toolCall } = pending.request;
    const requestId = acpPermissionUserInputRequestId(toolCall.toolCallId);
    return sessions.change(sessionId, (state) =>
      ask(state, requestId, state.adapter.applyPermissionRequest(pending)),
    );
  },

  applyElicitationRequest(pending: PendingElicitation) {
    const requestId = acpElicitationUserInputRequestId(pending.id);
    return sessions.change(pending.sessionId, (state) =>
      ask(state, requestId, state.adapter.applyElicitationRequest(pending)),
    );
  },

  /** The chat state stays as it is. */
  cancelPermissionRequest(sessionId: string, toolCallId: string, generation?: string) {
    // A session that is not known gets no state from a late cancellation; the caller receives
    // undefined.
    const state = sessions.find(sessionId);
    if (!state) return undefined;
    applyResults(state, state.adapter.cancelPermissionRequest(toolCallId, generation));
    // Even if this was the last id, the chat goes on waiting until resolveUserInputRequest is
    // called. Deleting the id again there does no harm, and the empty set then ends the wait.
    state.pendingUserInputRequestIds.delete(acpPermissionUserInputRequestId(toolCallId));
    return sessions.publish(sessionId, state);
  },

  setElicitationStatus(sessionId: string, id: string, status: 'submitted' | 'cancelled') {
    const state = sessions.find(sessionId);
    if (!state) return undefined;
    const results = state.adapter.applyElicitationStatus(id, status);
    // No results means that the adapter had nothing to change, so subscribers are not woken.
    if (results.length === 0) return state.lastSnapshot;
    applyResults(state, results);
    return sessions.publish(sessionId, state);
  },

  /** After the last answer the turn goes on, if one runs: apps also ask without a turn. */
  resolveUserInputRequest(sessionId: string, requestId: string) {
    const state = sessions.find(sessionId);
    if (!state) return undefined;
    state.pendingUserInputRequestIds.delete(requestId);
    // With two open questions the first answer leaves one id and the chat keeps waiting; the
    // second empties the set, and the chat turns to "streaming" or, without a turn, to "idle".
    if (state.chatState !== 'waitingForUserInput' || state.pendingUserInputRequestIds.size > 0) {
      return state.lastSnapshot;
    }
    state.chatState = state.activePromptAttemptId === null ? 'idle' : 'streaming';
    // Counts the answer as activity, so the time does not still date from before the wait.
    state.lastRunActivityAt = Date.now();
    return sessions.publish(sessionId, state);
  },
});
