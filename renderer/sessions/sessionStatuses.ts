import {
  type AppEventDetails,
  appEvents,
  listenAppEvent,
  sendAppEvent,
} from '../agent/appEvents.ts';
import { scheduledRuns } from '../agent/session/scheduledRuns.ts';
import { createStore } from '../lib/store.ts';

export interface SessionStatus {
  readonly streamState: AppEventDetails['session-status-update']['streamState'];
  /** The agent has finished since the session was last on the screen. */
  readonly hasUnreadActivity: boolean;
}

/** What the chats of this window do, by session. */
export const sessionStatuses = createStore<ReadonlyMap<string, SessionStatus>>(new Map());

function setStatus(sessionId: string, status: SessionStatus): void {
  sessionStatuses.set(new Map(sessionStatuses.get()).set(sessionId, status));
}

let shownId: string | null = null;

/** Tells which session is on the screen: its news are read as they come. */
export function showSessionStatus(sessionId: string | null): void {
  shownId = sessionId;
  const status = sessionId === null ? undefined : sessionStatuses.get().get(sessionId);
  if (sessionId && status?.hasUnreadActivity) {
    setStatus(sessionId, { ...status, hasUnreadActivity: false });
  }
}

/** Shows the runs of scheduled tasks like what a chat does. Returns the function that ends that. */
export function followScheduledRuns(): () => void {
  let known: ReadonlySet<string> = new Set();
  const tell = (sessionId: string, streamState: 'streaming' | 'idle') =>
    sendAppEvent(appEvents.SESSION_STATUS_UPDATE, { sessionId, streamState, messageCount: 0 });
  const follow = () => {
    const former = known;
    known = scheduledRuns.get();
    const begun = [...known].filter((id) => !former.has(id));
    for (const id of begun) tell(id, 'streaming');
    for (const id of former) if (!known.has(id)) tell(id, 'idle');
    if (begun.length > 0) sendAppEvent(appEvents.SESSIONS_CHANGED, 'new');
  };
  follow();
  return scheduledRuns.subscribe(follow);
}

/** Chats whose turn has not been seen to end: it may do so while a broken connection is renewed. */
const working = new Set<string>();

/** Returns the function that ends the following. */
export function followSessionStatuses(): () => void {
  return listenAppEvent(appEvents.SESSION_STATUS_UPDATE, ({ sessionId, streamState }) => {
    const known = sessionStatuses.get().get(sessionId);
    if (streamState === 'streaming') working.add(sessionId);
    const hasEnded = streamState === 'idle' && working.delete(sessionId);
    const hasUnreadActivity =
      sessionId !== shownId && (hasEnded || (known?.hasUnreadActivity ?? false));
    if (known?.streamState === streamState) return;
    setStatus(sessionId, { streamState, hasUnreadActivity });
    if (hasEnded) sendAppEvent(appEvents.SESSION_CONTINUED, { sessionId });
    // The session has a later time now, and perhaps a name.
    if (hasEnded || (known?.streamState === 'loading' && streamState === 'idle')) {
      sendAppEvent(appEvents.SESSIONS_CHANGED, 'latest');
    }
  });
}
