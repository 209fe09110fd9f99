import {
  type AppEventDetails,
  appEvents,
  listenAppEvent,
  sendAppEvent,
} from '../agent/appEvents.ts';
import { desktopBridge } from '../agent/bridge.ts';
import { acpChatController } from '../agent/conversation/chatController.ts';
import { acpChatSessionStore } from '../agent/conversation/chatSessionStore.ts';
import { acpListRecentSessions } from '../agent/session/sessions.ts';
import { fetchRecentSessions, maxRecentSessions } from './recentSessions.ts';
import { expectUnreadFailure } from './sessionStatuses.ts';

const {
  SESSION_CONTINUED,
  SESSION_CREATED,
  SESSION_DELETED,
  SESSION_RENAMED,
  SESSIONS_CHANGED,
  TURN_BEGUN,
} = appEvents;

type News =
  | { change: AppEventDetails['sessions-changed'] }
  | { continued: string; isCutOff?: true | undefined }
  /** Without a new name the session was deleted. */
  | { sessionId: string; newName?: string; userInitiated?: boolean };

const runsElsewhere = (id: string) =>
  acpChatSessionStore.getSnapshot(id)?.session?.runs_elsewhere === true;

/** Nobody tells any more how the turns of a window ended that has closed. */
async function followClosedWindow(): Promise<void> {
  const sessions = await acpListRecentSessions(maxRecentSessions);
  void fetchRecentSessions(true);
  for (const { id: sessionId, isCutOff } of sessions) {
    if (!isCutOff && !runsElsewhere(sessionId)) continue;
    expectUnreadFailure(sessionId);
    // The first window that loads it takes the mark away by which others would find it. To be told
    // before: a load counts as work, after whose end they would hear it again.
    if (isCutOff) sendAppEvent(SESSION_CONTINUED, { sessionId, isCutOff });
    acpChatController.catchUp(sessionId);
  }
}

/** Makes what happens to sessions in one window an event in all of them. Returns what ends that. */
export function shareSessionEvents(): () => void {
  const windows = new BroadcastChannel('orvane-sessions');
  let isHeard = false;
  const tell = (news: News) => {
    if (!isHeard) windows.postMessage(news);
  };
  windows.addEventListener('message', ({ data }: MessageEvent<News>) => {
    isHeard = true;
    if ('continued' in data) {
      if (data.isCutOff) expectUnreadFailure(data.continued);
      acpChatController.catchUp(data.continued);
    } else if ('change' in data) sendAppEvent(SESSIONS_CHANGED, data.change);
    else if (data.newName === undefined) sendAppEvent(SESSION_DELETED, data);
    else sendAppEvent(SESSION_RENAMED, { ...data, newName: data.newName });
    isHeard = false;
  });
  const stops = [
    desktopBridge.on('agent-server-ended', () => void followClosedWindow().catch(() => undefined)),
    // The other windows show the question, and that its answer is not finished.
    listenAppEvent(TURN_BEGUN, ({ sessionId }) => tell({ continued: sessionId })),
    listenAppEvent(SESSION_CONTINUED, ({ sessionId, isCutOff }) => {
      tell({ continued: sessionId, isCutOff });
      // The agent still ends a turn that was stopped; who loads it now finds it at work.
      if (!isHeard && acpChatController.isWorking(sessionId))
        acpChatController.afterWork(sessionId, () => tell({ continued: sessionId }));
    }),
    listenAppEvent(SESSION_DELETED, ({ sessionId }) => tell({ sessionId })),
    listenAppEvent(SESSION_RENAMED, tell),
    listenAppEvent(SESSION_CREATED, () => tell({ change: 'new' })),
    listenAppEvent(SESSIONS_CHANGED, (change) => tell({ change })),
  ];
  return () => {
    windows.close();
    stops.forEach((stop) => stop());
  };
}
