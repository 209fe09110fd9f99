import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../../agent/conversation/chatSessionStore.ts';
import { acpUpdateSessionWorkingDir } from '../../agent/session/sessions.ts';

const sessionNow = (sessionId: string) => acpChatSessionStore.getSnapshot(sessionId)?.session;

/** Has the agent work in another folder from now on. */
export async function moveSession(sessionId: string, directory: string): Promise<void> {
  if (!sessionNow(sessionId)) {
    throw new Error('Cannot update working directory before ACP session is loaded');
  }
  // The agent hears of it first: a session that it does not know cannot be moved.
  await acpUpdateSessionWorkingDir(sessionId, directory);
  const session = sessionNow(sessionId);
  if (session) {
    acpChatSessionActions.setSessionMetadata(sessionId, { ...session, working_dir: directory });
  }
  sendAppEvent(appEvents.SESSION_CONTINUED, { sessionId });
}
