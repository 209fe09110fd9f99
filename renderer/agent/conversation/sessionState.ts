import type { Message } from '../message.ts';
import type { Session } from '../session/sessions.ts';
import { createMessageAdapter, type MessageAdapter } from './sessionUpdates.ts';
import { SharedList } from './sharedList.ts';
import type {
  AcpChatSessionSnapshot,
  ChatState,
  TokenState,
  ToolNotification,
} from './snapshot.ts';

/** What the store keeps of a session. Its records are replaced, never changed in place. */
export interface ChatSessionState {
  session: Session | undefined;
  messages: SharedList<Message>;
  tokenState: TokenState;
  notifications: SharedList<ToolNotification>;
  progressMessage: string | undefined;
  lastRunActivityAt: number | undefined;
  chatState: ChatState;
  sessionLoadError: string | undefined;
  activePromptAttemptId: string | null;
  activeRunId: string | null;
  pendingCancelPromptAttemptId: string | null;
  /** What a cancellation that could not be sent brings back. */
  promptCancellationRestoreState: {
    readonly activeRunId: string | null;
    readonly chatState: ChatState;
    readonly pendingUserInputRequestIds: Set<string>;
  } | null;
  pendingUserInputRequestIds: Set<string>;
  /** Messages sent into the running turn, shown here but not yet confirmed by the agent. */
  pendingLocalSteerMessageIds: Set<string>;
  /** Messages the agent confirmed before they were shown here. */
  preConfirmedSteerMessageIds: Set<string>;
  adapter: MessageAdapter;
  lastSnapshot: AcpChatSessionSnapshot | undefined;
}

const NO_TOKENS: TokenState = {
  inputTokens: 0,
  outputTokens: 0,
  totalTokens: 0,
  accumulatedInputTokens: 0,
  accumulatedOutputTokens: 0,
  accumulatedTotalTokens: 0,
};

export function createState(): ChatSessionState {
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

export function createSnapshot(state: ChatSessionState): AcpChatSessionSnapshot {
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
