import { dequal } from 'dequal';
import { subscribeAcpReconnecting } from '../agent/connection/acpConnection.ts';
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import {
  acpGetSessionInfo,
  acpListOpenSessions,
  acpListRecentSessions,
  getSessionDisplayName,
  type Session,
  type SessionListItem,
} from '../agent/session/sessions.ts';
import { latestOnly } from '../lib/latestOnly.ts';
import { createStore } from '../lib/store.ts';

export const maxRecentSessions = 50;

const NEW_SESSION_LOOKS = 34;
const LOOK_PAUSE_MS = 300;

interface RecentSessions {
  readonly sessions: readonly SessionListItem[];
  /** True until the agent has answered for the first time. */
  readonly isLoading: boolean;
}

type SessionList = readonly SessionListItem[];

/** The latest sessions of the agent, with those that were archived lately, kept up to date by `followRecentSessions`. */
export const recentSessions = createStore<RecentSessions>({ sessions: [], isLoading: true });

const deleted = new Set<string>();
const ask = latestOnly();
let shownId: string | null = null;

/** Archived sessions take no place of others. */
function withinLimit(list: SessionList): SessionList {
  let open = 0;
  return list.filter(({ archivedAt }) => archivedAt || ++open <= maxRecentSessions);
}

async function listSessions(): Promise<SessionList> {
  const latest = await acpListRecentSessions(maxRecentSessions);
  const archived = latest.filter(({ archivedAt }) => archivedAt);
  if (archived.length === 0 || latest.length < maxRecentSessions) return latest;
  return [...(await acpListOpenSessions(maxRecentSessions)), ...archived];
}

function addRecentSession(list: SessionList, item: SessionListItem): SessionList {
  if (list.some(({ id }) => id === item.id)) return list;
  return withinLimit([item, ...list]);
}

/** Sessions just made stay in front until the agent lists them. */
function mergeRecentSessions(previous: SessionList, fetched: SessionList): SessionList {
  const listed = new Set(fetched.map(({ id }) => id));
  const unlisted = previous.filter(({ id, messageCount }) => messageCount === 0 && !listed.has(id));
  return withinLimit([...unlisted, ...fetched]);
}

function toRecentSessionItem(session: Session): SessionListItem {
  return {
    id: session.id,
    name: getSessionDisplayName(session),
    workingDir: session.working_dir,
    updatedAt: session.updated_at,
    messageCount: session.message_count,
    lastMessageAt: session.last_message_at,
    createdAt: session.created_at,
    archivedAt: session.archived_at,
    projectId: session.project_id,
    providerId: session.provider_name,
    modelId: session.model_config?.model_name,
    userSetName: session.user_set_name,
    hasRecipe: Boolean(session.recipe),
    sessionType: session.session_type,
  };
}

function setSessions(list: SessionList): void {
  const sessions = list.filter(({ id }) => !deleted.has(id));
  const known = recentSessions.get();
  if (known.isLoading || !dequal(known.sessions, sessions)) {
    recentSessions.set({ sessions, isLoading: false });
  }
}

/** The session on the screen is listed, however old it is. */
async function withShownSession(list: SessionList): Promise<SessionList> {
  if (!shownId || list.some(({ id }) => id === shownId)) return list;
  try {
    return addRecentSession(list, await acpGetSessionInfo(shownId));
  } catch (error) {
    console.error('Failed to fetch active session:', error);
    return list;
  }
}

/** Asks the agent again; of several answers only that to the latest question counts. */
export async function fetchRecentSessions(keepNew = false): Promise<void> {
  const isLatest = ask();
  try {
    const fetched = await withShownSession(await listSessions());
    if (!isLatest()) return;
    setSessions(keepNew ? mergeRecentSessions(recentSessions.get().sessions, fetched) : fetched);
  } catch (error) {
    console.error('Failed to fetch sessions:', error);
  }
}

export function showRecentSession(sessionId: string | null): void {
  shownId = sessionId;
  const { sessions, isLoading } = recentSessions.get();
  const isListed = sessions.some(({ id }) => id === sessionId);
  if (sessionId && !isListed && !isLoading) void fetchRecentSessions(true);
}

/** A session just made may take a moment to be listed, and longer to get its name. */
async function followNewSession(stopped: AbortSignal): Promise<void> {
  for (let looks = 0; looks < NEW_SESSION_LOOKS && !stopped.aborted; looks += 1) {
    await fetchRecentSessions(true);
    await new Promise((resolve) => setTimeout(resolve, LOOK_PAUSE_MS));
  }
}

/** Keeps the list in step with what this and the other windows do. Returns what ends that. */
export function followRecentSessions(): () => void {
  const stopped = new AbortController();
  let isLooking = false;
  const stops = [
    listenAppEvent(appEvents.SESSION_CREATED, (detail) => {
      const { sessions } = recentSessions.get();
      if (detail?.session) {
        setSessions(addRecentSession(sessions, toRecentSessionItem(detail.session)));
      }
      if (isLooking) return;
      isLooking = true;
      void followNewSession(stopped.signal).finally(() => (isLooking = false));
    }),
    listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => {
      deleted.add(sessionId);
      setSessions(recentSessions.get().sessions);
      void fetchRecentSessions();
    }),
    listenAppEvent(appEvents.SESSION_RENAMED, ({ sessionId, newName }) => {
      const { sessions } = recentSessions.get();
      setSessions(
        sessions.map((item) => (item.id === sessionId ? { ...item, name: newName } : item)),
      );
      // An answer on its way may still hold the old name.
      void fetchRecentSessions(true);
    }),
    listenAppEvent(appEvents.SESSIONS_CHANGED, () => void fetchRecentSessions(true)),
    subscribeAcpReconnecting((isReconnecting) => {
      if (!isReconnecting) void fetchRecentSessions(true);
    }),
  ];
  void fetchRecentSessions();
  return () => {
    stopped.abort();
    stops.forEach((stop) => stop());
  };
}
