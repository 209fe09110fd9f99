import type { SessionListItem } from '../agent/session/sessions.ts';
import { useStore } from '../lib/store.ts';
import { SessionIndicators } from '../shell/navigation/SessionIndicators.tsx';
import { type SessionStatus, sessionStatuses, statusOf } from './sessionStatuses.ts';

/** The mark of a session, or of several: the most important of them all. */
export function StatusMark({ statuses }: { statuses: readonly SessionStatus[] }) {
  return (
    <SessionIndicators
      isWaiting={statuses.some(({ streamState }) => streamState === 'waiting')}
      isStreaming={statuses.some(({ streamState }) => streamState === 'streaming')}
      hasUnread={statuses.some(({ hasUnreadActivity }) => hasUnreadActivity)}
      hasError={statuses.some(
        ({ streamState, hasUnreadFailure }) => streamState === 'error' || hasUnreadFailure,
      )}
    />
  );
}

/** The mark for sessions whose rows are folded away. */
export function UnseenSessions({ sessions }: { sessions: readonly SessionListItem[] }) {
  const known = useStore(sessionStatuses);
  return <StatusMark statuses={sessions.flatMap((session) => statusOf(session, known) ?? [])} />;
}
