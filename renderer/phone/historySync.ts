/*
 * Turns the sidebar's groups into a short list of project names, session titles and times, and
 * sends it to the phone workbench once the user agrees. syncHistoryToPhone is the way in and shows
 * a failure as a toast; sync checks the login, builds the payload with describeHistory, asks, then
 * sends. The payload is built before the question, so the counts in the dialog are those of what
 * is sent.
 */
import { cutText } from '../../shared/cutText.ts';
import { desktopBridge } from '../agent/bridge.ts';
import type { SidebarGroup } from '../sessions/sidebarGroups.ts';
import { dirDisplayName, noProjectGroupId, sessionActivityTime } from '../sessions/sidebarState.ts';
import { showConfirmDialog } from '../shell/dialogs/messageBox.ts';
import { showErrorToast, toast } from '../shell/toasts/toasts.ts';
import { createWorkbenchRequester } from '../shell/workbenchRequest.ts';

export const maxSharedSessions = 200;
const LONGEST_GROUP = 100;
const LONGEST_TITLE = 120;
/** A path goes from a drive, a server's name or a slash to the next blank. */
const PATHS = /(?:[A-Za-z]:[\\/]|\\\\|\/)\S+/g;

interface HistorySyncPayload {
  groups: string[];
  /** `group` is an index into `groups`, -1 for a session without a project. */
  items: { group: number; title: string; time: number }[];
}

/**
 * Turns each run of control, invisible and separator characters into one space. A name made of
 * nothing else ends up empty, which lets the fallback names step in.
 */
const clean = (text: string) => text.replace(/[\p{C}\p{Z}]+/gu, ' ').trim();

export function describeHistory(sidebarGroups: readonly SidebarGroup[]): HistorySyncPayload {
  const groups: string[] = [];
  const items = sidebarGroups.flatMap(({ id, label, sessions }) => {
    // push answers the new length, so minus 1 is the index of the name just added: the first
    // project gets 0. The no-project group adds no name.
    const group =
      id === noProjectGroupId
        ? -1
        : groups.push(cutText(clean(dirDisplayName(label)), LONGEST_GROUP) || '未命名项目') - 1;
    return sessions.map((session) => {
      const title = cutText(clean(session.name).replace(PATHS, '…'), LONGEST_TITLE);
      // An unreadable date gives NaN here. It has to become 0 below, or the sort would compare
      // with NaN.
      const seconds = Math.floor(Date.parse(sessionActivityTime(session)) / 1_000);
      return { group, title: title || '未命名任务', time: seconds || 0 };
    });
  });
  // Sorting before the cut keeps the newest sessions. Names in groups stay even if the cut leaves
  // them without items, so the indexes still fit.
  items.sort((one, other) => other.time - one.time);
  return { groups, items: items.slice(0, maxSharedSessions) };
}

async function sync(sidebarGroups: readonly SidebarGroup[]): Promise<void> {
  const profile = await desktopBridge.orvaneGetProfile();
  if (!profile) throw new Error('请先登录 Orvane');
  const payload = describeHistory(sidebarGroups);
  const { groups, items } = payload;
  if (groups.length === 0 && items.length === 0) {
    toast('暂无可同步的历史记录');
    return;
  }
  const isAgreed = await showConfirmDialog({
    title: '同步到手机工作台？',
    message: `将 ${groups.length} 个项目名和 ${items.length} 条会话的标题、时间同步到 ${profile.username} 的手机工作台。`,
    detail: '同步会替换上次的历史列表。对话正文和文件保留在本机。',
    confirmLabel: '同步历史',
    icon: 'phone',
  });
  if (!isAgreed) return;
  const answer = await createWorkbenchRequester(profile.username, 'cloud')('sync-history', payload);
  if (!answer) throw new Error('同步未完成');
  toast.success('手机工作台历史列表已更新');
}

/** Sends the names of projects and sessions to the phone, never what was said in them. */
export async function syncHistoryToPhone(sidebarGroups: readonly SidebarGroup[]): Promise<void> {
  try {
    await sync(sidebarGroups);
  } catch (error) {
    const text = error instanceof Error ? error.message : '';
    showErrorToast({ msg: text || '手机同步失败' });
  }
}
