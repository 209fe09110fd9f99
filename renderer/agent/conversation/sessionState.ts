import type { Message } from '../message.ts';
import type { Session } from '../session/sessions.ts';
import type { MessageAdapter } from './sessionUpdates.ts';
import type { SharedList } from './sharedList.ts';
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
