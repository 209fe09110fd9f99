import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { acpChatSessionActions } from '../agent/conversation/chatSessionStore.ts';
import { cancelSessionElicitations } from '../agent/decisions/elicitations.ts';
import { cancelSessionPermissions } from '../agent/decisions/permissions.ts';
import { moveSession } from './arrangement.ts';
import { shareSessionEvents } from './otherWindows.ts';
import { followRecentSessions } from './recentSessions.ts';
import { reportRunningTasks } from './runningTasks.ts';
import { followScheduledRuns, followSessionStatuses } from './sessionStatuses.ts';

/** Nobody can answer what a deleted session still asks. */
function forgetSession(sessionId: string): void {
  cancelSessionPermissions(sessionId);
  cancelSessionElicitations(sessionId);
  acpChatSessionActions.deleteSnapshot(sessionId);
}

/** Keeps what the window knows of sessions up to date. Returns the function that ends that. */
export function followSessions(): () => void {
  const stops = [
    shareSessionEvents(),
    followRecentSessions(),
    followSessionStatuses(),
    reportRunningTasks(),
    followScheduledRuns(),
    listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => forgetSession(sessionId)),
    listenAppEvent(appEvents.SESSION_CREATED, (detail) => {
      const { session, sidebarGroupId } = detail ?? {};
      if (session?.id && sidebarGroupId) moveSession(session.id, sidebarGroupId);
    }),
  ];
  return () => stops.forEach((stop) => stop());
}
