import { splitCommand } from '../../shared/slashCommand.ts';
import { accountState, currentUser } from '../account/panel/accountState.ts';
import { isAcpReconnecting } from '../agent/connection/acpConnection.ts';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { followAgentRuns } from '../agent/conversation/agentRuns.ts';
import {
  acpChatController,
  sendSteer,
  type SubmitCallbacks,
  type SubmitOutcome,
} from '../agent/conversation/chatController.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../agent/conversation/chatSessionStore.ts';
import { submitElicitation } from '../agent/decisions/elicitations.ts';
import type { AcpChatSessionSnapshot } from '../agent/conversation/snapshot.ts';
import { createUserMessage, type Message, type MessageImage } from '../agent/message.ts';
import { isAsk } from '../agent/decisions/askOnly.ts';
import { untilListsAreKept } from '../composer/lastingLists.ts';
import { buildMessageContext } from '../composer/sending/messageContext.ts';
import {
  keepUntilArrived,
  keepUntilTaken,
  showSteered,
  takeBack,
  toQueued,
} from '../composer/sending/sendQueue.ts';
import { appendContextSection, splitChoices } from '../team/messageSections.ts';
import { extractMemories } from './memoryExtraction.ts';

export interface Submission {
  /** The id under which the message is kept already. */
  readonly id?: string | undefined;
  readonly msg: string;
  readonly images: readonly MessageImage[];
  /** Somebody else may have written it, or a part of it. */
  readonly foreign?: true | undefined;
}

export type ElicitationAnswer = Parameters<typeof submitElicitation>[2];

/** `isEdit`: nothing was sent, because an earlier message could not be changed. */
type OutcomeListener = (outcome: SubmitOutcome, isEdit?: boolean) => void;

const busyStates = new Set(['loadingConversation', 'streaming', 'thinking', 'compacting']);

const toMessage = ({ id, msg, images, foreign }: Submission): Message => ({
  ...createUserMessage(msg, images, foreign),
  ...(id && { id }),
});

const hasText = ({ msg }: Submission): boolean => msg.trim() !== '';

const outcomeListeners = new Map<string, OutcomeListener>();

/** Hears how each answer of a session ended. Returns the function that ends that. */
export function followOutcomes(sessionId: string, listener: OutcomeListener): () => void {
  outcomeListeners.set(sessionId, listener);
  const stop = followAgentRuns(sessionId, listener);
  return () => {
    stop();
    if (outcomeListeners.get(sessionId) === listener) outcomeListeners.delete(sessionId);
  };
}

function callbacksOf(sessionId: string): SubmitCallbacks {
  const asker = currentUser(accountState.get());
  return {
    getCurrentSnapshot: () => acpChatSessionStore.getSnapshot(sessionId),
    onFinish: (outcome) => {
      outcomeListeners.get(sessionId)?.(outcome);
      // Looking for memories costs points: not those of somebody who has signed in meanwhile.
      const isSameUser = currentUser(accountState.get()) === asker;
      if (outcome.status === 'completed' && isSameUser) void extractMemories(sessionId);
    },
    onUnsent: (messages) => returnToComposer(sessionId, messages),
  };
}

/**
 * What the agent never got would be gone with the next load of the session. It waits above the text
 * box instead, where the user sends it again, changes it or gives it up.
 */
function returnToComposer(sessionId: string, unsent: readonly Message[]): void {
  const { chatState, messages = [] } = acpChatSessionStore.getSnapshot(sessionId) ?? {};
  const isLost = ({ id }: Message) => unsent.some((message) => message.id === id);
  // A conversation that is being loaded is the agent's own.
  if (chatState !== 'loadingConversation' && messages.some(isLost)) {
    acpChatSessionActions.setMessages(
      sessionId,
      messages.filter((message) => !isLost(message)),
    );
  }
  takeBack(sessionId, unsent.map(toQueued));
}

function isFree(snapshot: AcpChatSessionSnapshot | undefined): snapshot is AcpChatSessionSnapshot {
  return (
    !isAcpReconnecting() &&
    snapshot?.session !== undefined &&
    !busyStates.has(snapshot.chatState) &&
    snapshot.pendingCancelPromptAttemptId === null &&
    snapshot.activePromptAttemptId === null
  );
}

export const canSubmit = (sessionId: string): boolean =>
  isFree(acpChatSessionStore.getSnapshot(sessionId));

