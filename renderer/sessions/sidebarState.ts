import { useSyncExternalStore } from 'react';
import { isObject } from '../../shared/jsonObject.ts';
import { storeText } from '../lib/localTexts.ts';

/** How the user arranged the sessions in the sidebar. Entries of deleted sessions stay. */
export interface SidebarState {
  readonly pinnedSessions: readonly string[];
  readonly pinnedGroups: readonly string[];
  /** They are hidden from the groups. */
  readonly archivedSessions: readonly string[];
  /** Names the user gave, and those of folders whose sessions are all archived. */
  readonly groupNames: Readonly<Record<string, string>>;
  /** Sessions that the user put into a group other than that of their folder. */
  readonly sessionGroups: Readonly<Record<string, string>>;
}

export const sidebarStateKey = 'orvane-sidebar-v1';

/** The group of the sessions without a folder of the user's. */
export const noProjectGroupId = ':no-project';

export const defaultSidebarState: SidebarState = {
  pinnedSessions: [],
  pinnedGroups: [],
  archivedSessions: [],
  groupNames: {},
  sessionGroups: {},
};

const listOf = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isText) : []);

const isText = (value: unknown): value is string => typeof value === 'string';

/** There may be thousands of entries, and hardly ever a wrong one. */
function textsOf(value: unknown): Record<string, string> {
  if (!isObject(value)) return {};
  if (Object.values(value).every(isText)) return value as Record<string, string>;
  const entries = Object.entries(value);
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => isText(entry[1])));
}

function parseSidebarState(text: string | null): SidebarState {
  let value: unknown;
  try {
    value = JSON.parse(text ?? '{}');
  } catch {
    return defaultSidebarState;
  }
  const field = (name: keyof SidebarState): unknown => isObject(value) && value[name];
  return {
    pinnedSessions: listOf(field('pinnedSessions')),
    pinnedGroups: listOf(field('pinnedGroups')),
    archivedSessions: listOf(field('archivedSessions')),
    groupNames: textsOf(field('groupNames')),
    sessionGroups: textsOf(field('sessionGroups')),
  };
}

let known: { text: string | null | undefined; state: SidebarState } = {
  text: undefined,
  state: defaultSidebarState,
};
const listeners = new Set<() => void>();

/** The state in the storage that all windows share; the same object until it changes. */
export function readSidebarState(): SidebarState {
  let text = known.text;
  try {
    text = localStorage.getItem(sidebarStateKey);
  } catch {
    // Without a storage this window keeps what it has.
  }
  if (text !== known.text) known = { text, state: parseSidebarState(text ?? null) };
  return known.state;
}

/**
 * Applies a change to what is stored now, so that it never undoes what another window did. When
 * the storage refuses, the change holds for this window.
 */
export function changeSidebarState(change: (state: SidebarState) => SidebarState): void {
  const state = change(readSidebarState());
  const text = JSON.stringify(state);
  try {
    storeText(sidebarStateKey, text);
    known = { text, state };
  } catch (error) {
    console.error('Failed to save the sidebar state:', error);
    known = { text: known.text, state };
  }
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  const onStorage = ({ key }: StorageEvent) => {
    if (key === null || key === sidebarStateKey) listener();
  };
  listeners.add(listener);
  window.addEventListener('storage', onStorage);
  return () => {
    listeners.delete(listener);
    window.removeEventListener('storage', onStorage);
  };
}

/** The arrangement, drawn again when this or another window changes it. */
export function useSidebarState(): SidebarState {
  return useSyncExternalStore(subscribe, readSidebarState);
}

const TASK_WORKSPACE =
  /(?:^|[\\/])Orvane[\\/]Tasks[\\/][\da-fA-F]{8}-(?:[\da-fA-F]{4}-){3}[\da-fA-F]{12}[\\/]?$/;

/** Where the agent server runs a scheduled task. */
const SCHEDULED_TASK_FOLDER = /[\\/]data[\\/]jobs[\\/][^\\/]+-[\da-f]{8}[\\/]?$/;

/** True for a folder that the application made for one task; such a task has no project. */
export function isTaskWorkspaceDir(path: string): boolean {
  return TASK_WORKSPACE.test(path);
}

/** Takes away blanks around the path and separators at its end, unless nothing else is there. */
export function normalizeDirPath(path: string): string {
  const trimmed = path.trim();
  return trimmed.replace(/[\\/]+$/, '') || trimmed;
}

/** The name of the folder itself. */
export function dirDisplayName(path: string): string {
  const name = normalizeDirPath(path)
    .split(/[\\/]+/)
    .at(-1);
  return name || path.trim() || 'Unknown';
}

/** Tells folders that bear the same name apart, as "parent/name". */
export function dirParentAndName(path: string): string {
  const segments = path
    .trim()
    .split(/[\\/]+/)
    .filter(Boolean);
  return segments.length < 2 ? dirDisplayName(path) : segments.slice(-2).join('/');
}

interface GroupedSession {
  readonly id: string;
  readonly workingDir: string;
}

export function folderGroupId(workingDir: string): string {
  const isOwn = isTaskWorkspaceDir(workingDir) || SCHEDULED_TASK_FOLDER.test(workingDir);
  return isOwn ? noProjectGroupId : normalizeDirPath(workingDir);
}

/** The group that the user chose for the session, else that of its folder. */
export function sessionGroupId({ id, workingDir }: GroupedSession, state: SidebarState): string {
  const chosen = Object.hasOwn(state.sessionGroups, id) && state.sessionGroups[id];
  return chosen || folderGroupId(workingDir);
}

interface ActiveSession {
  readonly lastMessageAt?: string | undefined;
  readonly updatedAt: string;
}

export function sessionActivityTime({ lastMessageAt, updatedAt }: ActiveSession): string {
  return lastMessageAt || updatedAt;
}
