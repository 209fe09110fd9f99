import type { SessionListItem } from '../agent/session/sessions.ts';
import {
  dirDisplayName,
  dirParentAndName,
  folderGroupId,
  isTaskWorkspaceDir,
  noProjectGroupId,
  normalizeDirPath,
  sessionActivityTime,
  sessionGroupId,
  type SidebarState,
} from './sidebarState.ts';
import type { SessionFilter } from '../shell/navigation/navigation.ts';

export interface SidebarGroup {
  /** `:no-project`, `custom:<uuid>` for a group of the user's own making, else a folder. */
  readonly id: string;
  readonly label: string;
  readonly pinned: boolean;
  readonly isCustom: boolean;
  /** They stand in the order shown. */
  readonly sessions: readonly SessionListItem[];
}

const CUSTOM = 'custom:';
const WEEK_DAYS = 7;

export const newCustomGroupId = (): string => CUSTOM + crypto.randomUUID();

const isCustomGroup = (id: string): boolean => id.startsWith(CUSTOM);

export const isFolderGroup = (id: string): boolean => id !== noProjectGroupId && !isCustomGroup(id);

function nameOf(id: string, { groupNames }: SidebarState): string {
  return (Object.hasOwn(groupNames, id) && groupNames[id]) || '';
}

export const isArchived = (session: SessionListItem, state: SidebarState): boolean =>
  Boolean(session.archivedAt) || state.archivedSessions.includes(session.id);

/** A session without a time of its own counts as the oldest. */
const timeOf = (session: SessionListItem): number => Date.parse(sessionActivityTime(session)) || 0;

/** The sessions of a group that was removed return to that of their folder. */
function shownGroupId(session: SessionListItem, state: SidebarState): string {
  const id = sessionGroupId(session, state);
  if (!isCustomGroup(id) || nameOf(id, state)) return id;
  return folderGroupId(session.workingDir);
}

function labelOf(id: string, state: SidebarState): string {
  if (id === noProjectGroupId) return '无项目';
  return nameOf(id, state) || (isCustomGroup(id) ? '新分组' : dirDisplayName(id));
}

/** Where the session works, as people know it: a folder of the application's own says nothing. */
export function projectOf(session: SessionListItem, state: SidebarState): string {
  const { workingDir } = session;
  const isOwn = folderGroupId(workingDir) === noProjectGroupId;
  return isOwn ? labelOf(shownGroupId(session, state), state) : workingDir;
}

/** Folders of one name say where they lie, unless the user has named them. */
function labelsOf(ids: readonly string[], state: SidebarState): Map<string, string> {
  const labels = new Map(ids.map((id) => [id, labelOf(id, state)]));
  const folders = ids.filter((id) => isFolderGroup(id) && labels.get(id) === dirDisplayName(id));
  const places = new Map<string, Set<string>>();
  for (const id of folders) {
    const name = dirDisplayName(id);
    places.set(name, (places.get(name) ?? new Set()).add(dirParentAndName(id)));
  }
  for (const id of folders) {
    if (places.get(dirDisplayName(id))!.size > 1) labels.set(id, dirParentAndName(id));
  }
  return labels;
}

/** Puts true before false; equal ones keep their order. */
const trueFirst = (a: boolean, b: boolean): number => Number(b) - Number(a);

export function buildSidebarGroups(
  sessions: readonly SessionListItem[],
  state: SidebarState,
): SidebarGroup[] {
  const pinned = new Set(state.pinnedSessions);
  const found = new Map<string, SessionListItem[]>();
  const listOf = (id: string): SessionListItem[] => {
    const list = found.get(id) ?? [];
    found.set(id, list);
    return list;
  };
  for (const session of sessions) {
    const isHidden = isArchived(session, state);
    const id = isHidden ? sessionGroupId(session, state) : shownGroupId(session, state);
    // A folder whose sessions are all archived stays.
    if (!isHidden) listOf(id).push(session);
    else if (isFolderGroup(id)) listOf(id);
  }
  for (const id of Object.keys(state.groupNames)) if (id !== noProjectGroupId) listOf(id);

  const labels = labelsOf([...found.keys()], state);
  return [...found]
    .map(([id, list]) => ({
      id,
      label: labels.get(id) ?? '',
      pinned: state.pinnedGroups.includes(id),
      isCustom: isCustomGroup(id),
      sessions: list.toSorted(
        (a, b) => trueFirst(pinned.has(a.id), pinned.has(b.id)) || timeOf(b) - timeOf(a),
      ),
    }))
    .map((group) => ({ group, time: group.sessions[0] ? timeOf(group.sessions[0]) : 0 }))
    .toSorted(
      (a, b) =>
        trueFirst(a.group.id === noProjectGroupId, b.group.id === noProjectGroupId) ||
        trueFirst(a.group.pinned, b.group.pinned) ||
        b.time - a.time,
    )
    .map(({ group }) => group);
}

/**
 * The folder in which a new session of the group works. For the group of a folder that is the path
 * as its sessions have it: the id of a drive's root has lost its backslash.
 */
export function startingFolder({ id, isCustom, sessions }: SidebarGroup): string {
  const folders = sessions.map(({ workingDir }) => workingDir);
  return isCustom
    ? (folders.find((folder) => !isTaskWorkspaceDir(folder)) ?? '')
    : (folders.find((folder) => normalizeDirPath(folder) === id) ?? id);
}

/** Local midnight of the first day that the filter shows. */
function startOf(filter: 'today' | 'week', now: Date): number {
  const days = filter === 'week' ? WEEK_DAYS - 1 : 0;
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - days).getTime();
}

export function filterSidebarGroups(
  groups: readonly SidebarGroup[],
  state: SidebarState,
  filter: SessionFilter,
  now = new Date(),
): readonly SidebarGroup[] {
  if (filter === 'all') return groups;
  const passes = (group: SidebarGroup, session: SessionListItem): boolean => {
    if (filter === 'pinned') return group.pinned || state.pinnedSessions.includes(session.id);
    const time = timeOf(session);
    return time >= startOf(filter, now) && time <= now.getTime();
  };
  return groups
    .map((group) => ({
      ...group,
      sessions: group.sessions.filter((session) => passes(group, session)),
    }))
    .filter(({ sessions }) => sessions.length > 0);
}