/** Sends a message; false when the session cannot take one now. Nothing then changes. */
export function submitToSession(sessionId: string, submission: Submission): boolean {
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  if (!isFree(snapshot)) return false;

  const { messages } = snapshot;
  const hasContent = hasText(submission) || submission.images.length > 0;
  const last = messages.at(-1);
  // Without content the last question is asked again.
  if (!hasContent && last?.role !== 'user') return false;
  if (hasContent && !last) sendAppEvent(appEvents.SESSION_CREATED);

  const message = hasContent || !last ? toMessage(submission) : last;
  const { word, more } = splitCommand(splitChoices(submission.msg).body) ?? {};
  const isClear = word === 'clear' && !more;
  if (hasContent) {
    acpChatSessionActions.setMessages(sessionId, isClear ? [] : [...messages, message]);
  }
  const onArrived = hasContent ? keepUntilArrived(sessionId, toQueued(message)) : () => {};
  const callbacks: SubmitCallbacks = {
    ...callbacksOf(sessionId),
    onArrived,
    onUnsent: (unsent) => {
      if (isClear) acpChatSessionActions.setMessages(sessionId, messages);
      // The agent has a question that is only asked again.
      if (hasContent) returnToComposer(sessionId, unsent);
      onArrived();
    },
  };
  acpChatController
    .submitMessage(sessionId, message, callbacks)
    .catch((error: unknown) => {
      console.error('Failed to send a message:', error);
      callbacks.onFinish({ status: 'failed', message: getErrorMessage(error) });
    })
    // Whatever became of it: it stands in the conversation now, or waits above the text box.
    .finally(onArrived);
  return true;
}

/** Puts a message into the running turn; false when it has to wait for the next one. */
export async function steerSession(sessionId: string, submission: Submission): Promise<boolean> {
  if (!hasText(submission) || splitCommand(submission.msg)) return false;
  const runId = acpChatSessionStore.getSnapshot(sessionId)?.activeRunId;
  if (!runId) return false;
  const message = toMessage(submission);
  try {
    const { messageId } = await sendSteer(sessionId, message, runId);
    const taken = toQueued({ ...message, id: messageId });
    keepUntilTaken(sessionId, taken);
    // From a turn that ends meanwhile the message comes back as a part of the conversation.
    if (acpChatSessionStore.getSnapshot(sessionId)?.activeRunId === runId) {
      showSteered(sessionId, taken);
    }
    return true;
  } catch (error) {
    console.warn('Failed to steer ACP session:', error);
    return false;
  }
}

/** Answers false when nobody waits for the answer any more. */
export function answerElicitation(
  sessionId: string,
  id: string,
  content: ElicitationAnswer,
): boolean {
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  if (!snapshot?.session || snapshot.chatState === 'loadingConversation') return false;
  const isAnswered = submitElicitation(sessionId, id, content);
  if (!isAnswered) {
    console.warn('No pending ACP elicitation request found', { sessionId, elicitationId: id });
  }
  return isAnswered;
}

export async function updateSentMessage(
  sessionId: string,
  messageId: string,
  text: string,
  mode: 'edit' | 'fork',
  images: readonly MessageImage[],
): Promise<void> {
  let onArrived = () => {};
  const callbacks: SubmitCallbacks = {
    ...callbacksOf(sessionId),
    onEdited: (message) => (onArrived = keepUntilArrived(sessionId, toQueued(message))),
    onArrived: () => onArrived(),
    onUnsent: (unsent) => {
      returnToComposer(sessionId, unsent);
      // A reload would bring it back twice, and the turn may be followed for long.
      onArrived();
    },
  };
  // A fork is a chat of its own, which has no team yet.
  const context = mode === 'edit' && buildMessageContext({ sessionId, ask: isAsk(sessionId) });
  const full = context ? appendContextSection(text, context) : text;
  try {
    await acpChatController.updateMessage(sessionId, messageId, full, mode, images, callbacks);
  } catch (error) {
    console.error('Failed to edit message:', error);
    const outcome = { status: 'failed', message: getErrorMessage(error) } as const;
    outcomeListeners.get(sessionId)?.(outcome, true);
  } finally {
    // The new chat of a fork has just begun to keep it.
    await untilListsAreKept();
    onArrived();
  }
}
