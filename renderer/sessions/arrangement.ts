import type { SessionListItem } from '../agent/session/sessions.ts';
import {
  changeSidebarState,
  dirDisplayName,
  sessionGroupId,
  type SidebarState,
} from './sidebarState.ts';
import { isFolderGroup } from './sidebarGroups.ts';

/** What the user can change about the sidebar's arrangement of sessions. */

const without = (list: readonly string[], gone: readonly string[]): string[] =>
  list.filter((id) => !gone.includes(id));

const marked = (list: readonly string[], id: string, isMarked: boolean): string[] =>
  isMarked ? [...without(list, [id]), id] : without(list, [id]);

export function pinSession(id: string, pinned: boolean): void {
  changeSidebarState((state) => ({
    ...state,
    pinnedSessions: marked(state.pinnedSessions, id, pinned),
  }));
}

export function pinGroup(id: string, pinned: boolean): void {
  changeSidebarState((state) => ({
    ...state,
    pinnedGroups: marked(state.pinnedGroups, id, pinned),
  }));
}

export function moveSession(sessionId: string, groupId: string): void {
  changeSidebarState((state) => ({
    ...state,
    sessionGroups: { ...state.sessionGroups, [sessionId]: groupId },
  }));
}

export function nameGroup(id: string, name: string): void {
  changeSidebarState((state) => ({ ...state, groupNames: { ...state.groupNames, [id]: name } }));
}

const entriesExcept = (
  map: Readonly<Record<string, string>>,
  isGone: (key: string, value: string) => boolean,
): Record<string, string> =>
  Object.fromEntries(Object.entries(map).filter(([key, value]) => !isGone(key, value)));

/** The sessions of a removed group return to the groups of their folders. */
export function removeGroup(id: string): void {
  changeSidebarState((state) => ({
    ...state,
    groupNames: entriesExcept(state.groupNames, (group) => group === id),
    sessionGroups: entriesExcept(state.sessionGroups, (_session, group) => group === id),
  }));
}

/** The folder of an archived session gets a name, so that it stays listed without sessions. */
function withGroupName(
  names: SidebarState['groupNames'],
  groupId: string,
): SidebarState['groupNames'] {
  if (!isFolderGroup(groupId) || names[groupId]) return names;
  return { ...names, [groupId]: dirDisplayName(groupId) };
}

export function markArchived(sessions: readonly SessionListItem[]): void {
  changeSidebarState((state) => ({
    ...state,
    archivedSessions: [...new Set([...state.archivedSessions, ...sessions.map(({ id }) => id)])],
    groupNames: sessions.reduce(
      (names, session) => withGroupName(names, sessionGroupId(session, state)),
      state.groupNames,
    ),
  }));
}

export function unmarkArchived(sessionId: string): void {
  changeSidebarState((state) => ({
    ...state,
    archivedSessions: without(state.archivedSessions, [sessionId]),
  }));
}
