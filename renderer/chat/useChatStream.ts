import { useEffect, useEffectEvent, useLayoutEffect, useMemo } from 'react';
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { desktopBridge } from '../agent/bridge.ts';
import { acpChatController, type SubmitOutcome } from '../agent/conversation/chatController.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../agent/conversation/chatSessionStore.ts';
import type { ToolNotification } from '../agent/conversation/snapshot.ts';
import type { MessageImage } from '../agent/message.ts';
import type { Session } from '../agent/session/sessions.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { showErrorToast } from '../shell/toasts/toasts.ts';
import {
  answerElicitation,
  followOutcomes,
  type ElicitationAnswer,
  steerSession,
  type Submission,
  submitToSession,
  updateSentMessage,
} from './chatActions.ts';
import { useSettledSession } from '../agent/conversation/liveSession.ts';

const chatNotificationMessages = defineMessages({
  title: {
    id: 'chat.notification.taskComplete.title',
    defaultMessage: 'Nimbrel finished the task.',
  },
  body: {
    id: 'chat.notification.taskComplete.body',
    defaultMessage: 'Click here to bring Nimbrel back into focus.',
  },
  notSent: { id: 'chat.couldNotSendMessage', defaultMessage: "Couldn't send message" },
  notEdited: { id: 'chat.couldNotEditMessage', defaultMessage: 'Failed to edit message' },
  notAnswered: { id: 'chat.answerIncomplete', defaultMessage: 'The answer did not arrive in full' },
});

/** Tells the user who has turned to another program that the task is done. */
async function notifyAway(notification: { title: string; body: string }): Promise<void> {
  try {
    const [isWanted, isSeen] = await Promise.all([
      desktopBridge.getSetting('enableNotifications'),
      desktopBridge.isAnyWindowFocused(),
    ]);
    if (isWanted && !isSeen) desktopBridge.showNotification(notification);
  } catch (error) {
    console.warn('Failed to show task completion notification:', error);
  }
}

type NotificationsById = ReadonlyMap<string, readonly ToolNotification[]>;

/** The notifications of each tool call. Lists that got nothing new stay the same objects. */
function groupNotifications(
  notifications: readonly ToolNotification[],
  before: NotificationsById,
): NotificationsById {
  const groups = Map.groupBy(notifications, (notification) => notification.request_id);
  return new Map(
    [...groups].map(([id, group]) => {
      const known = before.get(id);
      return [id, known?.length === group.length && known.at(-1) === group.at(-1) ? known : group];
    }),
  );
}

const noNotifications: NotificationsById = new Map();

function useNotifications(notifications: readonly ToolNotification[] | undefined) {
  const group = useMemo(() => {
    let shown = noNotifications;
    return (next: readonly ToolNotification[]) => (shown = groupNotifications(next, shown));
  }, []);
  return useMemo(
    () => (notifications?.length ? group(notifications) : noNotifications),
    [notifications, group],
  );
}

function changeSession(sessionId: string, change: (session: Session) => Session): void {
  const session = acpChatSessionStore.getSnapshot(sessionId)?.session;
  if (session) acpChatSessionActions.setSessionMetadata(sessionId, change(session));
}

/** They stay the same functions as long as the session is shown. */
function createActions(sessionId: string) {
  return {
    handleSubmit: (submission: Submission) => submitToSession(sessionId, submission),
    onSteerQueuedMessage: (submission: Submission) => steerSession(sessionId, submission),
    submitElicitationResponse: async (id: string, content: ElicitationAnswer) =>
      answerElicitation(sessionId, id, content),
    stopStreaming: () => acpChatController.stop(sessionId),
    retrySessionLoad: () => void acpChatController.loadSession(sessionId),
    refreshSession: () => void acpChatController.restoreSession(sessionId),
    updateSession: (change: (session: Session) => Session) => changeSession(sessionId, change),
    onMessageUpdate: (
      messageId: string,
      text: string,
      mode: 'edit' | 'fork',
      images: readonly MessageImage[],
    ) => void updateSentMessage(sessionId, messageId, text, mode, images),
  };
}

/** A session as its screen needs it: what it holds, and what can be done with it. */
export function useChatStream(sessionId: string) {
  const { formatMessage } = useIntl();
  const snapshot = useSettledSession(sessionId);
  const notifications = useNotifications(snapshot?.notifications);

  const finish = useEffectEvent((outcome: SubmitOutcome, isEdit: boolean) => {
    if (outcome.status === 'completed') {
      void notifyAway({
        title: formatMessage(chatNotificationMessages.title),
        body: formatMessage(chatNotificationMessages.body),
      });
    } else if (outcome.message) {
      showErrorToast({
        title: formatMessage(
          isEdit
            ? chatNotificationMessages.notEdited
            : outcome.hasArrived
              ? chatNotificationMessages.notAnswered
              : chatNotificationMessages.notSent,
        ),
        msg: outcome.message,
      });
    }
  });
  useEffect(
    () => followOutcomes(sessionId, (outcome, isEdit = false) => finish(outcome, isEdit)),
    [sessionId],
  );

  // The agent reads the conversation while its empty view is painted.
  useLayoutEffect(() => void acpChatController.loadSession(sessionId), [sessionId]);

  useEffect(() => {
    return listenAppEvent(appEvents.SESSION_RENAMED, (renamed) => {
      const session = acpChatSessionStore.getSnapshot(sessionId)?.session;
      if (renamed.sessionId !== sessionId || !session) return;
      const { newName: name, userInitiated } = renamed;
      if (name === session.name && !userInitiated) return;
      acpChatSessionActions.setSessionMetadata(sessionId, {
        ...session,
        name,
        ...(userInitiated && { user_set_name: true }),
      });
    });
  }, [sessionId]);

  const actions = useMemo(() => createActions(sessionId), [sessionId]);
  return {
    session: snapshot?.session,
    messages: snapshot?.messages ?? [],
    chatState: snapshot?.chatState ?? 'loadingConversation',
    progressMessage: snapshot?.progressMessage,
    sessionLoadError: snapshot?.sessionLoadError,
    notifications,
    activeRunId: snapshot?.activeRunId ?? null,
    /** What the page of an extension asks belongs to no turn. */
    isInTurn: Boolean(snapshot?.activePromptAttemptId),
    ...actions,
  };
}
