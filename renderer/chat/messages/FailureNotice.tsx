/*
 * Shows why an answer failed, under a general title with the message of the notification as its
 * text. Exhausted credits go to CreditsNotice instead, which has its own title and ways to pay.
 */
import type { SystemNotificationPart } from '../../agent/message.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { AnswerNotice } from './AnswerNotice.tsx';
import { CreditsNotice } from './CreditsNotice.tsx';
import { FailureActions } from './FailureActions.tsx';

const failureMessages = defineMessages({
  title: { id: 'chat.answerIncomplete', defaultMessage: 'The answer did not arrive in full' },
});

interface FailureNoticeProps {
  notification: SystemNotificationPart;
  /** Undefined for a chat that can only be looked at. */
  sessionId: string | undefined;
}

export function FailureNotice({ notification, sessionId }: FailureNoticeProps) {
  const { formatMessage } = useIntl();
  if (notification.notificationType === 'creditsExhausted')
    return <CreditsNotice notification={notification} sessionId={sessionId} />;
  // Switching models is offered only when the model itself failed; editing the latest message does
  // not depend on that.
  return (
    <AnswerNotice title={formatMessage(failureMessages.title)} text={notification.msg}>
      <FailureActions sessionId={sessionId} isOfModel={notification.failure === 'model'} />
    </AnswerNotice>
  );
}
