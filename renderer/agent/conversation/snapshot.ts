import type { JsonObject, Message } from '../message.ts';
import type { Session } from '../session/sessions.ts';

/** What a session does right now. Screens treat everything but `idle` as busy. */
export const ChatState = {
  Idle: 'idle',
  Thinking: 'thinking',
  Streaming: 'streaming',
  WaitingForUserInput: 'waitingForUserInput',
  Compacting: 'compacting',
  LoadingConversation: 'loadingConversation',
  RestartingAgent: 'restartingAgent',
} as const;
export type ChatState = (typeof ChatState)[keyof typeof ChatState];

export interface TokenState {
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly totalTokens: number;
  readonly accumulatedInputTokens: number;
  readonly accumulatedOutputTokens: number;
  readonly accumulatedTotalTokens: number;
  readonly contextLimit?: number | undefined;
  readonly accumulatedCost?: number | null | undefined;
}

export interface ToolNotification {
  readonly type: 'Notification';
  /** The tool call it belongs to. */
  readonly request_id: string;
  readonly message: {
    readonly method:
      | 'notifications/message'
      | 'notifications/progress'
      | 'platform_event'
      | 'nimbrel/live_output';
    readonly params: JsonObject;
  };
}

/**
 * The state of a session at one moment. It never changes, and what an update left alone is the same
 * object in the next snapshot: compare with `===` to see what to draw again.
 */
export interface AcpChatSessionSnapshot {
  readonly session?: Session | undefined;
  readonly messages: readonly Message[];
  readonly tokenState: TokenState;
  readonly notifications: readonly ToolNotification[];
  readonly progressMessage?: string | undefined;
  /** Milliseconds since the epoch, while a prompt attempt is active. */
  readonly lastRunActivityAt?: number | undefined;
  readonly chatState: ChatState;
  readonly sessionLoadError?: string | undefined;
  readonly activePromptAttemptId: string | null;
  readonly activeRunId: string | null;
  readonly pendingCancelPromptAttemptId: string | null;
}
