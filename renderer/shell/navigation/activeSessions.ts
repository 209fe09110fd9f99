import { keepAsWords } from '../../../shared/skillSections.ts';
import { appEvents, type InitialMessage, listenAppEvent } from '../../agent/appEvents.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { isBusy } from '../../agent/conversation/promptAttempts.ts';
import type { Session, SessionListItem } from '../../agent/session/sessions.ts';
import { createStore } from '../../lib/store.ts';
import { confirmDiscarding } from '../dialogs/messageBox.ts';
import { hasUnsavedEdits, isTypedIn } from './unsavedEdits.ts';

/** A chat that this window keeps loaded. */
export interface ActiveSession {
  sessionId: string;
  initialMessage?: InitialMessage | undefined;
  /** The first message waits in the composer instead of being sent. */
  noAutoSubmit?: boolean | undefined;
}

const MAX_ACTIVE_SESSIONS = 10;
const DAY_MS = 24 * 60 * 60 * 1000;

/** The oldest comes first. */
export const activeSessions = createStore<readonly ActiveSession[]>([]);

/** The chats with messages that wait for the agent; only a loaded chat sends them. */
const withQueue = new Set<string>();

export function noteQueue(sessionId: string, hasMessages: boolean): void {
  if (hasMessages) withQueue.add(sessionId);
  else withQueue.delete(sessionId);
}

/** Nobody else would end what the chat has begun: edit, send, or tell when the agent has finished. */
function isNeeded({ sessionId, initialMessage, noAutoSubmit }: ActiveSession): boolean {
  if (isTypedIn(sessionId) || withQueue.has(sessionId)) return true;
  if (initialMessage && !noAutoSubmit) return true;
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  return snapshot !== undefined && isBusy(snapshot);
}

/** A session that is loaded already only moves to the end; its own first message stays. */
function withActiveSession(
  list: readonly ActiveSession[],
  added: ActiveSession,
): readonly ActiveSession[] {
  const known = list.find((entry) => entry.sessionId === added.sessionId);
  const others = list.filter((entry) => entry !== known);
  // A chat that is needed stays, also beyond the limit.
  const dropped = others
    .filter((entry) => !isNeeded(entry))
    .slice(0, Math.max(others.length + 1 - MAX_ACTIVE_SESSIONS, 0));
  return [...others.filter((entry) => !dropped.includes(entry)), known ?? added];
}

function dropActiveSession(sessionId: string): void {
  activeSessions.set(activeSessions.get().filter((entry) => entry.sessionId !== sessionId));
}

/** The view of a deleted chat goes with its edits only when the user agrees; true if it went. */
export async function askToDropDeletedChat(sessionId: string): Promise<boolean> {
  const isConfirmed = await confirmDiscarding('对话已删除，但其中还有文件尚未保存。');
  if (isConfirmed) dropActiveSession(sessionId);
  return isConfirmed;
}

/** Keeps the list in step with what the screens tell. Returns the function that ends that. */
export function followActiveSessions(): () => void {
  // The address may name a deleted session a moment longer; that must not bring it back.
  const deleted = new Set<string>();
  const stops = [
    listenAppEvent(appEvents.ADD_ACTIVE_SESSION, (session) => {
      if (deleted.has(session.sessionId)) return;
      activeSessions.set(withActiveSession(activeSessions.get(), session));
    }),
    listenAppEvent(appEvents.CLEAR_INITIAL_MESSAGE, ({ sessionId }) =>
      activeSessions.set(
        activeSessions
          .get()
          .map((entry) =>
            entry.sessionId === sessionId ? { ...entry, initialMessage: undefined } : entry,
          ),
      ),
    ),
    listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => {
      deleted.add(sessionId);
      if (!hasUnsavedEdits(sessionId)) dropActiveSession(sessionId);
    }),
  ];
  return () => stops.forEach((stop) => stop());
}

/** What a new session starts with: the message handed over, else its recipe's prompt. */
export function resolveSessionInitialMessage(
  session: Pick<Session, 'recipe'>,
  message?: InitialMessage,
): InitialMessage | undefined {
  const prompt = session.recipe?.prompt;
  return message ?? (prompt ? { msg: keepAsWords(prompt), images: [], foreign: true } : undefined);
}

/**
 * True for a session that was opened and never used. A young one may be open in another window, or
 * belong to an app or a spoken conversation, which write no messages at first.
 */
export function isAbandonedSession(item: SessionListItem, now: number): boolean {
  if (item.messageCount > 0 || item.userSetName || item.hasRecipe) return false;
  return now - Date.parse(item.createdAt) > DAY_MS;
}
