import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { desktopBridge } from '../agent/bridge.ts';
import {
  acpArchiveSession,
  acpDeleteSession,
  acpExportSession,
  acpRenameSession,
  acpUnarchiveSession,
  type SessionListItem,
} from '../agent/session/sessions.ts';
import { showConfirmDialog } from '../shell/dialogs/messageBox.ts';
import { showErrorToast, toast } from '../shell/toasts/toasts.ts';
import { markArchived, unmarkArchived } from './arrangement.ts';

const LINK_COPIED_MS = 1250;

/** Tells the user when `work` fails. Answers whether it succeeded. */
async function attempt(failure: string, work: () => Promise<void>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    console.error(`${failure}:`, error);
    showErrorToast({ title: failure, msg: getErrorMessage(error) });
    return false;
  }
}

/** Renames the session in the agent and on every screen that shows it. */
export async function renameSession(sessionId: string, newName: string): Promise<void> {
  await acpRenameSession(sessionId, newName);
  sendAppEvent(appEvents.SESSION_RENAMED, { sessionId, newName, userInitiated: true });
}

/** Deletes the session in the agent; every window lets it go. */
export async function deleteSession(sessionId: string): Promise<void> {
  await acpDeleteSession(sessionId);
  sendAppEvent(appEvents.SESSION_DELETED, { sessionId });
}

const askToDelete = (title: string, message: string) =>
  showConfirmDialog({ title, message, confirmLabel: '永久删除', tone: 'danger', icon: 'trash' });

export async function askAndDelete({ id, name }: SessionListItem): Promise<void> {
  const message = `「${name || '未命名任务'}」删除后无法恢复。`;
  if (!(await askToDelete('永久删除任务？', message))) return;
  if (await attempt('删除任务失败', () => deleteSession(id))) toast.success('任务已删除');
}

/** Tries all sessions, then fails with the first failure. */
async function forEachSession(
  ids: readonly string[],
  work: (id: string) => Promise<void>,
): Promise<void> {
  const results = await Promise.allSettled(ids.map(work));
  for (const result of results) if (result.status === 'rejected') throw result.reason;
}

export async function askAndDeleteAll(ids: readonly string[]): Promise<boolean> {
  if (!(await askToDelete(`永久删除 ${ids.length} 个任务？`, '删除后无法恢复。'))) return false;
  return attempt('部分任务删除失败', () => forEachSession(ids, deleteSession));
}

/** The sidebar hides the sessions only once the agent has put all of them away. */
export async function archiveSessions(
  given: readonly SessionListItem[] | Promise<readonly SessionListItem[]>,
  failure: string,
): Promise<boolean> {
  const done = await attempt(failure, async () => {
    const sessions = await given;
    await forEachSession(
      sessions.map(({ id }) => id),
      acpArchiveSession,
    );
    markArchived(sessions);
  });
  sendAppEvent(appEvents.SESSIONS_CHANGED, 'archive');
  return done;
}

export function restoreSession(sessionId: string): Promise<boolean> {
  return attempt('恢复任务失败', async () => {
    await acpUnarchiveSession(sessionId);
    unmarkArchived(sessionId);
    sendAppEvent(appEvents.SESSIONS_CHANGED, 'archive');
  });
}

export async function shareSession(sessionId: string): Promise<void> {
  const copied = await attempt('分享任务失败', async () => {
    await navigator.clipboard.writeText(await acpExportSession(sessionId, 'markdown'));
  });
  if (copied) toast.success('任务内容已复制，可粘贴分享');
}

export async function copySessionLink(sessionId: string): Promise<void> {
  const link = `orvane://resume/${encodeURIComponent(sessionId)}`;
  const copied = await attempt('复制深度链接失败', () => navigator.clipboard.writeText(link));
  if (copied) {
    toast.success('深度链接已复制', { position: 'bottom-center', autoClose: LINK_COPIED_MS });
  }
}

/** Opens the folder in the system's file manager, or says why not. */
export async function openFolder(path: string, failure: string): Promise<void> {
  const opened = path && (await desktopBridge.openDirectoryInExplorer(path).catch(() => false));
  if (!opened) toast.error(failure);
}
