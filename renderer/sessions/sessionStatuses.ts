import {
  type AppEventDetails,
  appEvents,
  listenAppEvent,
  sendAppEvent,
} from '../agent/appEvents.ts';
import { scheduledRuns } from '../agent/session/scheduledRuns.ts';
import type { SessionListItem } from '../agent/session/sessions.ts';
import { createStore } from '../lib/store.ts';

export interface SessionStatus {
  readonly streamState: AppEventDetails['session-status-update']['streamState'];
  /** The agent has finished since the session was last on the screen. */
  readonly hasUnreadActivity: boolean;
  /** What nobody has read yet is a failure. */
  readonly hasUnreadFailure: boolean;
}

/** What the chats of this window do, by session. */
export const sessionStatuses = createStore<ReadonlyMap<string, SessionStatus>>(new Map());

function setStatus(sessionId: string, status: SessionStatus): void {
  sessionStatuses.set(new Map(sessionStatuses.get()).set(sessionId, status));
}

let shownId: string | null = null;

const unreadFailure: SessionStatus = {
  streamState: 'idle',
  hasUnreadActivity: true,
  hasUnreadFailure: true,
};

export function statusOf(
  { id, isCutOff, hasFailed }: SessionListItem,
  known: ReadonlyMap<string, SessionStatus>,
): SessionStatus | undefined {
  const status = known.get(id);
  const isUnread = isCutOff ? id !== shownId : hasFailed && status?.hasUnreadActivity;
  return isUnread ? unreadFailure : status;
}

/** Tells which session is on the screen: its news are read as they come. */
export function showSessionStatus(sessionId: string | null): void {
  shownId = sessionId;
  const status = sessionId === null ? undefined : sessionStatuses.get().get(sessionId);
  if (sessionId && status?.hasUnreadActivity) {
    setStatus(sessionId, { ...status, hasUnreadActivity: false, hasUnreadFailure: false });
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

const WORKING_KEY = 'orvane-working-chats';

/** Chats whose turn has not been seen to end, as it may while the connection or page is renewed. */
const working = new Set<string>();

/** Tells whether this is news. */
function noteWork(sessionId: string, isWorking: boolean): boolean {
  if (working.has(sessionId) === isWorking) return false;
  if (isWorking) working.add(sessionId);
  else working.delete(sessionId);
  sessionStorage.setItem(WORKING_KEY, [...working].join(' '));
  return true;
}

/** The agent has gone on without this page; only a loaded chat tells what it does or asks. */
function resumeWork(): void {
  const ids = sessionStorage.getItem(WORKING_KEY)?.split(' ').filter(Boolean) ?? [];
  for (const sessionId of ids) {
    working.add(sessionId);
    sendAppEvent(appEvents.ADD_ACTIVE_SESSION, { sessionId });
  }
}

/** Chats whose failure nobody has read, should their next load show one. */
const leftBehind = new Set<string>();

/** To be called before a chat is loaded anew because a window has closed that may have been at it. */
export function expectUnreadFailure(sessionId: string): void {
  leftBehind.add(sessionId);
}

export function followSessionStatuses(): () => void {
  resumeWork();
  const stopDeleted = listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => {
    noteWork(sessionId, false);
  });
  const stop = listenAppEvent(appEvents.SESSION_STATUS_UPDATE, (update) => {
    const { sessionId, streamState, hasFailed = false } = update;
    const known = sessionStatuses.get().get(sessionId);
    if (streamState === 'streaming') noteWork(sessionId, true);
    const hasEnded = streamState === 'idle' && noteWork(sessionId, false);
    const isNewFailure = streamState === 'idle' && leftBehind.delete(sessionId) && hasFailed;
    const hasUnreadActivity =
      sessionId !== shownId && (hasEnded || isNewFailure || (known?.hasUnreadActivity ?? false));
    const hasUnreadFailure = hasUnreadActivity && hasFailed;
    const isKnown =
      known?.streamState === streamState && known.hasUnreadFailure === hasUnreadFailure;
    if (isKnown) return;
    setStatus(sessionId, { streamState, hasUnreadActivity, hasUnreadFailure });
    if (hasEnded) sendAppEvent(appEvents.SESSION_CONTINUED, { sessionId });
    // The session has a later time now, and perhaps a name.
    if (hasEnded || (known?.streamState === 'loading' && streamState === 'idle')) {
      sendAppEvent(appEvents.SESSIONS_CHANGED, 'latest');
    }
  });
  return () => {
    stopDeleted();
    stop();
  };
}
