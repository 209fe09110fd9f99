import type { ShareRow } from '../../../shared/phoneSharing.ts';
import { appEvents, listenAppEvent, sendAppEvent } from '../../agent/appEvents.ts';
import { createStore, useStore } from '../../lib/store.ts';
import { isTaskWorkspaceDir, noProjectGroupId } from '../../sessions/sidebarState.ts';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';

/** Asks the core about this computer's shares; an empty `username` means whoever is signed in. */
export async function mobileLinkRequest<Answer = unknown>(
  username: string,
  payload: object,
): Promise<Answer> {
  const answer = await createWorkbenchRequester(username, 'workbench')('mobile-link', payload);
  if (answer === undefined) throw new Error('设备连接中断，请刷新后重试。');
  return answer as Answer;
}

/** What the rights of a share hang on besides the session itself. */
export interface SessionScope {
  workingDir: string;
  /** Empty for a session without a project. */
  project: string;
}

export function sessionProjectScope(folder = '', projectId?: string): SessionScope {
  const workingDir = folder.trim().replace(/[\\/]+$/, '');
  const isProject =
    workingDir !== '' && workingDir !== noProjectGroupId && !isTaskWorkspaceDir(workingDir);
  return { workingDir, project: isProject ? projectId || workingDir : '' };
}

/** The session whose panel is open, or "". */
const openPanel = createStore('');

export const openPhoneSharePanel = (sessionId: string): void => openPanel.set(sessionId);
export const closePhoneSharePanel = (): void => openPanel.set('');

// The panel of a chat out of sight closes, too: it would open again for the next account.
if (typeof window !== 'undefined') {
  listenAppEvent(appEvents.BILLING_CHANGED, closePhoneSharePanel);
}

export const usePhoneSharePanelOpen = (sessionId: string): boolean =>
  useStore(openPanel, (open) => open === sessionId);

/** What was written on the phone in one chat. */
interface PhoneRows {
  readonly rows: readonly ShareRow[];
  /** The message whose turn was the last one here when they came; "" if the chat had gone on. */
  readonly after: string | undefined;
}

const noRows: PhoneRows = { rows: [], after: undefined };
const phoneMessagesBySession = createStore<ReadonlyMap<string, PhoneRows>>(new Map());

export const usePhoneSyncedRows = (sessionId: string): PhoneRows =>
  useStore(phoneMessagesBySession, (known) => known.get(sessionId) ?? noRows);

/** The keys are sessions: the rows go and come again with a lost connection. */
const lastSeen = new Map<string, { row: string; after: string | undefined }>();

/** What was written on the phone only grows, so their number tells whether there is something new. */
export function publishPhoneRows(
  sessionId: string,
  rows: readonly ShareRow[],
  after?: string,
): void {
  const known = phoneMessagesBySession.get();
  if ((known.get(sessionId)?.rows.length ?? 0) === rows.length) return;
  const next = new Map(known);
  const row = rows.at(-1)?.id;
  if (row === undefined) next.delete(sessionId);
  else {
    if (lastSeen.get(sessionId)?.row !== row) lastSeen.set(sessionId, { row, after });
    next.set(sessionId, { rows, after: lastSeen.get(sessionId)?.after });
  }
  phoneMessagesBySession.set(next);
}

/** A share was made, changed or revoked here. */
export const notifyMobileGrantsChanged = (): void => sendAppEvent(appEvents.MOBILE_GRANTS_CHANGED);
