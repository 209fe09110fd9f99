import { useMemo, useSyncExternalStore } from 'react';
import type { AccessDefault as StoredDefault, AccessMode } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';
import {
  isTaskWorkspaceDir,
  noProjectGroupId,
  readSidebarState,
} from '../../sessions/sidebarState.ts';

/** How new sessions of the account, or of one of its projects, ask before tools run. */
export interface AccessDefault extends StoredDefault {
  /** Absent for the default of all sessions without a project. */
  readonly project?: string | undefined;
}

function normalizePath(path: string): string {
  const isWindows = /^(?:[a-zA-Z]:[\\/]|\\\\)/.test(path);
  const plain = isWindows ? path.replaceAll('\\', '/').toLowerCase() : path;
  return plain.replace(/\/+$/, '') || plain.slice(0, 1);
}

/** Names the project whose default holds for a session; nothing for a session without one. */
export function projectAccessKey(
  sessionId: string | null,
  workingDir: string,
  groupId?: string,
): string | undefined {
  const { sessionGroups } = readSidebarState();
  const chosen = sessionId !== null && Object.hasOwn(sessionGroups, sessionId);
  const group = (chosen && sessionGroups[sessionId]) || groupId || '';
  const path = isTaskWorkspaceDir(workingDir) ? '' : normalizePath(workingDir);
  if (group === noProjectGroupId) return undefined;
  if (group.startsWith('custom:')) return JSON.stringify([group, path]);
  if (!path) return undefined;
  const isMoved = group !== '' && normalizePath(group) !== path;
  return JSON.stringify(isMoved ? ['moved', group, path] : ['folder', path]);
}

/** New chats whose tools do not allow the full access that is the default. */
export const startedInReview = new Set<string>();

const ANSWER_LIMIT_MS = 2_000;

/** Listeners for the defaults that this window saves: the core tells only the other windows. */
const savedHere = new Set<(saved: AccessDefault) => void>();

/** `undefined` while it is read; null when nobody is signed in or it cannot be read in time. */
function openAccessDefault(project: string | undefined) {
  const shown = createStore<AccessDefault | null | undefined>(undefined);
  let reads = 0;

  async function read(): Promise<void> {
    const number = ++reads;
    shown.set(undefined);
    // Messages wait for it: a cloud that does not answer must not keep them.
    const patience = setTimeout(() => number === reads && shown.set(null), ANSWER_LIMIT_MS);
    const found = await desktopBridge
      .accessDefault(undefined, undefined, project)
      .catch(() => null);
    clearTimeout(patience);
    if (number === reads) shown.set(found && { ...found, project });
  }

  function take(saved: AccessDefault): void {
    if (saved.project !== project || saved.revision !== shown.get()?.revision) return;
    reads += 1;
    shown.set(saved);
  }

  return {
    get: shown.get,
    subscribe: (listener: () => void): (() => void) => {
      const stops = [
        shown.subscribe(listener),
        desktopBridge.onAccessDefaultChanged(() => void read()),
        () => savedHere.delete(take),
      ];
      savedHere.add(take);
      void read();
      return () => {
        reads += 1;
        stops.forEach((stop) => stop());
      };
    },
  };
}

export function useAccessDefault(project: string | undefined): AccessDefault | null | undefined {
  const { get, subscribe } = useMemo(() => openAccessDefault(project), [project]);
  return useSyncExternalStore(subscribe, get);
}

/** Fails when the account has changed since the default was read. */
export async function saveAccessDefault(
  { revision, project }: AccessDefault,
  approval: AccessMode,
): Promise<void> {
  const saved = await desktopBridge.accessDefault(revision, approval, project);
  if (saved?.revision !== revision) throw new Error('无法保存访问模式');
  for (const take of savedHere) take({ ...saved, project });
}
