import { CircleAlert, MessageCircleQuestionMark } from 'lucide-react';
import { memo } from 'react';
import { defineMessages, useIntl } from '../i18n.ts';
import { Spinner } from '../ui/Spinner.tsx';

const sessionIndicatorMessages = defineMessages({
  error: { id: 'sessionIndicators.error', defaultMessage: 'Session encountered an error' },
  waiting: { id: 'sessionIndicators.waiting', defaultMessage: 'Waiting for you' },
  streaming: { id: 'sessionIndicators.streaming', defaultMessage: 'Streaming' },
  newActivity: { id: 'sessionIndicators.newActivity', defaultMessage: 'Has new activity' },
});

interface SessionIndicatorsProps {
  isWaiting: boolean;
  isStreaming: boolean;
  hasUnread: boolean;
  hasError: boolean;
}

const marks = {
  error: <CircleAlert className="size-3.5 text-text-danger" strokeWidth={2} aria-hidden />,
  waiting: (
    <MessageCircleQuestionMark className="size-3.5 text-text-warning" strokeWidth={2} aria-hidden />
  ),
  streaming: <Spinner className="size-3 text-text-info" />,
  newActivity: <span className="size-2 rounded-full bg-background-success" />,
};

/** What goes on in a session, as a mark in its row. Only the most important is shown. */
export const SessionIndicators = memo(function SessionIndicators({
  isWaiting,
  isStreaming,
  hasUnread,
  hasError,
}: SessionIndicatorsProps) {
  const { formatMessage } = useIntl();
  const mark =
    (hasError && 'error') ||
    (isWaiting && 'waiting') ||
    (isStreaming && 'streaming') ||
    (hasUnread && 'newActivity');
  if (!mark) return null;
  const label = formatMessage(sessionIndicatorMessages[mark]);
  return (
    <span title={label} className="grid size-4 place-items-center">
      {marks[mark]}
      <span className="sr-only">{label}</span>
    </span>
  );
});
