import { CircleAlert } from 'lucide-react';
import type { SystemNotificationPart } from '../../agent/message.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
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

/** Says why a turn has no answer. */
export function FailureNotice({ notification, sessionId }: FailureNoticeProps) {
  const { formatMessage } = useIntl();
  if (notification.notificationType === 'creditsExhausted')
    return <CreditsNotice notification={notification} sessionId={sessionId} />;
  return (
    <section className="flex flex-wrap items-start gap-x-2.5 gap-y-2 rounded-lg border border-border-danger/55 px-3 py-2.5 text-sm">
      <CircleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-text-danger" />
      <div className="min-w-60 flex-1">
        <b>{formatMessage(failureMessages.title)}</b>
        <p className="text-pretty wrap-anywhere text-text-secondary">{notification.msg}</p>
      </div>
      <FailureActions sessionId={sessionId} isOfModel={notification.failure === 'model'} />
    </section>
  );
}
