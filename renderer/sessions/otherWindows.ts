import { appEvents, listenAppEvent, sendAppEvent } from '../agent/appEvents.ts';

const { SESSION_CREATED, SESSION_DELETED, SESSION_RENAMED, SESSIONS_CHANGED } = appEvents;

interface News {
  sessionId?: string;
  /** Without one the session was deleted. */
  newName?: string;
  userInitiated?: boolean;
  /** Without any session: whether there is a new one, or only something changed. */
  hasNew?: boolean;
}

/**
 * What happens to the sessions in one window is an event in every window. Returns the function that
 * ends that.
 */
export function shareSessionEvents(): () => void {
  const windows = new BroadcastChannel('orvane-sessions');
  let isHeard = false;
  const tell = (news: News) => {
    if (!isHeard) windows.postMessage(news);
  };
  windows.addEventListener('message', ({ data }: MessageEvent<News>) => {
    const { sessionId, newName, hasNew = false, ...rest } = data;
    isHeard = true;
    if (!sessionId) sendAppEvent(SESSIONS_CHANGED, { hasNew });
    else if (newName === undefined) sendAppEvent(SESSION_DELETED, { sessionId });
    else sendAppEvent(SESSION_RENAMED, { sessionId, newName, ...rest });
    isHeard = false;
  });
  const stops = [
    listenAppEvent(SESSION_DELETED, ({ sessionId }) => tell({ sessionId })),
    listenAppEvent(SESSION_RENAMED, tell),
    listenAppEvent(SESSION_CREATED, () => tell({ hasNew: true })),
    listenAppEvent(SESSIONS_CHANGED, () => tell({})),
  ];
  return () => {
    windows.close();
    stops.forEach((stop) => stop());
  };
}
