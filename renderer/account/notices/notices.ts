/*
 * Builds the notice records that the board and the dialogs use, and keeps lists of notice ids in
 * localStorage. Raw entries are filtered and cut to size before they become records. The
 * `activity:` and `update:` prefixes keep ids from the two sources apart in one list.
 */
import { storeIfRoom } from '../../lib/localTexts.ts';
import type { CloudNotice } from '../../../shared/cloudCatalogs.ts';

const MOST_NOTICES = 50;
const MOST_KEPT_IDS = 256;

export interface NoticeRecord extends Omit<CloudNotice, 'action'> {
  action: CloudNotice['action'] | 'update';
}

export const actionLabels: Record<NoticeRecord['action'], string> = {
  update: '查看更新',
  welcome: '去领取',
  rewards: '查看奖励',
  none: '知道了',
};

const isText = (value: unknown): value is string => typeof value === 'string' && !!value.trim();

/** The service's notices without those that cannot be shown. */
export function sanitizeNotices(listed: unknown): NoticeRecord[] {
  const kept = new Map<string, NoticeRecord>();
  for (const entry of Array.isArray(listed) ? listed : []) {
    const { id, title, body, action, auto }: Record<string, unknown> = entry ?? {};
    // The first usable entry with an id wins. One dropped further down has not taken its id, so a
    // later entry may still use it.
    if (!isText(id) || id.length > 160 || kept.has(id)) continue;
    if (!isText(title) || typeof body !== 'string') continue;
    if (action !== 'none' && action !== 'rewards' && action !== 'welcome') continue;
    kept.set(id, {
      id: `activity:${id}`,
      title: title.slice(0, 120),
      body: body.slice(0, 3_000),
      action,
      auto: auto === true,
    });
    // Only kept entries count towards the limit, not those skipped above.
    if (kept.size === MOST_NOTICES) break;
  }
  return [...kept.values()];
}

export const updateNotice = (version: string): NoticeRecord => ({
  id: `update:${version}`,
  title: `Orvane ${version} 已就绪`,
  body: '更新已下载并通过校验。请先保存工作，重启后即可使用新版。',
  action: 'update',
  auto: false,
});

/** `read`: read or dismissed. `shown`: has popped up by itself. All windows share both. */
export const idListKey = (account: string, list: 'read' | 'shown'): string =>
  `orvane:notices:${encodeURIComponent(account)}:${list}`;

export function readIdList(key: string): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '[]');
    if (!Array.isArray(stored)) return [];
    return stored.filter((id) => typeof id === 'string').slice(-MOST_KEPT_IDS);
  } catch {
    return [];
  }
}

export function appendIdList(key: string, ids: readonly string[]): string[] {
  // Storage is read again so that ids added by another window survive. A repeated id keeps its old
  // place; with 256 stored, one new id pushes out the first.
  const merged = [...new Set([...readIdList(key), ...ids])].slice(-MOST_KEPT_IDS);
  try {
    storeIfRoom(key, JSON.stringify(merged));
  } catch {
    // The notices come back as unread at the next start.
  }
  return merged;
}
