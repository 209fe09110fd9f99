import type { SessionListItem } from '../agent/session/sessions.ts';
import { useStore } from '../lib/store.ts';
import { SessionIndicators } from '../shell/navigation/SessionIndicators.tsx';
import { sessionStatuses } from './sessionStatuses.ts';

/** The mark of sessions whose rows are folded away: the most important of them all. */
export function UnseenSessions({ sessions }: { sessions: readonly SessionListItem[] }) {
  const known = useStore(sessionStatuses);
  const statuses = sessions.flatMap(({ id }) => known.get(id) ?? []);
  return (
    <SessionIndicators
      isWaiting={statuses.some(({ streamState }) => streamState === 'waiting')}
      isStreaming={statuses.some(({ streamState }) => streamState === 'streaming')}
      hasUnread={statuses.some(({ hasUnreadActivity }) => hasUnreadActivity)}
      hasError={statuses.some(({ streamState }) => streamState === 'error')}
    />
  );
}
